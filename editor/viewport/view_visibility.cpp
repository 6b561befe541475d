#include "editor/viewport/view_visibility.h"

#include <algorithm>
#include <cstdlib>

#include "editor/viewport/view_markers.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_record.h"

namespace {

bool IsWorldObjectShown(EditorProgram& program, int index) {
    const SceneRecord& scene = CurrentScene(program);
    const EditorState& editor = CurrentEditor(program);
    const Object3D& mesh = *scene.worldObjects[index];
    const bool isKindShown = mesh.status == exteriorStatus ? editor.viewOptions.drawPlainObjects
                                                           : editor.viewOptions.drawEmptyObjects;
    const bool isSculpted = editor.modes.sculptMode && IsCurrentInView(scene, {false, index});
    return isKindShown && mesh.status != dynamicStatus && !isSculpted &&
           (IsMetaball(mesh) || IsShownInGroup(scene, mesh));
}

bool IsAddedObjectShown(EditorProgram& program, int index) {
    const SceneRecord& scene = CurrentScene(program);
    const Object3D& mesh = *scene.addedObjects[index];
    if (!IsShownInGroup(scene, mesh)) {
        return false;
    }
    const int room =
        IsGameShown(program) ? FindWorldObjectInsider(scene, StandingPosition(mesh)) : -1;
    return room < 0 || scene.worldStates[room].visible;
}

} // namespace

bool IsBeyondHeightCut(const SceneRecord& scene, const ViewOptions& options, ObjectRef object) {
    if (options.heightCut == HeightCut::None ||
        object == ObjectRef{options.heightCutAdded, options.heightCutObject}) {
        return false;
    }
    const Object3D& mesh = ObjectOf(scene, object);
    const float top = object.added ? StandingPosition(mesh).y : mesh.calcBox[2];
    const float bottom = object.added ? StandingPosition(mesh).y : mesh.calcBox[3];
    return options.heightCut == HeightCut::Above ? options.heightCutValue > bottom
                                                 : !(options.heightCutValue >= top);
}

void LeaveOutObjects(SceneRecord& scene, const ViewOptions& options, bool isGame) {
    const bool hasIcons = options.informationsOn && !isGame;
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
            StateOf(scene, object).leftOut =
                IsBeyondHeightCut(scene, options, object) ||
                (added && hasIcons && IsBodilessMarker(*scene.addedObjects[object.index]));
        }
    }
}

bool IsShownInView(EditorProgram& program, ObjectRef object) {
    const SceneRecord& scene = CurrentScene(program);
    return StateOf(scene, object).visible &&
           !IsBeyondHeightCut(scene, CurrentEditor(program).viewOptions, object) &&
           (object.added ? IsAddedObjectShown(program, object.index)
                         : IsWorldObjectShown(program, object.index));
}

void LeaveHiddenObject(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    int& index = scene.selectedObjectIndex[0];
    const ObjectRef current = {scene.editTargetAdded, index};
    // What is built anew isn't shown, either.
    if (scene.vegetalEditMode || CurrentEditor(program).modes.sculptMode ||
        (ObjectExists(scene, current) && IsShownInView(program, current))) {
        return;
    }
    const auto distance = [&](ObjectRef object) { return std::abs(object.index - current.index); };
    index = -1;
    for (const bool added : {current.added, !current.added}) {
        std::vector<ObjectRef> shown = AllObjects(scene, added);
        std::erase_if(shown, [&](ObjectRef object) { return !IsShownInView(program, object); });
        if (!shown.empty()) {
            scene.editTargetAdded = added;
            index = std::ranges::min(shown, {}, distance).index;
            return;
        }
    }
}

PickFilter ShownObjectsFilter(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const ViewOptions& options = CurrentEditor(program).viewOptions;
    const EditorModes& modes = CurrentEditor(program).modes;
    return {.drawEmptyObjects = options.drawEmptyObjects,
            .drawPlainObjects = options.drawPlainObjects,
            .hideAddedInstances = options.hideImpostors,
            .multiSelectionMode = scene.multiSelectMode,
            .pasteMode = modes.poseVegetalMode || modes.poseAddedMode,
            .isLeftOut = [&scene, &options](ObjectRef object) {
                return IsBeyondHeightCut(scene, options, object);
            }};
}

bool IsSelectedInView(const SceneRecord& scene, ObjectRef object) {
    const std::array<int, 2>& chosen = scene.selectedObjectIndex;
    return object.added == scene.editTargetAdded && !scene.vegetalEditMode &&
           (object.index == chosen[0] || object.index == chosen[1] ||
            (scene.multiSelectMode && StateOf(scene, object).selected));
}

bool IsMarkedInView(EditorProgram& program, ObjectRef object) {
    const SceneRecord& scene = CurrentScene(program);
    return scene.multiSelectMode && scene.editTargetAdded == object.added &&
           StateOf(scene, object).selected && !IsGameShown(program);
}

bool IsCurrentInView(const SceneRecord& scene, ObjectRef object) {
    return !scene.vegetalEditMode &&
           object == ObjectRef{scene.editTargetAdded, scene.selectedObjectIndex[0]};
}

int CullingOf(const SceneRecord& scene, ObjectRef object) {
    return IsStoredInsideOut(scene, object) ? cullFront : cullBack;
}
