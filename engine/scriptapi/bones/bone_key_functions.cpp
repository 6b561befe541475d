// The stored poses of a world object's bones, and gaits that are made into them.

#include "engine/animation/bone_keys.h"
#include "engine/animation/gait.h"
#include "engine/scriptapi/bones/tree_handlers.h"

namespace {

bool CheckKey(const ScriptCall& call, int argument) {
    return CheckIndex(call, argument, boneKeyCount);
}

// ---- One bone in a key

template <BoneAccess access>
int OfKeyPose(const ScriptCall& call, Skeleton& tree) {
    if (FindBoneById(tree, call.Int(2)) == nullptr) {
        return 0;
    }
    if (!CheckKey(call, 1)) {
        return -1;
    }
    access(call, EditKeyPose(tree, call.Int(1), call.Int(2)));
    return 0;
}

void ResetAllButScale(const ScriptCall&, BonePose& pose) {
    pose = {.scale = pose.scale};
}

// ---- Whole keys

template <auto edit>
int OfKey(const ScriptCall& call, Skeleton& tree) {
    if (!CheckKey(call, 1)) {
        return -1;
    }
    static_cast<void>(edit(tree, call.Int(1)));
    return 0;
}

template <void (*edit)(Skeleton&, int key, int from)>
int OfTwoKeys(const ScriptCall& call, Skeleton& tree) {
    if (!CheckKey(call, 1) || !CheckKey(call, 2)) {
        return -1;
    }
    edit(tree, call.Int(1), call.Int(2));
    return 0;
}

int CopyKeys(const ScriptCall& call, Skeleton& tree) {
    if (FindWorldObject(call, 2) == nullptr) {
        return 0;
    }
    const Skeleton* source = FindSkeleton(call, 2);
    if (source == nullptr || !CheckKey(call, 1) || !CheckKey(call, 3)) {
        return -1;
    }
    CopyBonesTreeKeys(tree, call.Int(1), *source, call.Int(3), call.Int(4));
    return 0;
}

// ---- Gaits

template <Gait gait>
int MakeGait(const ScriptCall& call, Skeleton& tree) {
    constexpr int fewestPoses = 2;
    const GaitResult result =
        GenerateGaitPoses(tree, {.gait = gait,
                                 .firstKey = call.Int(1),
                                 .poseCount = std::max(call.Int(6), fewestPoses),
                                 .stepLength = call.Float(7),
                                 .pelvisRoll = call.Float(8),
                                 .legGap = call.Float(9),
                                 .elbowL = call.Int(2),
                                 .elbowR = call.Int(3),
                                 .kneeL = call.Int(4),
                                 .kneeR = call.Int(5)});
    return result == GaitResult::KeysBeyondEnd ? call.Fail(parametersInvalid) : 0;
}

constexpr ScriptHandler handlers[] = {
    {"getEulersKeyBonesTree", OfTree<OfKeyPose<getEulers>>},
    {"setEulersKeyBonesTree", OfTree<OfKeyPose<setEulers>>},
    {"getPivotsKeyBonesTree", OfTree<OfKeyPose<getTranslation>>},
    {"setPivotsKeyBonesTree", OfTree<OfKeyPose<setTranslation>>},
    {"resetNodeKeyBonesTree", OfTree<OfKeyPose<ResetAllButScale>>},
    {"resetKeyBonesTree", OfTree<OfKey<ResetBonesTreeKey>>},
    {"eulersKeyBonesTree", OfTree<OfKey<FoldKeyQuatsIntoEulers>>},
    {"quatsKeyBonesTree", OfTree<OfKey<FoldKeyEulersIntoQuats>>},
    {"setWOTreeReadKey", OfTree<OfKey<ReadBonesKey>, NoTree::MinusOne>},
    {"setWOTreeStoreKey", OfTree<OfKey<StoreBonesKey>, NoTree::MinusOne>},
    {"copyKeyBonesTree", OfTree<OfTwoKeys<CopyBonesTreeKey>>},
    {"addKeyBonesTree", OfTree<OfTwoKeys<AddBonesTreeKey>>},
    {"copyKeysBonesTree", OfTree<CopyKeys>},
    {"setupWalkBiped", OfTree<MakeGait<Gait::WalkBiped>>},
    {"setupWalkQuadriped", OfTree<MakeGait<Gait::WalkQuadruped>>},
    {"setupRunQuadriped", OfTree<MakeGait<Gait::RunQuadruped>>},
    {"setupRunBiped", OfTree<MakeGait<Gait::RunBiped>>},
    {"setupJumpBiped", OfTree<MakeGait<Gait::JumpBiped>>},
};

} // namespace

void BindBonesBoneKeyFunctions(Session& session) {
    BindHandlers(session, handlers);
}
