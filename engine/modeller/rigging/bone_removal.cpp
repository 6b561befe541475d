#include "engine/modeller/rigging/bone_removal.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "engine/modeller/rigging/bone_set.h"

namespace {

// Those that list it as a child.
std::vector<int> ParentsOf(const Skeleton& bones, int bone) {
    std::vector<int> parents;
    for (int i = 0; i < CountBones(bones); i++) {
        if (FindChildBoneIndex(bones.bones[i], bone) >= 0) {
            parents.push_back(i);
        }
    }
    return parents;
}

// Returns the new number of the heir.
int RemoveBone(Object3D& object, Skeleton& bones, int bone, int heir) {
    std::vector<int> heirs(bones.bones.size());
    std::iota(heirs.begin(), heirs.end(), 0);
    heirs[bone] = heir;
    RemoveBones(object, bones, heirs);
    const int count = CountBones(bones);
    return heir == count ? bone : heir; // the last bone took the place of the removed one
}

void JoinKeyPoses(Skeleton& bones, int upper, int joined) {
    for (int key = 0; key < std::ssize(bones.keys); key++) {
        const BonePose below = KeyPose(bones, key, joined);
        BonePose& pose = EditKeyPose(bones, key, upper);
        const Quat own = pose.orientation;
        QuatMultiply(own, pose.orientation, below.orientation);
        pose.translation += below.translation;
    }
}

} // namespace

ChainCollapse CollapseBoneChain(Object3D& object, Skeleton& bones, int upper, int lower) {
    if (FindBoneById(bones, upper) == nullptr || FindBoneById(bones, lower) == nullptr) {
        return ChainCollapse::NoChain;
    }
    std::vector<int> parents = ParentsOf(bones, lower);
    if (parents.size() > 1) {
        return ChainCollapse::SeveralParents;
    }
    std::vector<int> between; // upwards
    while (parents.size() == 1 && parents[0] != upper && between.size() < bones.bones.size() &&
           bones.bones[parents[0]].children.size() == 1) {
        between.push_back(parents[0]);
        parents = ParentsOf(bones, parents[0]);
    }
    if (between.empty() || parents != std::vector{upper}) {
        return ChainCollapse::NoChain;
    }

    std::ranges::replace(bones.bones[upper].children, between.back(), lower);
    bones.bones[lower].parent = upper;
    if (upper > 0) {
        JoinKeyPoses(bones, upper, between.back());
    }
    // The highest number first, so that those still to go keep theirs.
    std::ranges::sort(between, std::greater());
    for (const int bone : between) {
        upper = RemoveBone(object, bones, bone, upper);
    }
    return ChainCollapse::Done;
}
