// What one library names and another one holds: each entry and button has its command, and each
// function of scripts its handler, in the editor as in the players.

#include <gmock/gmock.h>

#include <map>
#include <set>

#include "editor/commands/command.h"
#include "editor/commands/menu_tree.h"
#include "editor/panels/panel_buttons.h"
#include "editor/projects/tests/editor_fixture.h"
#include "editor/shell/tool_buttons.h"
#include "engine/script/context.h"
#include "players/player.h"

namespace {

// Calling one of them ends the game.
std::vector<std::string_view> FunctionsWithoutHandler(const Session& session) {
    const ScriptApi unbound = MakeGameScriptApi();
    const auto missing = [&unbound](std::string_view name) -> const ScriptFunction& {
        return unbound.functions[unbound.functionIndices.at(name)];
    };
    const ScriptIntHandler missingInt = missing("getGFLOPS").intHandler;
    const ScriptFloatHandler missingFloat = missing("getZoomCamera").floatHandler;
    std::set<std::pair<std::string_view, size_t>> reached; // calls find the first one
    std::vector<std::string_view> signatures;
    for (const ScriptFunction& function : session.script->api.functions) {
        if (!reached.emplace(function.name, function.parameters.size()).second) {
            continue;
        }
        const bool isFloat = function.callMode == ScriptCallMode::Float;
        if (isFloat ? function.floatHandler == missingFloat : function.intHandler == missingInt) {
            signatures.push_back(function.signature);
        }
    }
    return signatures;
}

std::vector<int> WithoutRow(const std::vector<int>& commands) {
    std::vector<int> missing;
    std::ranges::copy_if(commands, std::back_inserter(missing),
                         [](int id) { return FindCommand(id) == nullptr; });
    return missing;
}

using WholeEditor = EditorTest;

} // namespace

TEST_F(WholeEditor, HasAllScriptFunctions) {
    EXPECT_THAT(FunctionsWithoutHandler(CurrentSession(program)), testing::IsEmpty());
}

TEST(WholePlayer, HasAllScriptFunctions) {
    const Player player(FindProgramFolders(), GpuOptions{.softwareDriver = true});
    EXPECT_THAT(FunctionsWithoutHandler(player.session), testing::IsEmpty());
}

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
