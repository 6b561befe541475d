#include "editor/shell/bone_posing_keys.h"

#include <algorithm>
#include <utility>

#include "editor/history/run_edit.h"
#include "editor/state/active_modes.h"
#include "editor/state/command_ids.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/bone_pose.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/edit/core/targets.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int nameCommand = 15686, firstTurnCommand = 40062;
constexpr int lastKey = boneKeyCount - 1;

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

Skeleton* CurrentTree(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current && !current->added && !scene.multiSelectMode
               ? scene.worldSkeletons[current->index].get()
               : nullptr;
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

void StorePose(EditorProgram& program, Skeleton& tree) {
    int& key = CurrentEditor(program).modes.bonesKey;
    if (StoreBonesKey(tree, key)) {
        ShowStatusText(program, "KEY " + std::to_string(key));
    }
    key = std::min(key + 1, lastKey);
}

// Turns, moves and stretches go on while their key is held.
bool PoseByKey(EditorProgram& program, const KeyEvent& event) {
    constexpr float stretch = 0.05f;
    const int axis = HeldAxis(program), pressed = event.key;
    const bool isArrow = pressed == Key::Up || pressed == Key::Down;
    const bool isPage = pressed == Key::PageUp || pressed == Key::PageDown;
    if (!(isArrow && axis >= 0) && !isPage && pressed != 'Q' && pressed != 'N') {
        return false;
    }
    if (event.repeated && !isArrow && !isPage) {
        return true;
    }
    RunEdit(program, CommandId::PanelStep, [&](Edit& edit) {
        Skeleton& tree = *CurrentTree(edit.scene);
        if (isArrow) {
            TurnOrMove(program, tree, axis, pressed == Key::Up ? -1.0f : 1.0f);
        } else if (isPage) {
            StretchSingleChildBone(tree, ViewOf(program).selectedBoneId,
                                   pressed == Key::PageUp ? stretch : -stretch);
        } else if (pressed == 'N') {
            ShowNextKey(program, tree);
        } else {
            StorePose(program, tree);
        }
        ComputeRestPose(tree);
        return Done();
    });
    return true;
}

} // namespace

bool RunBoneEditKey(EditorProgram& program, const KeyEvent& event) {
    if (!event.down ||
        InAnyMode(program, Mode::Locked | Mode::Typing | Mode::Rendered | Mode::Mapper) ||
        IsHeld(program, Key::Ctrl) || program.input.cursorRegion != CursorRegion::Viewport) {
        return false;
    }
    const int axis = HeldAxis(program);
    Skeleton* tree = CurrentTree(CurrentScene(program));
    bool isUsed = false;
    if (tree == nullptr || tree->root < 0) {
        isUsed = axis >= 0 && (event.key == Key::Up || event.key == Key::Down);
        if (isUsed) {
            PostCommand(program, firstTurnCommand + 2 * axis + (event.key == Key::Down ? 1 : 0),
                        {});
        }
    } else if (ViewOf(program).selectedBoneId >= 0) {
        isUsed = event.key == Key::Return || PoseByKey(program, event);
        if (event.key == Key::Return && !event.repeated) {
            PostCommand(program, nameCommand, {});
        }
    }
    if (isUsed) {
        Keys(program).keyStates[event.key] = 0; // the camera moves by some of them
    }
    return isUsed;
}
