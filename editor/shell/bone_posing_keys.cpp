#include "editor/shell/bone_posing_keys.h"

#include <algorithm>
#include <utility>

#include "editor/history/run_edit.h"
#include "editor/state/active_modes.h"
#include "editor/state/command_ids.h"
#include "editor/tools/vertex_brush.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/bone_pose.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/edit/core/targets.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int lastKey = boneKeyCount - 1;

// What is selected in these is turned by the keys, not the figure that it belongs to.
constexpr unsigned ownSelection = Mode::Vertices | Mode::Shape | Mode::Paths;

bool IsHeld(EditorProgram& program, int key) {
    return Keys(program).keyStates[key] != 0;
}

// 0 to 2; -1: none of X, Y and Z is held.
int HeldAxis(EditorProgram& program) {
    for (const int axis : {0, 1, 2}) {
        if (IsHeld(program, 'X' + axis)) {
            return axis;
        }
    }
    return -1;
}

Vec3 AlongAxis(int axis, float length) {
    return {axis == 0 ? length : 0, axis == 1 ? length : 0, axis == 2 ? length : 0};
}

// Null: the current object has no bones, or many are selected.
Skeleton* CurrentTree(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    Skeleton* tree = current && !current->added && !scene.multiSelectMode
                         ? scene.worldSkeletons[current->index].get()
                         : nullptr;
    return tree != nullptr && tree->root >= 0 ? tree : nullptr;
}

// X turns the bone across itself, Y about itself, and Z across both.
void TurnAboutBone(Skeleton& tree, Bone& bone, int axis, float degrees) {
    const int id = static_cast<int>(&bone - tree.bones.data());
    ComputeRestPose(tree);
    const Mat4& matrix = tree.boneMatrices[id];
    Mat4 back;
    Mat4RotationPart(Mat4InverseTo(matrix, back), back);
    const Vec3& end = tree.bones[bone.children[0]].pivot;
    Vec3 along = Transformed(Transformed(end, matrix) - Transformed(bone.pivot, matrix), back);
    Vec3Normalize(along);
    Vec3 up, side;
    Vec3PerpendicularBasis(up, along, 0);
    Vec3PerpendicularBasis(side, along, 1);
    Quat turn;
    QuatFromAxisAngle(turn, axis == 0 ? up : axis == 1 ? along : side, degrees * degreesToRadians);
    const Quat before = bone.orientation;
    QuatMultiply(before, bone.orientation, turn);
    QuatNormalize(bone.orientation);
}

void TurnOrMove(EditorProgram& program, Skeleton& tree, int axis, float direction) {
    const bool isShifted = IsHeld(program, Key::LeftShift);
    if (IsHeld(program, 'W')) {
        tree.bones[tree.root].translation += AlongAxis(axis, direction * (isShifted ? 1 : 0.25f));
        return;
    }
    const float degrees = direction * (isShifted ? 1 : 8);
    Bone* bone = FindBoneById(tree, ViewOf(program).selectedBoneId);
    if (bone != nullptr && IsHeld(program, Key::RightAlt) && bone->children.size() == 1) {
        TurnAboutBone(tree, *bone, axis, degrees);
    } else if (bone != nullptr) {
        bone->euler += AlongAxis(axis, degrees);
    }
}

// The figure stays where it is, and with the left Shift key it looks where it did.
void ShowNextKey(EditorProgram& program, Skeleton& tree) {
    int& key = CurrentEditor(program).modes.bonesKey;
    key = std::min(key + 1, lastKey);
    Bone& root = tree.bones[tree.root];
    const BonePose before = root;
    ReadBonesKey(tree, key);
    root.translation = before.translation;
    if (IsHeld(program, Key::LeftShift)) {
        root.euler = before.euler;
    }
}

// The pointer is on the view, and its brush has no other use for the keys.
bool IsPosingPossible(EditorProgram& program) {
    return program.input.cursorRegion == CursorRegion::Viewport && !IsPaintingWeights(program);
}

void StoreShownPose(EditorProgram& program, Skeleton& tree) {
    int& key = CurrentEditor(program).modes.bonesKey;
    if (StoreBonesKey(tree, key)) {
        ShowStatusText(program, "KEY " + std::to_string(key));
    }
    key = std::min(key + 1, lastKey);
}

} // namespace

bool IsAxisHeld(EditorProgram& program) {
    return IsPosingPossible(program) && HeldAxis(program) >= 0;
}

bool IsJointSelected(EditorProgram& program) {
    return IsPosingPossible(program) && !InAnyMode(program, ownSelection) &&
           CurrentTree(CurrentScene(program)) != nullptr && ViewOf(program).selectedBoneId >= 0;
}

void TurnByKey(EditorProgram& program, int direction) {
    constexpr int firstCommand = 40062;
    const int axis = HeldAxis(program);
    if (CurrentTree(CurrentScene(program)) == nullptr || InAnyMode(program, ownSelection)) {
        PostCommand(program, firstCommand + 2 * axis + (direction > 0 ? 1 : 0), {});
    } else if (IsJointSelected(program)) {
        PoseJoint(program, direction > 0 ? JointEdit::TurnForth : JointEdit::TurnBack);
    }
}

void PoseJoint(EditorProgram& program, JointEdit change) {
    constexpr float stretch = 0.05f;
    RunEdit(program, CommandId::PanelStep, [&program, change](Edit& edit) {
        Skeleton& tree = *CurrentTree(edit.scene);
        const int bone = ViewOf(program).selectedBoneId;
        switch (change) {
            case JointEdit::TurnBack:
            case JointEdit::TurnForth:
                TurnOrMove(program, tree, HeldAxis(program),
                           change == JointEdit::TurnBack ? -1 : 1);
                break;
            case JointEdit::Lengthen:
            case JointEdit::Shorten:
                StretchSingleChildBone(tree, bone,
                                       change == JointEdit::Lengthen ? stretch : -stretch);
                break;
            case JointEdit::Store:
                StoreShownPose(program, tree);
                break;
            case JointEdit::ShowNext:
                ShowNextKey(program, tree);
                break;
        }
        ComputeRestPose(tree);
        return Done();
    });
}
