#include "editor/shell/key_stepping.h"

#include <algorithm>

#include "editor/history/run_edit.h"
#include "editor/panels/editor_panels.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/bone_overlay.h"
#include "engine/animation/bone_pose.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/rigging/morph_edits.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/object_tables.h"

namespace {

// The camera looks at the middle of the posed joints.
void LookAtBones(EditorProgram& program, const Object3D& mesh, const Skeleton& skeleton) {
    Skeleton posed;
    static_cast<KeptSkeleton&>(posed) = skeleton;
    for (const int bone : CollectSkeletonBones(posed, posed.root)) {
        posed.bones[bone].pivot = Transformed(posed.bones[bone].pivot, skeleton.boneMatrices[bone]);
    }
    const auto [least, greatest] = ComputePivotExtents(posed, posed.root);
    CurrentEditor(program).camera.cameraFocusOffset =
        Transformed((least + greatest) * 0.5f, StandingPlacement(mesh)) - StandingPosition(mesh);
}

} // namespace

void StepBonesKey(EditorProgram& program, int step) {
    constexpr int lastKey = 1023;
    SceneRecord& scene = CurrentScene(program);
    int& key = CurrentEditor(program).modes.bonesKey;
    key = std::clamp(key + step, 0, lastKey);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (current && !current->added && scene.worldSkeletons[current->index] != nullptr) {
        Skeleton& skeleton = *scene.worldSkeletons[current->index];
        ReadBonesKey(skeleton, key);
        ComputeRestPose(skeleton);
        if (CurrentEditor(program).shares.Get<BoneTools>().cameraOnBonesBounds) {
            LookAtBones(program, ObjectOf(scene, *current), skeleton);
        }
    }
}

void StepAnimationKey(EditorProgram& program, int step) {
    ShowAnimationKey(program, CurrentScene(program).keyframeTrack.currentKey + step);
}

void StepVertexKey(EditorProgram& program, int step) {
    SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object || ObjectOf(scene, *object).keys.empty()) {
        return;
    }
    // Edits of large objects take time, and a held key may go on long after the last step.
    const Object3D& mesh = ObjectOf(scene, *object);
    const int shown = StateOf(scene, *object).morphKey1, next = shown + step;
    if ((next < 0 || next >= KeyCount(mesh)) && FindShownKey(mesh, shown) == shown) {
        return;
    }
    RunEdit(program, CommandId::PanelStep,
            [step](Edit& edit) { return StepVertexKey(edit, step); });
}
