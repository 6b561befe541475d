#include "engine/edit/rigging/second_figures.h"

#include "engine/animation/bone_pose.h"
#include "engine/animation/key_edits.h"
#include "engine/animation/key_ranges.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/rigging/bone_trees.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/rigging/bone_weights.h"
#include "engine/modeller/rigging/near_points.h"
#include "engine/modeller/rigging/node_patterns.h"
#include "engine/modeller/rigging/temporary_nodes.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

struct TwoObjects {
    ObjectRef first, second;
    Object3D &mesh, &secondMesh;
    std::unique_ptr<Skeleton>&tree, &secondTree;
};

bool IsSingleWorldSelection(const SceneRecord& scene) {
    return !scene.multiSelectMode && !scene.editTargetAdded;
}

std::optional<TwoObjects> FindTwoObjects(SceneRecord& scene) {
    const std::optional<ObjectRef> first = CurrentObject(scene), second = SecondObject(scene);
    if (!IsSingleWorldSelection(scene) || !first || !second || first == second) {
        return std::nullopt;
    }
    return TwoObjects{*first,
                      *second,
                      ObjectOf(scene, *first),
                      ObjectOf(scene, *second),
                      scene.worldSkeletons[first->index],
                      scene.worldSkeletons[second->index]};
}

void ShowBones(Object3D& mesh, Skeleton& tree, bool isNew) {
    tree.origin = PlaceOf(mesh).position;
    tree.originExtra = {};
    (isNew ? ShowNewTree : ShowTree)(mesh, tree);
}

void TakeNearestWeights(Object3D& mesh, const Object3D& source, bool byNormals) {
    std::vector<Vec3> places;
    for (const ObjectVertex& vertex : source.vertices) {
        places.push_back(Position(vertex));
    }
    const NearPoints points(places);
    const float outward = mesh.status != roomStatus ? 1.0f : -1.0f;
    for (ObjectVertex& vertex : mesh.vertices) {
        const Vec3 place = Position(vertex);
        const int nearest = points.FindNearest(place, [&](int i) {
            return !byNormals || Vec3Dot(vertex.normal, place - points[i]) * outward < 0;
        });
        BindVertexToBone(vertex, 0);
        if (nearest >= 0) {
            vertex.bones = source.vertices[nearest].bones;
            vertex.weights = source.vertices[nearest].weights;
        }
    }
}

// The bones of the other tree come behind those that are there.
void AppendTree(Skeleton& tree, const Skeleton& other, int node) {
    const int shift = CountBones(tree);
    for (int i = 0; i < CountBones(other); i++) {
        Bone& bone = InitBone(tree, -1, shift + i);
        bone = other.bones[i];
        bone.parent = i == other.root ? node : bone.parent < 0 ? -1 : bone.parent + shift;
        for (int& child : bone.children) {
            child += shift;
        }
        tree.presetMatrices[shift + i] = other.presetMatrices[i];
    }
    AddChildBone(tree.bones[node], shift + other.root);
    for (int key = 0; key < std::ssize(other.keys); key++) {
        for (int i = 0; i < CountBones(other) && !other.keys[key].empty(); i++) {
            EditKeyPose(tree, key, shift + i) = KeyPose(other, key, i);
        }
    }
    tree.poseCursor = -1;
}

} // namespace

Outcome CopyKeysOfSecond(Edit& edit, int firstKey) {
    if (!IsSingleWorldSelection(edit.scene)) {
        return Refused("This applies to bones trees.");
    }
    const std::optional<TwoObjects> objects = FindTwoObjects(edit.scene);
    if (!objects) {
        return NothingToDo();
    }
    if (objects->tree == nullptr || objects->secondTree == nullptr) {
        return Refused("This applies to two bones trees.");
    }
    const KeyRange keys = TakeKeyRange(*objects->secondTree, firstKey, boneKeyCount);
    const int bones = std::min(CountBones(*objects->tree), CountBones(*objects->secondTree));
    for (int bone = 0; bone < bones; bone++) {
        PutKeyRange(*objects->tree, firstKey, keys, bone);
    }
    CopyTakes(*objects->tree, *objects->secondTree, firstKey);
    return Done();
}

Outcome HangOnSecondsNode(Edit& edit, int node) {
    if (!IsSingleWorldSelection(edit.scene)) {
        return Refused("This applies to bones tree.");
    }
    const std::optional<TwoObjects> objects = FindTwoObjects(edit.scene);
    if (!objects) {
        return Refused("This affect a world object with a bones tree.");
    }
    if (objects->secondTree == nullptr) {
        return Refused("This applies to bones tree with world object.");
    }
    if (objects->tree == nullptr && HasOnlyPoints(objects->mesh)) {
        return NoBonesForClouds();
    }
    const Bone* bone = FindBoneById(*objects->secondTree, node);
    if (bone == nullptr) {
        return Refused("No node in selection with bones tree.");
    }
    MovePivot(edit, objects->first,
              {Transformed(bone->pivot, StandingPlacement(objects->secondMesh)), {}});
    const bool isNew = objects->tree == nullptr;
    if (isNew) {
        objects->tree = std::make_unique<Skeleton>();
        InitBone(*objects->tree, -1, 0);
        objects->tree->root = 0;
        for (ObjectVertex& vertex : objects->mesh.vertices) {
            BindVertexToBone(vertex, 0);
        }
    }
    ShowBones(objects->mesh, *objects->tree, isNew);
    return Done();
}

