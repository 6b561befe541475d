// Animation: keys on paths, vertex keys, and bones.

#include "editor/commands/command.h"
#include "editor/dialogs/animation_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/meshes/part_tags.h"
#include "engine/scene/scene_record.h"

namespace {

// Both take the place of selecting faces and vertices.
template <bool ToolModes::*mode>
void TogglePathMode(EditorProgram& program, const CommandCall& call) {
    EditorModes& modes = CurrentEditor(program).modes;
    SceneRecord& scene = CurrentScene(program);
    const bool isOn = !(modes.*mode);
    if (isOn && mode == &ToolModes::pathSelectMode && !HasKeys(scene.keyframeTrack)) {
        ShowStatusText(program, nothingToDoMessage);
        return;
    }
    if (isOn && scene.multiSelectMode) {
        ShowStatusText(program, otherModeMessage);
        return;
    }
    if (scene.faceSelectMode || scene.vertexSelectMode) {
        const TaggedParts parts = scene.faceSelectMode ? TaggedParts::Faces : TaggedParts::Vertices;
        RunEdit(program, call.id,
                [parts](Edit& edit) { return TogglePartSelection(edit, parts, false); });
    }
    modes.faceCreationMode = modes.pathSelectMode = modes.shapeSelectMode = false;
    modes.*mode = isOn;
    if (mode == &ToolModes::pathSelectMode) {
        modes.shapeEditState = -1; // the arrows move keys, whatever was clicked before
    }
    ShowStatusText(program, mode == &ToolModes::pathSelectMode ? "SELECT PATHS" : "SELECT SHAPE");
    RequestFrame(program);
}

template <DialogFlow (*dialog)(EditorProgram&, int)>
void Open(EditorProgram& program, const CommandCall& call) {
    dialog(program, call.id);
}

void OpenPoseCount(EditorProgram& program, const CommandCall& call) {
    PoseCountDialog(program, call.id, static_cast<SwayKind>(call.level));
}

constexpr Command rows[] = {
    {CommandId::SelectPaths, "Select Paths", Needs::NoModule,
     TogglePathMode<&ToolModes::pathSelectMode>},
    {CommandId::SelectShape, "Select Shape", Needs::NoModule,
     TogglePathMode<&ToolModes::shapeSelectMode>},
    {CommandId::WalkPoses, "Walk Poses Generator", Needs::Nothing, Open<WalkPosesDialog>},
    {239, "Get Key Morph", Needs::Object | Needs::NoModule, Open<AnimationKeyDialog>},
    {241, "Convert to bones", Needs::WorldObject | Needs::NoModule, Open<MorphToBonesDialog>},
    {15004, "Add tag to Anim Script", Needs::AddedObject, Open<TagStringDialog>},
    {57170, "Create Hazard For Impostors Morph",
     Needs::Object | Needs::NoModule | Does::ChangeObjects, OpenPoseCount,
     static_cast<int>(SwayKind::Hazard)},
    {15001, "Generate Morph Wind", Needs::Nothing, OpenPoseCount, static_cast<int>(SwayKind::Wind)},
    {15664, "Generate Morph Wind Unphased", Needs::Nothing, OpenPoseCount,
     static_cast<int>(SwayKind::UnphasedWind)},
};

} // namespace

std::span<const Command> AnimationCommands() {
    return rows;
}
