#include "engine/animation/animation_claims.h"

#include <algorithm>

#include "engine/mesh/mesh_claims.h"

bool IsSoundSkeleton(const Skeleton& skeleton) {
    const int count = CountBones(skeleton);
    return skeleton.root >= -1 && skeleton.root < count &&
           skeleton.boneMatrices.size() == skeleton.bones.size() &&
           skeleton.presetMatrices.size() == skeleton.bones.size() &&
           skeleton.keys.size() <= boneKeyCount &&
           std::ranges::all_of(skeleton.bones,
                               [&](const Bone& bone) { return AreBelow(bone.children, count); }) &&
           std::ranges::all_of(skeleton.keys, [&](const std::vector<BonePose>& poses) {
               return poses.size() <= skeleton.bones.size();
           });
}

bool HasOnlyBonesOf(const Object3D& object, const Skeleton& skeleton) {
    return std::ranges::all_of(object.vertices, [&](const ObjectVertex& vertex) {
        return std::ranges::max(vertex.bones) < CountBones(skeleton);
    });
}

bool HasKeysForAll(const KeyframeTrack& track) {
    const auto isWhole = [&](const auto& object) {
        return object.keys.size() == track.cameraKeys.size();
    };
    return std::ranges::all_of(track.worldObjects, isWhole) &&
           std::ranges::all_of(track.addedObjects, isWhole);
}
