#include "editor/shell/tool_buttons.h"

#include "editor/state/command_ids.h"

namespace {

constexpr ToolItem toolbarButtons[] = {
    {ToolKind::Button, CommandId::MoveXPlus, "tool-move-x-plus"},
    {ToolKind::Button, CommandId::MoveXMinus, "tool-move-x-minus"},
    {ToolKind::Button, CommandId::MoveYPlus, "tool-move-y-plus"},
    {ToolKind::Button, CommandId::MoveYMinus, "tool-move-y-minus"},
    {ToolKind::Button, CommandId::MoveZPlus, "tool-move-z-plus"},
    {ToolKind::Button, CommandId::MoveZMinus, "tool-move-z-minus"},
    {ToolKind::Gap},
    {ToolKind::Button, CommandId::RotateXPlus, "tool-turn-x-plus"},
    {ToolKind::Button, CommandId::RotateXMinus, "tool-turn-x-minus"},
    {ToolKind::Button, CommandId::RotateYPlus, "tool-turn-y-plus"},
    {ToolKind::Button, CommandId::RotateYMinus, "tool-turn-y-minus"},
    {ToolKind::Button, CommandId::RotateZPlus, "tool-turn-z-plus"},
    {ToolKind::Button, CommandId::RotateZMinus, "tool-turn-z-minus"},
    {ToolKind::Gap},
    {ToolKind::Button, CommandId::ScaleXPlus, "tool-grow-x"},
    {ToolKind::Button, CommandId::ScaleXMinus, "tool-shrink-x"},
    {ToolKind::Button, CommandId::ScaleYPlus, "tool-grow-y"},
    {ToolKind::Button, CommandId::ScaleYMinus, "tool-shrink-y"},
    {ToolKind::Button, CommandId::ScaleZPlus, "tool-grow-z"},
    {ToolKind::Button, CommandId::ScaleZMinus, "tool-shrink-z"},
    {ToolKind::Gap},
    {ToolKind::Toggle, CommandId::BendX, "tool-bend-x"},
    {ToolKind::Toggle, CommandId::BendY, "tool-bend-y"},
    {ToolKind::Toggle, CommandId::BendZ, "tool-bend-z"},
    {ToolKind::Toggle, CommandId::StretchX, "tool-stretch-x"},
    {ToolKind::Toggle, CommandId::StretchY, "tool-stretch-y"},
    {ToolKind::Toggle, CommandId::StretchZ, "tool-stretch-z"},
    {ToolKind::Gap},
    {ToolKind::Toggle, CommandId::DrawEmptyObjects, "tool-empty-objects"},
    {ToolKind::Toggle, CommandId::DrawPlainObjects, "tool-plain-objects"},
    {ToolKind::Toggle, CommandId::DrawCullFaces, "tool-cull-faces"},
    {ToolKind::Gap},
    {ToolKind::Toggle, CommandId::SelectFaces, "tool-select-faces"},
    {ToolKind::Toggle, CommandId::SelectVertices, "tool-select-vertices"},
    {ToolKind::Toggle, CommandId::CreateFaces, "tool-create-face"},
    {ToolKind::Toggle, CommandId::SelectShape, "tool-select-shape"},
    {ToolKind::Toggle, CommandId::SelectPaths, "tool-select-paths"},
    {ToolKind::Gap},
    {ToolKind::Toggle, CommandId::ModifyLights, "tool-lights"},
    {ToolKind::Toggle, CommandId::Play, "tool-play"},
    {ToolKind::Toggle, CommandId::Rendering, "tool-rendering"},
    {ToolKind::Gap},
    {ToolKind::Toggle, CommandId::AddedSelection, "tool-added-objects"},
    {ToolKind::Toggle, CommandId::GreenSelection, "tool-vegetals"},
    {ToolKind::Toggle, CommandId::PasteGreen, "tool-paste-vegetals"},
    {ToolKind::Toggle, CommandId::PasteAdded, "tool-paste-replicates"},
    {ToolKind::Toggle, CommandId::MultipleSelection, "tool-multiple-selection"},
    {ToolKind::Gap},
    {ToolKind::Toggle, CommandId::Spray, "tool-spray"},
    {ToolKind::Toggle, CommandId::MapperEdit, "tool-mapper"},
    {ToolKind::Toggle, CommandId::Brushing, "tool-brush"},
    {ToolKind::Toggle, CommandId::Sculpt, "tool-sculpt"},
    {ToolKind::Toggle, CommandId::BankBrowser, "tool-bank"},
    {ToolKind::Gap},
    {.kind = ToolKind::Choice, .command = moduleChooser, .text = "Modules"},
};

} // namespace

std::span<const ToolItem> ToolbarButtons() {
    return toolbarButtons;
}

void CreateRebarAndToolbar(MainWindow& window, const std::vector<std::string>& moduleNames) {
    window.SetToolBar(ToolbarButtons());
    window.SetToolPressed(CommandId::DrawEmptyObjects, true);
    window.SetToolPressed(CommandId::DrawPlainObjects, true);
    window.SetToolChoices(moduleChooser, moduleNames);
}
