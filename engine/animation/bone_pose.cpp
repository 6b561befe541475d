#include "engine/animation/bone_pose.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstddef>
#include <numbers>
#include <span>

#include "engine/animation/animation_claims.h"
#include "engine/math/float4.h"

namespace {

// Half a wave in each period: it rises from 0 to the amplitude and falls back.
void Alter(Bone& bone, float key) {
    if (bone.alteration == Vec3()) {
        bone.alterationEuler = {};
        return;
    }
    const float phase = key / static_cast<float>(bone.alterationModulo);
    const float fraction = phase - std::trunc(phase) + (phase > 0 ? 0.0f : 1.0f);
    bone.alterationEuler = bone.alteration * std::sin(fraction * std::numbers::pi_v<float>);
}

// Numbers 0 to 11 of a pose; those from 9 on belong to its orientation, which is treated apart.
struct LinearPart {
    Float4 a, b, c;
};
static_assert(offsetof(BonePose, euler) == 0 && offsetof(BonePose, orientation) == 36);

LinearPart LoadLinearPart(const BonePose& pose) {
    const auto* numbers = reinterpret_cast<const float*>(&pose);
    return {_mm_loadu_ps(numbers), _mm_loadu_ps(numbers + 4), _mm_loadu_ps(numbers + 8)};
}

void StoreLinearPart(BonePose& pose, const LinearPart& part) {
    auto* numbers = reinterpret_cast<float*>(&pose);
    _mm_storeu_ps(numbers, part.a);
    _mm_storeu_ps(numbers + 4, part.b);
    _mm_storeu_ps(numbers + 8, part.c);
}

LinearPart Mix(const LinearPart& p, const LinearPart& q, float t) {
    const Float4 f = Splat(t);
    return {p.a + (q.a - p.a) * f, p.b + (q.b - p.b) * f, p.c + (q.c - p.c) * f};
}

// A moment between two keys.
struct KeyPair {
    std::span<const BonePose> a, b;
    float t;
};

struct FourPoses {
    std::array<LinearPart, 4> linear;
    Quat4 orientations;
};

FourPoses MixKeys(const std::array<int, 4>& bones, const KeyPair& keys) {
    std::array<const BonePose*, 4> a, b;
    FourPoses mixed;
    for (int i = 0; i < 4; i++) {
        a[i] = &PoseOf(keys.a, bones[i]);
        b[i] = &PoseOf(keys.b, bones[i]);
        mixed.linear[i] = Mix(LoadLinearPart(*a[i]), LoadLinearPart(*b[i]), keys.t);
    }
    mixed.orientations =
        Slerp(LoadQuats(a[0]->orientation, a[1]->orientation, a[2]->orientation, a[3]->orientation),
              LoadQuats(b[0]->orientation, b[1]->orientation, b[2]->orientation, b[3]->orientation),
              keys.t);
    return mixed;
}

// Calls pose(bones) for four bones at a time; at the end the last one stands for those missing.
template <typename Pose>
void PoseBones(Skeleton& skeleton, float key, Pose pose) {
    assert(IsSoundSkeleton(skeleton));
    const int last = CountBones(skeleton) - 1;
    // Crowds are larger than the processor's cache, and poses wait for nothing as long as for
    // memory.
    for (int i = 0; i <= last; i++) {
        __builtin_prefetch(&skeleton.bones[i]);
        __builtin_prefetch(&skeleton.bones[i].children);
        __builtin_prefetch(&skeleton.boneMatrices[i]);
    }
    for (int first = 0; first <= last; first += 4) {
        const std::array<int, 4> ids = {first, std::min(first + 1, last), std::min(first + 2, last),
                                        std::min(first + 3, last)};
        const FourPoses poses = pose(ids);
        std::array<Bone*, 4> bones;
        for (int i = 0; i < 4; i++) {
            bones[i] = &skeleton.bones[ids[i]];
            StoreLinearPart(*bones[i], poses.linear[i]);
            Alter(*bones[i], key);
            __builtin_prefetch(bones[i]->children.data()); // the matrices follow them
        }
        StoreQuats(poses.orientations, bones[0]->orientation, bones[1]->orientation,
                   bones[2]->orientation, bones[3]->orientation);
    }
}

// The first three rows of a matrix, whose last numbers are 0.
struct Rows3 {
    Float4 x, y, z;
};

Float4 MultiplyRow(Float4 row, const Rows3& m) {
    return _mm_shuffle_ps(row, row, _MM_SHUFFLE(0, 0, 0, 0)) * m.x +
           _mm_shuffle_ps(row, row, _MM_SHUFFLE(1, 1, 1, 1)) * m.y +
           _mm_shuffle_ps(row, row, _MM_SHUFFLE(2, 2, 2, 2)) * m.z;
}

Rows3 Multiply(const Rows3& a, const Rows3& b) {
    return {MultiplyRow(a.x, b), MultiplyRow(a.y, b), MultiplyRow(a.z, b)};
}

Rows3 RowsOfEulers(const Vec3& degrees) {
    Float4 sines, cosines;
    SinCosDegrees(_mm_setr_ps(degrees.x, degrees.y, degrees.z, 0), sines, cosines);
    const auto [sx, sy, sz, s] = std::bit_cast<std::array<float, 4>>(sines);
    const auto [cx, cy, cz, c] = std::bit_cast<std::array<float, 4>>(cosines);
    return {_mm_setr_ps(cz * cy, -sz * cy, sy, 0),
            _mm_setr_ps(sy * sx * cz + sz * cx, cz * cx - sy * sx * sz, -cy * sx, 0),
            _mm_setr_ps(sz * sx - sy * cx * cz, sy * cx * sz + cz * sx, cy * cx, 0)};
}

Rows3 RowsOfQuat(const Quat& q) {
    const auto [w, x, y, z] = q;
    return {
        _mm_setr_ps(1 - 2 * y * y - 2 * z * z, 2 * x * y + 2 * w * z, 2 * x * z - 2 * w * y, 0),
        _mm_setr_ps(2 * x * y - 2 * w * z, 1 - 2 * x * x - 2 * z * z, 2 * y * z + 2 * w * x, 0),
        _mm_setr_ps(2 * x * z + 2 * w * y, 2 * y * z - 2 * w * x, 1 - 2 * x * x - 2 * y * y, 0)};
}

} // namespace

