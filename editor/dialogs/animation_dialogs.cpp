#include "editor/dialogs/animation_dialogs.h"

#include "editor/dialog_kit/form.h"
#include "editor/dialogs/limb_nodes.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/animation/bone_pose.h"
#include "engine/animation/key_edits.h"
#include "engine/animation/key_ranges.h"
#include "engine/edit/objects/script_lines.h"
#include "engine/edit/rigging/morph_edits.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"

namespace {

Skeleton* CurrentTree(SceneRecord& scene) {
    const std::optional<ObjectRef> object = CurrentObject(scene);
    return object && !object->added ? scene.worldSkeletons[object->index].get() : nullptr;
}

// Whether the dialog has something to work on; else the user is told.
bool HasTree(EditorProgram& program) {
    const bool hasTree = CurrentTree(CurrentScene(program)) != nullptr;
    if (!hasTree) {
        ShowMessageText(program, "You must select a *Tree* to render the animation pose.");
    }
    return hasTree;
}

// ---- "Optionnal Keyframmer Transformation"

enum class PastedTurn { None, Quarter, Half, ThreeQuarters };

Vec3 TurnedEuler(const Vec3& euler, PastedTurn turn) {
    switch (turn) {
        case PastedTurn::Quarter:
            return {-euler.z, euler.y, euler.x};
        case PastedTurn::Half:
            return {euler.x, euler.y, -euler.z};
        case PastedTurn::ThreeQuarters:
            return {euler.z, euler.y, -euler.x};
        default:
            return euler;
    }
}

void PasteRotations(Skeleton& tree, const Skeleton& copied, int firstKey, PastedTurn turn) {
    for (int bone = 0; bone < std::min(CountBones(tree), CountBones(copied)); bone++) {
        const auto paste = [&](BonePose& pose, const BonePose& source) {
            pose.orientation = source.orientation;
            pose.euler = bone == 0 ? source.euler : TurnedEuler(source.euler, turn);
        };
        paste(tree.bones[bone], copied.bones[bone]);
        for (int key = std::max(firstKey, 0); key < boneKeyCount; key++) {
            paste(EditKeyPose(tree, key, bone), KeyPose(copied, key, bone));
        }
    }
    CopyTakes(tree, copied, std::max(firstKey, 0));
    tree.poseCursor = -1;
}

// ---- "Walk Poses Generator"

// The program's share.
struct WalkSettings {
    int poseCount = 3;
    float stepLength = 1, hipsMove = 2.5f, sexy = 0;
};

Form WalkForm(WalkSettings& walk, LimbIndices& limbs) {
    constexpr int lastBone = maximumBones - 1, mostPoses = boneKeyCount / 2;
    const auto bone = [](int& number) { return WholeField("", number).Range(-1, lastBone); };
    return {
        .title = "Walk Poses Generator",
        .rows = {FieldGroup("Pivots", {FieldRow("Elbows L/R:", {bone(limbs[0]), bone(limbs[1])}),
                                       FieldRow("Knees L/R:", {bone(limbs[2]), bone(limbs[3])})}),
                 WholeField("NB:", walk.poseCount).Range(1, mostPoses).Focused(),
                 NumberField("Step Length:", walk.stepLength).Range(0, 100),
                 NumberField("Hips Move:", walk.hipsMove), NumberField("Sexy:", walk.sexy)},
        .buttons = {"Gen"}};
}

Outcome GeneratePoses(Skeleton& tree, const GaitOptions& options) {
    switch (GenerateGaitPoses(tree, options)) {
        case GaitResult::Done:
            ReadBonesKey(tree, options.firstKey);
            tree.poseCursor = -1;
            return Done();
        case GaitResult::NoSuchLimbs:
            return Refused("Knees and elbows must be defined correctly.");
        case GaitResult::KeysBeyondEnd:
            return Refused("There are not so many keys behind the current one.");
        default:
            return NothingToDo();
    }
}

} // namespace

DialogFlow PasteBoneAnimationDialog(EditorProgram& program, int id) {
    const std::shared_ptr<const Skeleton> copied =
        CurrentEditor(program).shares.Get<CopiedBones>().skeleton;
    if (copied == nullptr || !HasTree(program)) {
        co_return;
    }
    PastedTurn turn = PastedTurn::None;
    const auto choice = [&turn](const char* text, PastedTurn chosen) {
        return CheckField(text, Equal(turn, static_cast<int>(chosen)));
    };
    Form form = {.title = "Optionnal Keyframmer Transformation",
                 .rows = {FieldGroup("Rotation", {choice("90°", PastedTurn::Quarter),
                                                  choice("180°", PastedTurn::Half),
                                                  choice("240°", PastedTurn::ThreeQuarters)})},
                 .buttons = {"Apply"}};
    if (co_await Ask(form)) {
        const int key = CurrentEditor(program).modes.bonesKey;
        RunEdit(program, id, [copied, key, turn](Edit& edit) {
            Skeleton* tree = CurrentTree(edit.scene);
            if (tree == nullptr) {
                return NothingToDo();
            }
            PasteRotations(*tree, *copied, key, turn);
            return Done();
        });
        CurrentEditor(program).shares.Get<CopiedBones>().skeleton = nullptr;
    }
}

