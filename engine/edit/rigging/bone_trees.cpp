#include "engine/edit/rigging/bone_trees.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/animation/bones_from_mesh.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/rigging/bone_removal.h"
#include "engine/modeller/rigging/bone_set.h"
#include "engine/modeller/rigging/bone_weights.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"

namespace {

std::optional<ObjectRef> CurrentWorldObject(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current && !current->added && !scene.multiSelectMode ? current : std::nullopt;
}

// Until an object has a tree, its vertices may keep colours and other things in these places.
bool IsBoundToBones(const ObjectVertex& vertex, int boneCount) {
    constexpr float rounding = 1e-3f;
    const float sum = std::accumulate(vertex.weights.begin(), vertex.weights.end(), 0.0f);
    return std::abs(sum - 1) < rounding &&
           std::ranges::all_of(vertex.bones, [=](uint16_t bone) { return bone < boneCount; });
}

template <bool (*fit)(Object3D&, std::unique_ptr<Skeleton>&)>
Outcome FitNewTree(Edit& edit) {
    const std::optional<ObjectRef> object = CurrentWorldObject(edit.scene);
    if (!object) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, *object);
    if (HasOnlyPoints(mesh)) {
        return NoBonesForClouds();
    }
    std::unique_ptr<Skeleton>& tree = edit.scene.worldSkeletons[object->index];
    // The bones stand upright in the object's own space.
    const ObjectPlace place = PlaceOf(mesh);
    if (tree == nullptr && (place.rotation.x != 0 || place.rotation.z != 0)) {
        MovePivot(edit, *object, {place.position, {}});
    }
    if (!fit(mesh, tree)) {
        return NothingToDo();
    }
    if (!std::ranges::all_of(mesh.vertices, [&](const ObjectVertex& vertex) {
            return IsBoundToBones(vertex, CountBones(*tree));
        })) {
        BindAllVertices(mesh, tree->root);
    }
    ShowNewTree(mesh, *tree);
    return Done();
}

// Calls edit(mesh, nodes) for two nodes that exist.
template <typename Change>
Outcome ChangeNodes(Edit& edit, int parent, int child, Change change) {
    const std::optional<ObjectRef> object = CurrentWorldObject(edit.scene);
    Skeleton* nodes = object ? BoneListOf(edit.scene, *object) : nullptr;
    if (nodes == nullptr || FindBoneById(*nodes, parent) == nullptr ||
        FindBoneById(*nodes, child) == nullptr || parent == child) {
        return NothingToDo();
    }
    const Outcome outcome = change(ObjectOf(edit.scene, *object), *nodes);
    RebuildBoneParents(*nodes);
    return outcome;
}

} // namespace

void ShowTree(Object3D& mesh, Skeleton& tree) {
    tree.skinned = 1;
    tree.poseCursor = -1;
    FitBoneShapesToVertices(tree, StandingPlacement(mesh), mesh, 1);
    mesh.changed = true;
}

void ShowNewTree(Object3D& mesh, Skeleton& tree) {
    if (mesh.status == roomStatus) {
        InvertFaceOrientationAndNormals(mesh);
        mesh.status = exteriorStatus;
    }
    ShowTree(mesh, tree);
}

void KeepOutsideOfFigure(Object3D& mesh) {
    mesh.status = mesh.status == roomStatus ? exteriorStatus : mesh.status;
}

Outcome NewBiped(Edit& edit) {
    return FitNewTree<FitBipedSkeleton>(edit);
}

Outcome NewQuadruped(Edit& edit) {
    return FitNewTree<FitQuadrupedSkeleton>(edit);
}

Outcome WeightByTree(Edit& edit) {
    const std::optional<ObjectRef> object = CurrentWorldObject(edit.scene);
    Skeleton* tree = object ? SkeletonOf(edit.scene, *object) : nullptr;
    if (tree == nullptr) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, *object);
    WeightVerticesByDistance(mesh, *tree);
    ShowTree(mesh, *tree);
    return Done();
}

Outcome DeleteTree(Edit& edit) {
    const std::optional<ObjectRef> object = CurrentWorldObject(edit.scene);
    if (!object || SkeletonOf(edit.scene, *object) == nullptr) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, *object);
    KeepOutsideOfFigure(mesh);
    edit.scene.worldSkeletons[object->index].reset();
    mesh.changed = true;
    return Done();
}

Outcome LinkNodes(Edit& edit, int parent, int child) {
    return ChangeNodes(edit, parent, child, [=](Object3D&, Skeleton& nodes) {
        return AddChildBone(nodes.bones[parent], child) ? Done() : Refused(boneLinkedTwiceMessage);
    });
}

Outcome DeleteNodeLink(Edit& edit, int parent, int child) {
    return ChangeNodes(edit, parent, child, [=](Object3D&, Skeleton& nodes) {
        return RemoveChildBone(nodes.bones[parent], child) ? Done() : NothingToDo();
    });
}

Outcome ReduceNodeLink(Edit& edit, int parent, int child) {
    return ChangeNodes(edit, parent, child, [=](Object3D& mesh, Skeleton& nodes) {
        return CollapseBoneChain(mesh, nodes, parent, child) == ChainCollapse::Done ? Done()
                                                                                    : NothingToDo();
    });
}

Outcome MergeSon(Edit& edit, int parent, int child) {
    return ChangeNodes(edit, parent, child, [=](Object3D& mesh, Skeleton& nodes) {
        return MergeSonNode(mesh, nodes, parent, child) ? Done() : NothingToDo();
    });
}
