#include "engine/animation/key_edits.h"

#include <algorithm>
#include <cassert>

#include "engine/animation/bone_pose.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/math/axes.h"

namespace {

// ---- Mirroring

std::string MirroredName(const std::string& name) {
    if (name.starts_with("L_")) {
        return "R_" + name.substr(2);
    }
    return name.starts_with("R_") ? "L_" + name.substr(2) : name;
}

// The bone on the other side, by its name or its place; itself in the middle.
int FindCounterpart(const Skeleton& tree, int bone, int axis) {
    const std::string name = MirroredName(tree.bones[bone].name);
    if (name != tree.bones[bone].name) {
        const auto found = std::ranges::find(tree.bones, name, &Bone::name);
        if (found != tree.bones.end()) {
            return static_cast<int>(found - tree.bones.begin());
        }
    }
    constexpr float tolerance = 0.02f; // of the skeleton's size
    const PivotExtents extents = ComputePivotExtents(tree, tree.root);
    const float middle = tree.root >= 0 ? AxisValue(tree.bones[tree.root].pivot, axis) : 0;
    Vec3 image = tree.bones[bone].pivot;
    AxisValue(image, axis) = 2 * middle - AxisValue(image, axis);
    float best = tolerance * Vec3Length(extents.largest - extents.smallest);
    if (Vec3Length(image - tree.bones[bone].pivot) <= best) {
        return bone;
    }
    int counterpart = bone;
    for (int i = 0; i < CountBones(tree); i++) {
        const float distance = Vec3Length(tree.bones[i].pivot - image);
        if (distance < best) {
            best = distance;
            counterpart = i;
        }
    }
    return counterpart;
}

// A turn keeps its part around the axis, and goes the other way around the two others.
BonePose Mirrored(BonePose pose, int axis) {
    Mat4 turn;
    Mat4RotateEulerDegreesVec(turn, pose.euler);
    Mat4RotateQuat(turn, pose.orientation);
    for (int i = 0; i < 3; i++) {
        if (i != axis) {
            turn[4 * axis + i] = -turn[4 * axis + i];
            turn[4 * i + axis] = -turn[4 * i + axis];
        }
    }
    pose.euler = {};
    if (pose.orientation == Quat()) {
        Mat4ToEulerDegrees(turn, pose.euler.x, pose.euler.y, pose.euler.z);
    } else {
        QuatFromMatrix(pose.orientation, turn);
        QuatNormalize(pose.orientation);
    }
    AxisValue(pose.translation, axis) = -AxisValue(pose.translation, axis);
    return pose;
}

KeyRange TakeKeys(const Skeleton& tree, KeySpan span) {
    span = ExistingKeys(span);
    return TakeKeyRange(tree, span.start, span.end - span.start);
}

} // namespace

KeySpan ExistingKeys(KeySpan range) {
    const int start = std::clamp(range.start, 0, boneKeyCount);
    return {start, std::clamp(range.end, start, boneKeyCount)};
}

BonePose MixPoses(const BonePose& a, const BonePose& b, float t) {
    const auto mix = [t](const Vec3& from, const Vec3& to) { return from + (to - from) * t; };
    BonePose mixed;
    mixed.euler = mix(a.euler, b.euler);
    mixed.translation = mix(a.translation, b.translation);
    mixed.scale = mix(a.scale, b.scale);
    QuatSlerp(mixed.orientation, a.orientation, b.orientation, t);
    return mixed;
}

void RemoveKeys(Skeleton& tree, KeySpan range) {
    range = ExistingKeys(range);
    KeyRange later = TakeKeys(tree, {range.end, boneKeyCount});
    const KeyRange last = TakeKeys(tree, {boneKeyCount - 1, boneKeyCount});
    later.resize(boneKeyCount - range.start, last.front());
    PutKeyRange(tree, range.start, later);
    RemoveTakeKeys(tree, range);
}

void InsertKey(Skeleton& tree, int key) {
    if (IsBoneKey(key)) {
        PutKeyRange(tree, key + 1, TakeKeys(tree, {key, boneKeyCount - 1}));
        InsertTakeKey(tree, key);
    }
}

bool PoseBetweenNeighbours(Skeleton& tree, int key) {
    if (key < 1 || !IsBoneKey(key)) {
        return false;
    }
    const int next = std::min(key + 1, boneKeyCount - 1);
    for (int bone = 0; bone < CountBones(tree); bone++) {
        static_cast<BonePose&>(tree.bones[bone]) =
            MixPoses(KeyPose(tree, key - 1, bone), KeyPose(tree, next, bone), 0.5f);
    }
    return true;
}

void CopyKeysStretched(Skeleton& tree, KeySpan range, int to, int factor) {
    assert(factor >= 1);
    range = ExistingKeys(range);
    const KeyRange run = TakeKeys(tree, range);
    if (run.empty() || !IsBoneKey(to)) {
        return;
    }
    KeyRange stretched;
    for (size_t i = 0; i < run.size(); i++) {
        stretched.push_back(run[i]);
        for (int step = 1; step < factor && i + 1 < run.size(); step++) {
            const float t = static_cast<float>(step) / static_cast<float>(factor);
            std::vector<BonePose>& poses = stretched.emplace_back();
            const size_t bones = std::max(run[i].size(), run[i + 1].size());
            for (int bone = 0; static_cast<size_t>(bone) < bones; bone++) {
                poses.push_back(MixPoses(PoseOf(run[i], bone), PoseOf(run[i + 1], bone), t));
            }
        }
    }
    PutKeyRange(tree, to, stretched);
    CopyTakesInside(tree, range, {.to = to, .factor = factor});
}

void CopyKeysMirrored(Skeleton& tree, KeySpan range, int to, int axis) {
    assert(axis == 0 || axis == 2);
    std::vector<int> counterparts;
    for (int bone = 0; bone < CountBones(tree); bone++) {
        counterparts.push_back(FindCounterpart(tree, bone, axis));
    }
    range = ExistingKeys(range);
    KeyRange run = TakeKeys(tree, range);
    if (run.empty() || !IsBoneKey(to)) {
        return;
    }
    for (std::vector<BonePose>& poses : run) {
        const std::vector<BonePose> before = poses;
        poses.clear();
        for (const int counterpart : counterparts) {
            poses.push_back(Mirrored(PoseOf(before, counterpart), axis));
        }
    }
    PutKeyRange(tree, to, run);
    CopyTakesInside(tree, range, {.to = to});
}

void LessenTurns(Skeleton& tree, KeySpan range, float fraction) {
    assert(fraction >= 0 && fraction <= 1);
    ConvertBonesToQuaternionOnly(tree);
    KeyRange run = TakeKeys(tree, range);
    for (std::vector<BonePose>& poses : run) {
        for (BonePose& pose : poses) {
            const Quat turn = pose.orientation;
            QuatSlerp(pose.orientation, turn, Quat(), fraction);
        }
    }
    PutKeyRange(tree, ExistingKeys(range).start, run);
}
