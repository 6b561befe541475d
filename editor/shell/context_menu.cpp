#include "editor/shell/context_menu.h"

#include <utility>

#include "editor/code/script_editor.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "editor/state/elements.h"
#include "engine/scene/scene_record.h"
#include "platform/files/path_names.h"

namespace {

// The items borrow the names.
void FillElementsMenu(std::vector<MenuItem>& items, const std::vector<std::string>& names) {
    const auto elementOf = [](const MenuItem& item) {
        const int element = item.command - CommandId::FirstElement;
        return element >= 0 && element < maximumElements ? element : -1;
    };
    for (MenuItem& item : items) {
        if (const int element = elementOf(item); element >= 0) {
            item.enabled = element < static_cast<int>(names.size());
            item.text = item.enabled ? std::string_view(names[element]) : "<none>";
        }
    }
}

ContextMenu ScriptContextMenu(EditorProgram& program) {
    const TextEditor& editor = ShownScript(program);
    const auto selection = GetSelectionRange(editor);
    if (!selection) {
        return ContextMenu::Script;
    }
    const std::string_view behind = std::string_view(editor.document.text).substr(selection->end);
    const std::string_view marked = SelectedText(editor);
    const CompletionList& known = program.shares.Get<ScriptEditorView>().completions;
    if (behind.starts_with('$') ||
        (behind.starts_with('(') && IsUserFunctionWord(known, editor.document.text, marked))) {
        return ContextMenu::ScriptMarkedOnName;
    }
    if (behind.starts_with('"') && FileExtensionUpper(marked) == "SHD") {
        return ContextMenu::ScriptMarkedOnFile;
    }
    return ContextMenu::ScriptMarked;
}

} // namespace

std::optional<ContextMenu> ChooseContextMenu(EditorProgram& program) {
    constexpr unsigned withoutMenu = Mode::Locked | Mode::Sculpt | Mode::Spray | Mode::Mapper |
                                     Mode::Deforming | Mode::TagMapping | Mode::FaceCreation;
    const CursorRegion region = program.input.cursorRegion;
    if (InAnyMode(program, withoutMenu) || region == CursorRegion::Elsewhere ||
        region == CursorRegion::PanelColumn) {
        return std::nullopt;
    }
    if (region == CursorRegion::TextureStrip) {
        return ContextMenu::TextureOptions;
    }
    if (InAnyMode(program, Mode::CodeEditor)) {
        return CurrentEditor(program).modes.shaderEditorShown ? ContextMenu::Shader
                                                              : ScriptContextMenu(program);
    }
    return ViewContextMenu(CurrentScene(program));
}

void OpenContextMenuOnRelease(EditorProgram& program) {
    constexpr int aboveStrip = -50; // pixels
    if (!std::exchange(program.input.released[rightButton], false) || program.window == nullptr) {
        return;
    }
    const std::optional<ContextMenu> menu = ChooseContextMenu(program);
    if (!menu) {
        return;
    }
    std::vector<MenuItem> items = ContextMenuItems(*menu);
    const std::vector<std::string> elements = ElementNames(program.folders.program);
    FillElementsMenu(items, elements);
    for (MenuItem& item : items) {
        if (item.command == CommandId::Merge && CurrentScene(program).multiSelectMode) {
            item.text = "Merge All";
        }
    }
    if (!items.empty()) {
        HideStatusTip(program);
        program.window->ShowContextMenu(items, 0,
                                        menu == ContextMenu::TextureOptions ? aboveStrip : 0);
    }
}
