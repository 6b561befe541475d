// The current pose of a world object's bones.

#include "engine/animation/inverse_kinematics.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/game/bones_physics_settings.h"
#include "engine/scriptapi/bones/tree_handlers.h"
#include "platform/basics/random_table.h"

namespace {

// ---- One bone

// A bone that doesn't exist is passed over.
template <BoneAccess access>
void OfBone(const ScriptCall& call, Skeleton& tree) {
    if (Bone* bone = FindBoneById(tree, call.Int(1))) {
        access(call, *bone);
    }
}

// These functions answer 0 for a negative node, even without a tree.
template <auto work>
int32_t UnlessNegativeNode(ScriptCall& call) {
    if (FindWorldObject(call, 0) == nullptr || call.Int(1) < 0) {
        return 0;
    }
    return OfTree<work, NoTree::MinusOne>(call);
}

enum class Nodes { One, AndAllBehind };

template <BoneAccess access, Nodes nodes = Nodes::One>
int OfNode(const ScriptCall& call, Skeleton& tree) {
    const int node = call.Int(1);
    if (node >= CountBones(tree)) {
        return -1;
    }
    for (int id = node; id < (nodes == Nodes::One ? node + 1 : CountBones(tree)); id++) {
        access(call, tree.bones[id]);
    }
    return 0;
}

void SetEulerNumbers(const ScriptCall& call, BonePose& pose) {
    pose.euler = VectorFrom(call, 2);
}

void ResetEulers(const ScriptCall&, BonePose& pose) {
    pose.euler = {};
}

void ResetRotation(const ScriptCall&, BonePose& pose) {
    pose.euler = {};
    pose.orientation = {};
}

void SetRandomEulers(const ScriptCall& call, BonePose& pose) {
    const int64_t most = call.Int(2);
    if (most == 0) {
        return;
    }
    RandomCursor& cursor = RunShare<RandomCursor>(call);
    for (float* angle : {&pose.euler.z, &pose.euler.y, &pose.euler.x}) {
        *angle = static_cast<float>(NextTableRandom(cursor) % (2 * most) - most);
    }
}

// Its joint, in the tree's space.
void GiveJoint(const ScriptCall& call, const Skeleton& tree, int id) {
    call.SetVector(2, Transformed(tree.bones[id].pivot, tree.boneMatrices[id]));
}

int GetLastJoint(const ScriptCall& call, Skeleton& tree) {
    if (FindBoneById(tree, call.Int(1)) == nullptr) {
        call.SetVector(2, {});
        return 0;
    }
    GiveJoint(call, tree, call.Int(1));
    return 1;
}

void ComputeJoint(const ScriptCall& call, Skeleton& tree) {
    ComputeRestPose(tree);
    if (FindBoneById(tree, call.Int(1)) != nullptr) {
        GiveJoint(call, tree, call.Int(1));
    }
}

void PullJoint(const ScriptCall& call, Skeleton& tree) {
    SolveInverseKinematics(tree, call.Int(1), call.Float(2), call.Float(3), call.Float(4));
}

void SetAlteration(const ScriptCall& call, Skeleton& tree) {
    if (Bone* bone = FindBoneById(tree, call.Int(1))) {
        bone->alteration = VectorFrom(call, 2);
        bone->alterationModulo = std::max(call.Int(5), 1);
    }
}

// ---- All bones

void ConvertToEulers(const ScriptCall&, Skeleton& tree) {
    for (Bone& bone : tree.bones) {
        bone.euler = QuaternionToEulerDegrees(bone.euler, bone.orientation);
        bone.orientation = {};
    }
}

template <auto pose>
void Pose(const ScriptCall& call, Skeleton& tree) {
    pose(call, tree, 1);
}

template <auto pose>
void PoseAndCompute(const ScriptCall& call, Skeleton& tree) {
    pose(call, tree, 1);
    ComputeRestPose(tree);
}

int32_t SetRootFixed(ScriptCall& call) {
    RunShare<BonesPhysicsSettings>(call).bonesTreeRootFree = call.Int(0) != 1;
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setWOTreeNodeEulers", UnlessNegativeNode<OfNode<SetEulerNumbers>>},
    {"setWOTreeNodeEulersV", UnlessNegativeNode<OfNode<setEulers>>},
    {"getWOTreeNodeEulersV", UnlessNegativeNode<OfNode<getEulers>>},
    {"setWorldBonesEulers", OfTree<OfBone<setEulers>>},
    {"setWorldBonesTranslate", OfTree<OfBone<setTranslation>>},
    {"addWorldBonesEulers", OfTree<OfBone<addEulers>>},
    {"addWorldBonesTranslate", OfTree<OfBone<addTranslation>>},
    {"getWorldBonesEulers", OfTree<OfBone<getEulers>>},
    {"getWorldBonesTranslate", OfTree<OfBone<getTranslation>>},
    {"setWOTreeReset", UnlessNegativeNode<OfNode<ResetRotation, Nodes::AndAllBehind>>},
    {"setWOTreeResetEulersOnly", UnlessNegativeNode<OfNode<ResetEulers, Nodes::AndAllBehind>>},
    {"setWOTreeRandom", UnlessNegativeNode<OfNode<SetRandomEulers, Nodes::AndAllBehind>>},
    {"getWOTreeNodePivot", OfTree<GetLastJoint, NoTree::Zero>},
    {"setWOTreeGetNodePosition", UnlessNegativeNode<ComputeJoint>},
    {"setWOTreeInverseCinematic", UnlessNegativeNode<PullJoint>},
    {"setAlterationBones", OfTree<SetAlteration>},
    {"setWOTreeConvertToEulers", OfTree<ConvertToEulers, NoTree::Zero>},
    {"setWOTreeInterpolate", OfTree<PoseAndCompute<PoseByKeys>, NoTree::Zero>},
    {"setWOTreeTwoInterpolate", OfTree<PoseAndCompute<PoseByTwoPairs>, NoTree::Zero>},
    {"setWorldBones", OfTree<Pose<PoseByKeys>>},
    {"setWorldBonesTwo", OfTree<Pose<PoseByTwoPairs>>},
    {"setBonesTreeRootFixed", SetRootFixed},
};

} // namespace

void BindBonesBonePoseFunctions(Session& session) {
    BindHandlers(session, handlers);
}
