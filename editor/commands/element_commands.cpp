// The popup "Elements" of the Create menus: a socket for each ready-made object.

#include <utility>

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/state/elements.h"
#include "engine/edit/files/element_files.h"
#include "engine/scene/scene_record.h"

namespace {

void Create(EditorProgram& program, const CommandCall& call) {
    const std::vector<std::string> names = ElementNames(program.folders.program);
    if (call.level >= std::ssize(names)) {
        ShowMessageText(program, "The socket in \"data/elements/[item]\" is empty...");
        return;
    }
    const bool mayLeaveAdded =
        std::exchange(CurrentEditor(program).modes.createStatusSuppressed, false);
    if (CurrentScene(program).editTargetAdded && !mayLeaveAdded) {
        ShowMessageText(program, notWithAddedMessage);
        return;
    }
    const std::string path =
        JoinPath(program.folders.program, "elements/" + names[call.level] + ".3d");
    RunEdit(program, call.id, [&program, path](Edit& edit) {
        CurrentEditor(program).camera.cameraFocusOffset = {};
        return CreateElement(edit, path);
    });
}

} // namespace

std::span<const Command> ElementCommands() {
    static const std::vector<Command> rows = [] {
        std::vector<Command> sockets;
        for (int i = 0; i < maximumElements; i++) {
            sockets.push_back({CommandId::FirstElement + i, "object",
                               Needs::NoModule | Does::ChangeObjects, Create, i, "add element"});
        }
        return sockets;
    }();
    return rows;
}
