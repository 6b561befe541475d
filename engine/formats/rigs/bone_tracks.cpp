#include "engine/formats/rigs/bone_tracks.h"

#include <algorithm>
#include <cmath>

#include "engine/animation/key_edits.h"

namespace {

size_t StoredKeyCount(const BoneTrack& track, int rangeStart) {
    if (rangeStart >= 0 || track.keys.empty()) {
        return track.keys.size();
    }
    return rangeStart == -8 || rangeStart == -16 || rangeStart == -24 ? -rangeStart : 0;
}

// Without those at the end that only repeat the one before.
size_t MovingKeyCount(const BoneTrack& track) {
    size_t count = track.keys.size();
    while (count > 1 && track.keys[count - 2] == track.keys[count - 1]) {
        count--;
    }
    return count;
}

// How many keys are spread. Files of whole animations have all that a skeleton can have, also where
// nothing moves any more.
size_t SpreadKeyCount(std::span<const BoneTrack> tracks) {
    size_t count = 0;
    for (const BoneTrack& track : tracks) {
        const bool isWhole = track.keys.size() == boneKeyCount;
        count = std::max(count, isWhole ? MovingKeyCount(track) : track.keys.size());
    }
    return count;
}

bool IsFinite(const BoneKey& key) {
    return std::isfinite(Vec3LengthSquared(key.translation) + QuatLength(key.rotation));
}

} // namespace

std::vector<ListedBone> ListBones(const Skeleton& skeleton) {
    std::vector<ListedBone> list;
    WalkBones(skeleton, skeleton.root, [&](int id, int parent) {
        const Vec3 above = parent < 0 ? Vec3() : skeleton.bones[parent].pivot;
        list.push_back({id, parent, skeleton.bones[id].pivot - above});
    });
    std::ranges::sort(list, {}, &ListedBone::id);
    for (ListedBone& bone : list) {
        if (bone.parent >= 0) {
            bone.parent = static_cast<int>(
                std::ranges::lower_bound(list, bone.parent, {}, &ListedBone::id) - list.begin());
        }
    }
    return list;
}

AnimationRange WrittenRange(AnimationRange range) {
    const int start = std::clamp(range.start, 0, boneKeyCount);
    return {start, std::clamp(range.end, start, boneKeyCount)};
}

// The angles turn first, as they do when the pose is shown.
Quat RotationOfPose(const BonePose& pose) {
    Quat angles, rotation;
    QuatFromEulerDegrees(angles, pose.euler.x, pose.euler.y, pose.euler.z);
    QuatMultiply(pose.orientation, rotation, angles);
    return rotation;
}

int FindBoneOfName(const Skeleton& skeleton, std::string_view name) {
    const auto bone = std::ranges::find(skeleton.bones, name, &Bone::name);
    return bone == skeleton.bones.end() ? -1 : static_cast<int>(bone - skeleton.bones.begin());
}

std::string StoreBoneTracks(Skeleton& skeleton, std::span<const BoneTrack> tracks, int firstKey,
                            int rangeStart) {
    const size_t room = IsBoneKey(firstKey) ? boneKeyCount - firstKey : 0;
    for (const BoneTrack& track : tracks) {
        const size_t count = StoredKeyCount(track, rangeStart);
        const bool mayBeCut = rangeStart >= 0 && room > 0;
        if (count > room && (!mayBeCut || MovingKeyCount(track) > room)) {
            return "The animation's " + std::to_string(count) + " keys don't fit from key " +
                   std::to_string(firstKey) + " on: a skeleton has " +
                   std::to_string(boneKeyCount) + ".";
        }
        if (!std::ranges::all_of(track.keys, IsFinite)) {
            return "The animation's keys are damaged.";
        }
    }
    const size_t spread = SpreadKeyCount(tracks);
    for (const BoneTrack& track : tracks) {
        const size_t count = StoredKeyCount(track, rangeStart);
        ForgetTakes(skeleton, {firstKey, firstKey + static_cast<int>(std::min(count, room))});
        for (size_t i = 0; i < std::min(count, room); i++) {
            const size_t last = std::min(spread, track.keys.size()) - 1;
            const BoneKey& key = track.keys[rangeStart < 0 ? i * last / count : i];
            BonePose pose = KeyPose(skeleton, firstKey + static_cast<int>(i), track.bone);
            pose.euler = {};
            pose.translation = key.translation;
            pose.orientation = QuatLength(key.rotation) > 0 ? key.rotation : Quat();
            QuatNormalize(pose.orientation);
            // Keys at rest take no memory unless they are written to.
            if (pose != KeyPose(skeleton, firstKey + static_cast<int>(i), track.bone)) {
                EditKeyPose(skeleton, firstKey + static_cast<int>(i), track.bone) = pose;
            }
        }
    }
    return {};
}