// ---- Keys

void ReadBonesKey(Skeleton& skeleton, int k) {
    const std::span<const BonePose> poses = KeyPoses(skeleton, k);
    for (int i = 0; i < CountBones(skeleton); i++) {
        static_cast<BonePose&>(skeleton.bones[i]) = PoseOf(poses, i);
    }
}

bool StoreBonesKey(Skeleton& skeleton, int k) {
    assert(IsSoundSkeleton(skeleton));
    if (!IsBoneKey(k)) {
        return false;
    }
    for (int i = 0; i < CountBones(skeleton); i++) {
        EditKeyPose(skeleton, k, i) = skeleton.bones[i];
    }
    return true;
}

void InterpolateBonesKeys(Skeleton& skeleton, int k1, int k2, float t) {
    const KeyPair keys = {KeyPoses(skeleton, k1), KeyPoses(skeleton, k2), t};
    PoseBones(skeleton, static_cast<float>(k1) + t,
              [&](const auto& bones) { return MixKeys(bones, keys); });
    skeleton.lastKey1 = k1;
    skeleton.lastKey2 = k2;
    skeleton.lastT1 = t;
    skeleton.lastTwoPairs = false;
}

void InterpolateBonesTwoKeys(Skeleton& skeleton, int k1, int k2, float t1, int k3, int k4, float t2,
                             float t) {
    const KeyPair keys = {KeyPoses(skeleton, k1), KeyPoses(skeleton, k2), t1};
    const KeyPair otherKeys = {KeyPoses(skeleton, k3), KeyPoses(skeleton, k4), t2};
    PoseBones(skeleton, static_cast<float>(k1) + t1, [&](const auto& bones) {
        FourPoses first = MixKeys(bones, keys);
        const FourPoses second = MixKeys(bones, otherKeys);
        for (int i = 0; i < 4; i++) {
            first.linear[i] = Mix(first.linear[i], second.linear[i], t);
        }
        first.orientations = Slerp(first.orientations, second.orientations, t);
        return first;
    });
    skeleton.lastKey1 = k1;
    skeleton.lastKey2 = k2;
    skeleton.lastT1 = t1;
    skeleton.lastKey3 = k3;
    skeleton.lastKey4 = k4;
    skeleton.lastBlend = t;
    skeleton.lastT2 = t2;
    skeleton.lastTwoPairs = true;
}

void ResetBonePoseOffsets(Skeleton& skeleton) {
    for (Bone& bone : skeleton.bones) {
        bone.alteration = bone.alterationEuler = {};
        bone.alterationModulo = 1;
    }
}

// ---- Matrices

Mat4 BonePoseMatrix(const BonePose& pose, const Vec3& pivot, const Vec3& alterationEuler) {
    // Most bones are turned in one way only: the others cost a fifth of the time.
    Rows3 rows = {};
    bool turned = false;
    const auto turn = [&](const Rows3& rotation) {
        rows = turned ? Multiply(rows, rotation) : rotation;
        turned = true;
    };
    if (pose.euler != Vec3()) {
        turn(RowsOfEulers(pose.euler));
    }
    if (alterationEuler != Vec3()) {
        turn(RowsOfEulers(alterationEuler));
    }
    if (!turned || pose.orientation != Quat()) {
        turn(RowsOfQuat(pose.orientation));
    }
    rows.x = rows.x * Splat(pose.scale.x);
    rows.y = rows.y * Splat(pose.scale.y);
    rows.z = rows.z * Splat(pose.scale.z);
    // The pivot stays, but for the translation.
    const Vec3 place = pivot + pose.translation;
    const Float4 moved =
        Splat(pivot.x) * rows.x + Splat(pivot.y) * rows.y + Splat(pivot.z) * rows.z;
    Mat4 m;
    _mm_storeu_ps(&m[0], rows.x);
    _mm_storeu_ps(&m[4], rows.y);
    _mm_storeu_ps(&m[8], rows.z);
    _mm_storeu_ps(&m[12], _mm_setr_ps(place.x, place.y, place.z, 1) - moved);
    return m;
}

void ComputeBoneMatrices(Skeleton& skeleton, const Mat4& parent, int bone) {
    const Mat4 start = parent; // which may be one of the skeleton's
    assert(skeleton.boneMatrices.size() == skeleton.bones.size());
    WalkBones(skeleton, bone, [&](int id, int from) {
        const Bone& posed = skeleton.bones[id];
        Mat4Multiply(skeleton.boneMatrices[id],
                     BonePoseMatrix(posed, posed.pivot, posed.alterationEuler),
                     from == -1 ? start : skeleton.boneMatrices[from]);
    });
}

void ComputeRestPose(Skeleton& skeleton) {
    ComputeBoneMatrices(skeleton, Mat4(), skeleton.root);
}