Outcome TakeBonesOfSecond(Edit& edit, const SharedBonesOptions& options) {
    if (!IsSingleWorldSelection(edit.scene)) {
        return Refused("This applies to bones tree.");
    }
    const std::optional<TwoObjects> objects = FindTwoObjects(edit.scene);
    if (!objects) {
        return NothingToDo();
    }
    if (objects->secondTree == nullptr || objects->tree != nullptr) {
        return Refused("This applies to bones tree with basic world object.");
    }
    if (HasOnlyPoints(objects->mesh)) {
        return NoBonesForClouds();
    }
    MovePivot(edit, objects->first, PlaceOf(objects->secondMesh));
    if (!options.keepsWeights) {
        TakeNearestWeights(objects->mesh, objects->secondMesh, options.byNormals);
    }
    objects->tree = std::make_unique<Skeleton>(*objects->secondTree);
    ShowBones(objects->mesh, *objects->tree, true);
    return Done();
}

Outcome MergeSecondFigure(Edit& edit, int node) {
    SceneRecord& scene = edit.scene;
    const std::optional<TwoObjects> objects = FindTwoObjects(scene);
    if (!objects || objects->tree == nullptr || objects->secondTree == nullptr) {
        return Refused("This applies to two bones tree.");
    }
    Skeleton& tree = *objects->tree;
    if (FindBoneById(tree, node) == nullptr) {
        return Refused("You must select a pivot to apply.");
    }
    const int shift = CountBones(tree), added = CountBones(*objects->secondTree);
    if (shift + added > maximumBones || tree.bones[node].children.size() >= maximumBoneChildren) {
        return Refused("There is no room for so many bones.");
    }
    const Belongings before = CountBelongings(scene);
    MovePivot(edit, objects->second, PlaceOf(objects->mesh));
    ComputeRestPose(tree);
    if (const Mat4& pose = tree.boneMatrices[node]; Mat4Determinant3x3(pose) != 0) {
        TransformShape(edit, objects->second, Inverted(pose)); // the node turns it back
    }
    for (ObjectVertex& vertex : objects->secondMesh.vertices) {
        for (uint16_t& bone : vertex.bones) {
            bone = static_cast<uint16_t>(shift + (bone < added ? bone : objects->secondTree->root));
        }
    }
    AppendTree(tree, *objects->secondTree, node);
    MergeObjectInto(objects->mesh, &objects->secondMesh);
    objects->mesh.changed = true;

    const ObjectId id = StateOf(scene, objects->first).id;
    DeleteObjects(scene, {&objects->second, 1});
    MakeCurrent(scene, *FindObjectById(scene, id));
    scene.selectedObjectIndex[1] = scene.selectedObjectIndex[0];
    // The first figure has those of the second now.
    return TellLosses(scene, before, Done(), {.bones = before.bones, .poses = before.poses});
}

Outcome GraftSecondObject(Edit& edit, int node, bool atNode) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene);
    Skeleton* nodes = current ? BoneListOf(scene, *current) : nullptr;
    const Bone* bone = nodes != nullptr ? FindBoneById(*nodes, node) : nullptr;
    if (bone == nullptr) {
        return Refused("You must select a pivot.");
    }
    const std::optional<TwoObjects> objects = FindTwoObjects(scene);
    if (!objects) {
        return Refused("You must select two objects.");
    }
    const bool isTurned =
        IsStoredInsideOut(scene, objects->first) != IsStoredInsideOut(scene, objects->second);
    const std::unique_ptr<Object3D> part = isTurned ? DuplicateObjectFlipped(objects->secondMesh)
                                                    : DuplicateObject3D(objects->secondMesh);
    const Mat4 matrix =
        atNode ? ShiftMatrix(bone->pivot) : PlacementIn(objects->mesh, objects->secondMesh);
    BakeMatricesIntoObject(*part, matrix, matrix);
    for (ObjectVertex& vertex : part->vertices) {
        BindVertexToBone(vertex, node);
    }
    MergeObjectInto(objects->mesh, part.get());
    for (ObjectVertex& vertex : objects->mesh.vertices) {
        vertex.tag = vertex.keyFlag = 0;
    }
    for (ObjectFace& face : objects->mesh.faces) {
        face.tag = face.mark = 0;
    }
    objects->mesh.changed = true;
    return Done();
}
