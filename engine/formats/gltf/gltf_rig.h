#pragma once

// The skeletons of a glTF document, and its animations as their keys.

#include "engine/formats/gltf/gltf_document.h"
#include "engine/formats/model/far_places.h"

// From each node's space to the system's, as the document places it.
std::vector<FarMatrix> GltfWorldMatrices(const GltfDocument& document);

// Further joints are left out: a skeleton needs room for a root and a bone that stands still.
constexpr size_t maximumGltfJoints = maximumBones - 2;

// The nodes around the place where an object is going to stand.
struct GltfWorlds {
    Vec3 place;
    std::vector<Mat4> matrices; // of each node, from its space to the object's
};

// A skin, and the shape in which its object is at rest. Joint i becomes bone i.
struct GltfRig {
    Vec3 place;                   // of the object
    std::vector<int> joints;      // nodes
    std::vector<int> boneOfNode;  // its own, or that of the nearest node above it; -1: none
    std::vector<Mat4> meshToRest; // for the vertices that each joint moves
    std::vector<Mat4> jointToRest;
};

GltfRig GltfRigOfSkin(const GltfDocument& document, const GltfSkin& skin, const GltfWorlds& worlds);

// Whether an animation moves each node, itself or through one above it.
std::vector<bool> GltfMovedNodes(const GltfDocument& document);

// For meshes without a skin that animations move: their nodes are the joints.
GltfRig GltfRigOfNodes(const GltfDocument& document, const GltfWorlds& worlds);

// The object is at rest and bound to the rig's bones. No value: the animations are
// refused, for the result's reason.
std::optional<Skeleton> GltfBuildSkeleton(const GltfDocument& document, const GltfRig& rig,
                                          const Object3D& object, ModelBudget& budget,
                                          ModelResult& result);
