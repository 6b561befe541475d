#pragma once

// For meshes that list their vertices' bones one by one, and link a file with the skeleton.

#include "engine/formats/model/model_files.h"

constexpr const char* missingFileReason = "The file was not found.";

// Of more than four bones the lightest go.
void AssignVertexBone(ObjectVertex& vertex, int bone, float weight);

// Orders the weights and makes them add up to 1; vertices without a bone that the node's skeleton
// has follow its root. Without a skeleton the vertices lose their bones.
void FinishVertexBones(ModelNode& node);

// Of the node's skeleton, which many meshes of a small file may link.
int64_t CountStoredPoses(const ModelNode& node);

// Null, with a remark, when there is a reason why the skeleton's file was not read.
std::unique_ptr<Skeleton> SkeletonOrRemark(Skeleton skeleton, const std::string& fileName,
                                           const std::string& reason, ModelResult& result);
