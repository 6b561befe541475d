#pragma once

// The skeletons of a glTF document, and its animations as their keys.

#include "engine/formats/gltf/gltf_document.h"

// From each node's space to the system's, as the document places it.
std::vector<Mat4> GltfWorldMatrices(const GltfDocument& document);

// Further joints are left out: a skeleton needs room for a root and a bone that stands still.
constexpr size_t maximumGltfJoints = maximumBones - 2;

// A skin, and the shape in which its object is at rest. Joint i becomes bone i.
struct GltfRig {
    std::vector<int> joints;      // nodes
    std::vector<int> boneOfNode;  // its own, or that of the nearest node above it; -1: none
    std::vector<Mat4> meshToRest; // for the vertices that each joint moves
    std::vector<Mat4> jointToRest;
};

GltfRig GltfRigOfSkin(const GltfDocument& document, const GltfSkin& skin,
                      const std::vector<Mat4>& worlds);

// Whether an animation moves each node, itself or through one above it.
std::vector<bool> GltfMovedNodes(const GltfDocument& document);

// For meshes without a skin that animations move: their nodes are the joints.
GltfRig GltfRigOfNodes(const GltfDocument& document, const std::vector<Mat4>& worlds);

// The object is at rest and bound to the rig's bones. No value: the animations are
// refused, for the result's reason.
std::optional<Skeleton> GltfBuildSkeleton(const GltfDocument& document, const GltfRig& rig,
                                          const Object3D& object, ModelBudget& budget,
                                          ModelResult& result);
