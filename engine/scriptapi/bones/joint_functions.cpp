// Where the joints and vertices of a posed figure are, of world objects and of clones. The
// functions differ in the pose that they take, the space of their answer, and what they tell.

#include "engine/animation/inverse_kinematics.h"
#include "engine/animation/posed_vertices.h"
#include "engine/scene/drawing/clone_draws.h"
#include "engine/scriptapi/bones/tree_handlers.h"

namespace {

enum class Pose {
    Current,
    Given // by the call's keys, or by those of its clone; it stays in the tree
};

enum class Space {
    Tree,
    Placed,    // by the world object's matrix, or by the clone's position, rotation and scale
    CloneDrawn // by the matrix that the clone of this number was last drawn with
};

struct Joint {
    Skeleton& tree;
    int id;
    Mat4 place = {}, placeWithoutScale = {};
};

// ---- Answers, into the last argument

BoneChain ChainOf(const Joint& joint) {
    BoneChain chain = MakeBoneChain(joint.tree, joint.id);
    ComputePivotBoneMatrix(joint.tree, chain);
    return chain;
}

void ChainPosition(const ScriptCall& call, const Joint& joint) {
    call.SetVector(call.count - 1, Transformed(ChainOf(joint).positions[0], joint.place));
}

void OwnEulers(const ScriptCall& call, const Joint& joint) {
    getEulers(call, joint.tree.bones[joint.id]);
}

void Matrix(const ScriptCall& call, const Joint& joint) {
    call.SetMatrix(call.count - 1, Product(ChainOf(joint).matrices[0], joint.place));
}

// From the parent's joint. The root has none.
void Direction(const ScriptCall& call, const Joint& joint) {
    const std::vector<Vec3> positions = ChainOf(joint).positions;
    const Vec3& parent = positions[positions.size() > 1 ? 1 : 0];
    call.SetVector(call.count - 1,
                   Transformed(positions[0], joint.place) - Transformed(parent, joint.place));
}

// These leave the matrices of all bones computed.

Vec3 PositionAsComputed(const Joint& joint) {
    return Transformed(joint.tree.bones[joint.id].pivot,
                       Product(joint.tree.boneMatrices[joint.id], joint.place));
}

void ComputedPosition(const ScriptCall& call, const Joint& joint) {
    ComputeRestPose(joint.tree);
    call.SetVector(call.count - 1, PositionAsComputed(joint));
}

void ComputedRotation(const ScriptCall& call, const Joint& joint) {
    ComputeRestPose(joint.tree);
    call.SetVector(call.count - 1, EulersOfMatrix(Product(joint.tree.boneMatrices[joint.id],
                                                          joint.placeWithoutScale)));
}

void ComputedBoth(const ScriptCall& call, const Joint& joint) {
    ComputedRotation(call, joint);
    call.SetVector(call.count - 2, PositionAsComputed(joint));
}

void TurnAndComputeBoth(const ScriptCall& call, const Joint& joint) {
    joint.tree.bones[joint.id].euler = call.Vector(2);
    ComputedBoth(call, joint);
}

// ---- World objects

template <auto answer, Pose pose, Space space>
void AnswerForObject(const ScriptCall& call, Skeleton& tree) {
    if (pose == Pose::Given) {
        PoseByKeys(call, tree, 2);
    }
    Joint joint = {tree, call.Int(1)};
    if (space == Space::Placed) {
        joint.place = joint.placeWithoutScale = WorldObjectAt(call, 0)->placementMatrix;
    } else if (const Clone* clone = CloneAt(call, 0); clone != nullptr && space != Space::Tree) {
        joint.place = clone->matrix;
    }
    if (FindBoneById(tree, joint.id) != nullptr) {
        answer(call, joint);
    }
}

template <auto answer, Pose pose, Space space = Space::Tree>
int32_t OfObject(ScriptCall& call) {
    return OfTree<AnswerForObject<answer, pose, space>>(call);
}

float Depth(const Vec3& point) {
    return point.y;
}

float SquaredReach(const Vec3& point) {
    return point.x * point.x + point.z * point.z;
}

template <float (*measure)(const Vec3&), int least>
float LargestOfVertices(const ScriptCall& call, Skeleton& tree) {
    PoseByKeys(call, tree, 1);
    ComputeRestPose(tree);
    float largest = least;
    if (const Object3D* object = FindWorldMesh(call, 0)) {
        for (const ObjectVertex& vertex : object->vertices) {
            const Vec3 posed = Transformed(Position(vertex), FirstBoneMatrix(tree, vertex));
            largest = std::max(largest, measure(posed));
        }
    }
    return largest;
}

// ---- Clones

template <auto answer, Pose pose, Space space = Space::Tree>
int32_t OfClone(ScriptCall& call) {
    const Clone* clone = FindCloneOrFree(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    Skeleton* tree = SkeletonOfObject(call, clone->source);
    if (tree == nullptr) {
        return 0;
    }
    if (pose == Pose::Given) {
        PoseCloneSkeleton(CurrentScene(call), *clone, clone->source);
    }
    Joint joint = {*tree, call.Int(1)};
    if (space == Space::Placed) {
        joint.place = PlaceMatrix(clone->position, clone->rotation, clone->scale);
        joint.placeWithoutScale = PlaceMatrix(clone->position, clone->rotation);
    } else if (space == Space::CloneDrawn) {
        joint.place = clone->matrix;
    }
    if (FindBoneById(*tree, joint.id) != nullptr) {
        answer(call, joint);
    }
    return 0;
}

// Null: its source is no world object, which is no error.
const Object3D* MeshOfClone(const ScriptCall& call, const Clone& clone) {
    SceneRecord& scene = CurrentScene(call);
    return IsWorldObject(scene, clone.source) ? &ObjectOf(scene, {false, clone.source}) : nullptr;
}

int32_t CountCloneVertices(ScriptCall& call) {
    const Clone* clone = FindCloneOrFree(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    const Object3D* mesh = MeshOfClone(call, *clone);
    return mesh != nullptr ? VertexCount(*mesh) : 0;
}

template <Space space>
int32_t GetCloneVertex(ScriptCall& call) {
    call.SetVector(2, {});
    const Clone* clone = FindCloneOrFree(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    const Object3D* mesh = MeshOfClone(call, *clone);
    Skeleton* tree = mesh != nullptr ? SkeletonOfObject(call, clone->source) : nullptr;
    if (tree == nullptr) {
        return 0;
    }
    const ObjectVertex* vertex = FindElement(call, 1, mesh->vertices);
    if (vertex == nullptr) {
        return -1;
    }
    PoseCloneSkeleton(CurrentScene(call), *clone, clone->source);
    ComputeRestPose(*tree);
    const Mat4 place = space == Space::Placed
                           ? PlaceMatrix(clone->position, clone->rotation, clone->scale)
                           : Mat4();
    call.SetVector(2,
                   Transformed(Position(*vertex), Product(FirstBoneMatrix(*tree, *vertex), place)));
    return 0;
}

using enum Pose;
using enum Space;

constexpr ScriptHandler handlers[] = {
    {"getLocalXYZPivotBonesTree", OfObject<ChainPosition, Current>},
    {"getXYZPivotBonesTree", OfObject<ChainPosition, Current, Placed>},
    {"getLocalEulersPivotBonesTree", OfObject<OwnEulers, Current>},
    {"getEulersPivotBonesTree", OfObject<OwnEulers, Current>},
    {"getLocalApplyXYZPivotBonesTree", OfObject<ChainPosition, Given>},
    {"getLocalApplyEulersPivotBonesTree", OfObject<OwnEulers, Given>},
    {"getPositionPivotBonesObjTree", OfObject<ChainPosition, Given, Placed>},
    {"getRotationEulersPivotBonesObjTree", OfObject<ComputedRotation, Given, Placed>},
    {"getLocalMatrixPivotBonesTree", OfObject<Matrix, Given, CloneDrawn>},
    {"getLocalOrientationPivotBonesTree", OfObject<Direction, Given, CloneDrawn>},
    {"getDistanceToGroundBonesTree", OfTree<LargestOfVertices<Depth, -10000>>},
    {"getHorizontalRadiusBonesTree", OfTree<LargestOfVertices<SquaredReach, 0>>},

    {"getClonePositionPivotBoneN", OfClone<ComputedPosition, Current, Placed>},
    {"getClonePositionPivotBone", OfClone<ComputedPosition, Given, Placed>},
    {"getCloneRotationPivotBoneN", OfClone<ComputedRotation, Current, Placed>},
    {"getCloneRotationPivotBone", OfClone<ComputedRotation, Given, Placed>},
    {"getCloneTransformationPivotBoneN", OfClone<ComputedBoth, Current, Placed>},
    {"getCloneTransformationPivotBone", OfClone<ComputedBoth, Given, Placed>},
    {"setCloneBonesNodeEulers", OfClone<TurnAndComputeBoth, Current, Placed>},
    {"getOrientationEulersPivotBonesTreeClone", OfClone<ComputedRotation, Given>},
    {"getEulersPivotBonesTreeClone", OfClone<OwnEulers, Given>},
    {"getLocalXYZPivotBonesTreeClone", OfClone<ChainPosition, Given>},
    {"getXYZPivotBonesTreeClone", OfClone<ChainPosition, Given, Placed>},
    {"getLocalMatrixPivotBonesTreeClone", OfClone<Matrix, Given>},
    {"getMatrixPivotBonesTreeClone", OfClone<Matrix, Given, CloneDrawn>},
    {"getLocalOrientationPivotBonesTreeClone", OfClone<Direction, Given>},
    {"getOrientationPivotBonesTreeClone", OfClone<Direction, Given, CloneDrawn>},
    {"getCloneNbVerticesBone", CountCloneVertices},
    {"getClonePositionVertexBoneBase", GetCloneVertex<Tree>},
    {"getClonePositionVertexBone", GetCloneVertex<Placed>},
};

} // namespace

void BindBonesJointFunctions(Session& session) {
    BindHandlers(session, handlers);
}