DialogFlow ModifyAnimationDialog(EditorProgram& program, int id) {
    if (!HasTree(program)) {
        co_return;
    }
    int start = 0, end = 255;
    Form form = {.title = "Modify Animation",
                 .rows = {WholeField("Start:", start).Range(0, boneKeyCount).Focused(),
                          WholeField("End:", end).Range(0, boneKeyCount)},
                 .buttons = {"Invert"}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [start, end](Edit& edit) {
            Skeleton* tree = CurrentTree(edit.scene);
            if (tree == nullptr || start >= end) {
                return NothingToDo();
            }
            ReverseKeyRange(*tree, start, end - start);
            return Done();
        });
    }
}

DialogFlow WalkPosesDialog(EditorProgram& program, int id) {
    if (!HasTree(program)) {
        co_return;
    }
    FindLimbNodeIndices(program);
    WalkSettings& walk = program.shares.Get<WalkSettings>();
    LimbIndices& limbs = CurrentEditor(program).shares.Get<LimbNodes>().limbNodeIndices;
    Form form = WalkForm(walk, limbs);
    if (co_await Ask(form)) {
        StoreLimbNodeIndices(program);
        const GaitOptions options = {.gait = program.shares.Get<ChosenGait>().gait,
                                     .firstKey = CurrentEditor(program).modes.bonesKey,
                                     .poseCount = walk.poseCount,
                                     .stepLength = walk.stepLength,
                                     .pelvisRoll = walk.hipsMove,
                                     .legGap = walk.sexy,
                                     .elbowL = limbs[0],
                                     .elbowR = limbs[1],
                                     .kneeL = limbs[2],
                                     .kneeR = limbs[3]};
        RunEdit(program, id, [options](Edit& edit) {
            Skeleton* tree = CurrentTree(edit.scene);
            return tree != nullptr ? GeneratePoses(*tree, options) : NothingToDo();
        });
    }
}

DialogFlow MorphToBonesDialog(EditorProgram& program, int id) {
    Form form = {.title = "Convert morph object to bones...", .buttons = {"Convert"}};
    if (co_await Ask(form)) {
        RunEdit(program, id, MakeBonesOfMorph);
    }
}

DialogFlow AnimationKeyDialog(EditorProgram& program, int id) {
    const std::optional<ObjectRef> object = CurrentObject(CurrentScene(program));
    if (!object || ObjectOf(CurrentScene(program), *object).keys.empty()) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    int key = 0;
    const int last = KeyCount(ObjectOf(CurrentScene(program), *object)) - 1;
    Form form = {.title = "Get Animation Key",
                 .rows = {WholeField("Enter key number:", key).Range(0, last).Focused()}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [key](Edit& edit) { return TakeVertexKey(edit, key); });
    }
}

DialogFlow TagStringDialog(EditorProgram& program, int id) {
    const SceneRecord& scene = CurrentScene(program);
    if (!scene.editTargetAdded || Targets(scene).empty()) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    std::string line = "TAG";
    Form form = {.title = "Add String to Anim Script",
                 .rows = {TextField("String:", line).Focused()}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [line](Edit& edit) { return AppendLineToObjects(edit, line); });
    }
}

DialogFlow PoseCountDialog(EditorProgram& program, int id, SwayKind kind) {
    const SceneRecord& scene = CurrentScene(program);
    if (kind != SwayKind::Hazard && !scene.editTargetAdded) {
        ShowMessageText(program, "Can not apply to World Object only Additionnals.");
        co_return;
    }
    if (Targets(scene).empty()) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    constexpr int mostPoses = 255, mostAlteration = 1000;
    SwayOptions options = {.kind = kind};
    Form form = {.title = "Set number of poses",
                 .rows = {WholeField("Count :", options.poseCount).Range(1, mostPoses).Focused(),
                          WholeField("Alteration :", options.alteration).Range(0, mostAlteration)},
                 .buttons = {"Generate"}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [options](Edit& edit) { return MakeSwayKeys(edit, options); });
    }
}
