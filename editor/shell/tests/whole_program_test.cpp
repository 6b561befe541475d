// What one library names and another one holds: each entry and button has its command.

#include <gmock/gmock.h>

#include <map>

#include "editor/commands/command.h"
#include "editor/commands/command_classes.h"
#include "editor/commands/menu_tree.h"
#include "editor/panels/panel_buttons.h"
#include "editor/shell/tool_buttons.h"

namespace {

std::vector<int> WithoutRow(const std::vector<int>& commands) {
    std::vector<int> missing;
    std::ranges::copy_if(commands, std::back_inserter(missing),
                         [](int id) { return FindCommand(id) == nullptr; });
    return missing;
}

} // namespace

TEST(WholeProgram, MenusHaveAllTheirCommands) {
    std::vector<int> commands;
    const auto add = [&](const std::vector<MenuItem>& items) {
        for (const MenuItem& item : items) {
            commands.push_back(item.command == menuNumberOfCommandZero ? 0 : item.command);
        }
    };
    add(MenuBarItems(true));
    for (int menu = 0; menu <= static_cast<int>(ContextMenu::Shader); menu++) {
        add(ContextMenuItems(static_cast<ContextMenu>(menu), true));
    }
    EXPECT_THAT(WithoutRow(commands), testing::IsEmpty());
}

TEST(WholeProgram, ButtonsHaveAllTheirCommands) {
    std::vector<int> commands;
    for (const ToolItem& item : ToolbarButtons()) {
        if (item.kind == ToolKind::Button || item.kind == ToolKind::Toggle) {
            commands.push_back(item.command);
        }
    }
    for (const std::span<const PanelButton> buttons :
         {AnimationScriptOptionsButtons(), OptionsViewerButtons(), CreateObjectsButtons(),
          ModesButtons(), ObjectFunctionsButtons(), MapperPaintingButtons(),
          EventsAnimationsAttribsButtons(), BonesEditButtons(), BoneKeysButtons(),
          BonesAndPropsButtons(), AnimationButtons(), MetaballsButtons()}) {
        for (const PanelButton& button : buttons) {
            if (button.action.command >= 0) {
                commands.push_back(button.action.command);
            }
        }
    }
    EXPECT_THAT(WithoutRow(commands), testing::IsEmpty());
}

// The panels of users run commands by their numbers.
TEST(WholeProgram, NumbersOfCommandsHaveTheirRows) {
    const std::map<int, const char*> withoutRow = {
        {581, "films, of which .MOVIE Rendering is the only export"},
        {595, "asks the editor for nothing"},
        {40109, "a heading"},
        {40129, "the panel \"Bones Edit\" shows and switches this mode"},
        {40223, "nothing has this number"},
    };
    constexpr int numbers = 1 << 16;
    for (int id = 0; id < numbers; id++) {
        const bool isKnown = IsRefusedInModuleMode(id) || WaitsForTextures(id) ||
                             ClassifyAnimationImpact(id) != AnimationImpact::None;
        EXPECT_TRUE(!isKnown || (FindCommand(id) != nullptr) != withoutRow.contains(id)) << id;
    }
}
