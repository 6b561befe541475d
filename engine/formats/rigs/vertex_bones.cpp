#include "engine/formats/rigs/vertex_bones.h"

#include <algorithm>

#include "engine/formats/model/model_skin.h"
#include "engine/mesh/vertex_helpers.h"

void AssignVertexBone(ObjectVertex& vertex, int bone, float weight) {
    const auto lightest = std::ranges::min_element(vertex.weights);
    if (bone >= 0 && bone < maximumBones && weight > *lightest) {
        *lightest = weight;
        vertex.bones[lightest - vertex.weights.begin()] = static_cast<uint16_t>(bone);
    }
}

void FinishVertexBones(ModelNode& node) {
    node.boundByFile = node.skeleton != nullptr;
    for (ObjectVertex& vertex : node.object->vertices) {
        if (!node.boundByFile) {
            DropBones(vertex, {});
            continue;
        }
        std::array<BoneWeight, 4> weights;
        for (size_t i = 0; i < weights.size(); i++) {
            const bool exists = vertex.bones[i] < CountBones(*node.skeleton);
            weights[i] = {vertex.bones[i], exists ? vertex.weights[i] : 0};
        }
        BindVertex(vertex, weights, node.skeleton->root);
    }
}

int64_t CountStoredPoses(const ModelNode& node) {
    return node.skeleton == nullptr
               ? 0
               : CountBones(*node.skeleton) * (std::ssize(node.skeleton->keys) + 1);
}

std::unique_ptr<Skeleton> SkeletonOrRemark(Skeleton skeleton, const std::string& fileName,
                                           const std::string& reason, ModelResult& result) {
    if (reason.empty()) {
        return std::make_unique<Skeleton>(std::move(skeleton));
    }
    AddRemark(result, "The skeleton \"" + fileName + "\" was left out. " + reason);
    return nullptr;
}
