#include "editor/commands/command_executor.h"

#include <cmath>
#include <optional>
#include <thread>

#include "editor/commands/command.h"
#include "editor/commands/menu_tree.h"
#include "editor/history/run_edit.h"
#include "editor/projects/modules.h"
#include "editor/projects/project_opening.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/shown_boxes.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/scene/texture_loading.h"

namespace {

bool LacksTextures(EditorProgram& program, int id) {
    const Command* command = FindCommand(id);
    return command != nullptr && (command->needs & Needs::Textures) != 0 && !IsSceneBusy(program) &&
           LoadDeferredTextures(CurrentScene(program));
}

Outcome CheckNeeds(SceneRecord& scene, unsigned needs) {
    const auto wants = [needs](unsigned need) { return (needs & need) != 0; };
    const std::optional<ObjectRef> current = CurrentObject(scene), second = SecondObject(scene);
    if ((wants(Needs::Object | Needs::WorldObject | Needs::AddedObject) && !current &&
         Targets(scene).empty()) ||
        (wants(Needs::WorldObject) && scene.editTargetAdded) ||
        (wants(Needs::AddedObject) && !scene.editTargetAdded) ||
        (wants(Needs::SecondObject) && (!current || !second || second == current)) ||
        (wants(Needs::SingleSelection) && scene.multiSelectMode)) {
        return NothingToDo();
    }
    constexpr unsigned parts = Needs::Faces | Needs::Vertices;
    if (Outcome checked =
            CheckOwnMeshes(scene, wants(parts) ? CurrentTarget(scene) : Targets(scene));
        wants(parts | Needs::OwnMesh) && !IsDone(checked)) {
        return checked;
    }
    if (wants(Needs::Faces) && !HasSelectedFaces(ObjectOf(scene, *current))) {
        return NoFacesSelected();
    }
    if (wants(Needs::Vertices) && !HasSelectedVertices(ObjectOf(scene, *current))) {
        return NoVerticesSelected();
    }
    return Done();
}

// Towards zero, to tenths.
float SnapToGrid(float value) {
    constexpr float grid = 0.1f;
    return std::trunc(value / grid) * grid;
}

// An arrow that is held shows its tip only now and then.
void ShowArrowTip(EditorProgram& program, int id) {
    constexpr float holdFrames = 50;
    struct Arrows {
        int plus, minus;
        std::string_view tip;
    };
    constexpr Arrows arrows[] = {
        {CommandId::MoveXPlus, CommandId::MoveXMinus, "TRANSLATION /X"},
        {CommandId::MoveYPlus, CommandId::MoveYMinus, "TRANSLATION /Y"},
        {CommandId::MoveZPlus, CommandId::MoveZMinus, "TRANSLATION /Z"},
        {CommandId::RotateXPlus, CommandId::RotateXMinus, "ROTATION /X"},
        {CommandId::RotateYPlus, CommandId::RotateYMinus, "ROTATION /Y"},
        {CommandId::RotateZPlus, CommandId::RotateZMinus, "ROTATION /Z"},
        {CommandId::ScaleXPlus, CommandId::ScaleXMinus, "SCALE /X"},
        {CommandId::ScaleYPlus, CommandId::ScaleYMinus, "SCALE /Y"},
        {CommandId::ScaleZPlus, CommandId::ScaleZMinus, "SCALE /Z"},
    };
    for (const Arrows& pair : arrows) {
        if ((id == pair.plus || id == pair.minus) && program.statusTip.statusTipHold <= 0) {
            ShowStatusText(program, pair.tip);
            program.statusTip.statusTipHold = holdFrames;
        }
    }
}

void PrepareForCommand(EditorProgram& program, const Command& command) {
    EditorState& editor = CurrentEditor(program);
    if (command.id != CommandId::DrawCullFaces) {
        editor.modes.alphaPaintSelectState = -1;
    }
    if ((command.needs & Does::ChangeObjects) != 0) {
        editor.animationPlayState = animationKeysOutdated;
    } else if ((command.needs & Does::MoveObjects) != 0) {
        editor.animationPlayState = animationKeysMoved;
    }
    CurrentSession(program).workbench->shares.Get<ShownBoxes>() = {};
    const Vec3& offset = editor.camera.cameraFocusOffset;
    CurrentSession(program).workbench->snappedPlacementOffset = {
        SnapToGrid(offset.x), SnapToGrid(offset.y), SnapToGrid(offset.z)};
}

void RunAction(EditorProgram& program, const CommandAction& action, const CommandCall& call) {
    if (action.handler != nullptr) {
        action.handler(program, call);
        return;
    }
    RunEdit(program, call.id, [action, call](Edit& edit) {
        if (action.line != nullptr) {
            return ExecuteOperationCommand(edit, action.line);
        }
        return action.operation != nullptr ? action.operation(edit) : action.edit(edit, call);
    });
}

} // namespace

void RunPostedCommands(EditorProgram& program) {
    AdvanceLongEdit(program);
    // What these commands post waits for the next frame.
    for (size_t left = program.postedCommands.size(); left > 0; left--) {
        const PostedCommand posted = program.postedCommands.front();
        if (LacksTextures(program, posted.id)) {
            ShowStatusText(program, "LOADING TEXTURES");
            RequestFrame(program);
            return;
        }
        program.postedCommands.pop_front();
        const ScopedValue press(program.input.press, posted.press);
        CommandExecutor(program, posted.id, posted.keys);
    }
}

void CommandExecutor(EditorProgram& program, int id, HeldKeys keys) {
    id = id == menuNumberOfCommandZero ? 0 : id;
    const Command* command = FindCommand(id);
    if (command == nullptr) {
        return;
    }
    if (!program.workerDone || IsSceneBusy(program)) {
        ShowStatusText(program, workInProgressTip);
        return;
    }
    if ((command->needs & Needs::NoModule) != 0 && RefuseInModuleMode(program)) {
        return;
    }
    if (const Outcome checked = CheckNeeds(CurrentScene(program), command->needs);
        !IsDone(checked)) {
        ShowMessageText(program, checked.message);
        return;
    }
    while (LacksTextures(program, id)) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    PrepareForCommand(program, *command);
    ShowArrowTip(program, id);
    RunAction(program, command->run, {id, command->level, keys});
    RequestFrame(program);
}
