#include "engine/animation/key_ranges.h"

#include <algorithm>
#include <cassert>

#include "engine/animation/take_edits.h"

KeyRange TakeKeyRange(const Skeleton& skeleton, int from, int count) {
    KeyRange range;
    if (IsBoneKey(from)) {
        for (int key = from; key < std::min(boneKeyCount, from + count); key++) {
            const std::span<const BonePose> poses = KeyPoses(skeleton, key);
            range.emplace_back(poses.begin(), poses.end());
        }
    }
    return range;
}

void PutKeyRange(Skeleton& skeleton, int to, const KeyRange& range, int bone) {
    assert(bone != allBones || std::ranges::all_of(range, [&](const std::vector<BonePose>& poses) {
               return poses.size() <= skeleton.bones.size();
           }));
    if (!IsBoneKey(to) || (bone != allBones && FindBoneById(skeleton, bone) == nullptr)) {
        return;
    }
    const int count = std::min(static_cast<int>(range.size()), boneKeyCount - to);
    for (int i = 0; i < count; i++) {
        // Keys that are at rest on both sides go on taking no memory.
        if (range[i].empty() && KeyPoses(skeleton, to + i).empty()) {
            continue;
        }
        if (bone != allBones) {
            EditKeyPose(skeleton, to + i, bone) = PoseOf(range[i], bone);
            continue;
        }
        if (to + i >= static_cast<int>(skeleton.keys.size())) {
            skeleton.keys.resize(to + i + 1);
        }
        skeleton.keys[to + i] = range[i];
    }
}

void CopyKeyRange(Skeleton& skeleton, int from, int to, int count, int bone) {
    RepeatKeyRange(skeleton, from, count, to, 1, bone);
}

void ReverseKeyRange(Skeleton& skeleton, int from, int count, int bone) {
    KeyRange range = TakeKeyRange(skeleton, from, count);
    std::ranges::reverse(range);
    PutKeyRange(skeleton, from, range, bone);
    if (bone == allBones && !range.empty()) {
        ReverseTakesInside(skeleton, {from, from + static_cast<int>(range.size())});
    }
}

void RepeatKeyRange(Skeleton& skeleton, int from, int count, int to, int times, int bone) {
    const KeyRange range = TakeKeyRange(skeleton, from, count);
    const auto length = static_cast<int>(range.size());
    for (int i = 0; i < times && length > 0; i++) {
        PutKeyRange(skeleton, to + i * length, range, bone);
    }
    if (bone == allBones && length > 0 && times > 0 && IsBoneKey(to)) {
        CopyTakesInside(skeleton, {from, from + length}, {.to = to, .count = times});
    }
}

int CountMovingKeys(const Skeleton& skeleton) {
    const std::span<const BonePose> stillness = KeyPoses(skeleton, boneKeyCount - 1);
    const auto isStill = [&](int key) {
        for (int bone = 0; bone < CountBones(skeleton); bone++) {
            if (KeyPose(skeleton, key, bone) != PoseOf(stillness, bone)) {
                return false;
            }
        }
        return true;
    };
    int count = static_cast<int>(skeleton.keys.size());
    while (count > 0 && isStill(count - 1)) {
        count--;
    }
    return count;
}

int LastShownKey(const Skeleton& skeleton) {
    const std::span<const BonePose> stillness = KeyPoses(skeleton, boneKeyCount - 1);
    const bool staysPosed = std::ranges::count(stillness, BonePose()) < std::ssize(stillness);
    return std::max(CountMovingKeys(skeleton) - (staysPosed ? 0 : 1), 0);
}
