#include "engine/animation/gait.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <numbers>
#include <span>

#include "engine/animation/bone_pose.h"
#include "engine/animation/key_edits.h"

namespace {

enum Limb {
    hipL,
    hipR,
    kneeL,
    kneeR,
    footL,
    footR,
    shoulderL,
    shoulderR,
    elbowL,
    elbowR,
    handL,
    handR,
    root,
    pelvis,
    spine,
    limbCount
};

// Angles are shares of the one whose tangent is the step's length by the skeleton's height.

// A limb swings from one angle to the other in the first half of the cycle, and back in the second.
struct Swing {
    Limb limb;
    float start, middle;
};

struct Cycle {
    float sink, sinkAngle; // how deep the body goes down: a share of its height, and an angle
    float pelvisRoll = 1;  // a share of the given one
    float kneeBend = 0;    // of the leg that is in the air; 0: the knees stay as they are
    float rootPitch = 0;
    int startKey = 0; // of the cycle: where the keys begin
    std::span<const Swing> swings;
};

constexpr Swing walkBiped[] = {
    {hipL, 1, -1},
    {hipR, -1, 1},
    {footL, 0, 0.6f},
    {footR, 0, 0.6f},
    {shoulderL, -0.6f, 0.6f},
    {shoulderR, 0.6f, -0.6f},
    {elbowL, -2.04f, 0},
    {elbowR, 0, -2.04f},
};
constexpr Swing walkQuadruped[] = {
    {hipL, 0.3f, -0.3f}, {hipR, -0.3f, 0.3f},        {footL, 0, -0.3f},
    {footR, 0, -0.3f},   {shoulderL, -0.18f, 0.18f}, {shoulderR, 0.18f, -0.18f},
    {elbowL, 0, 0.612f}, {elbowR, 0.612f, 0},        {handL, 0, 0.3f},
    {handR, 0, 0.3f},
};
constexpr Swing runQuadruped[] = {
    {hipL, 0.5f, -0.5f},        {hipR, 0.9f, -0.9f},        {footL, 0, -0.9f},  {footR, 0, -0.9f},
    {shoulderL, -0.35f, 0.35f}, {shoulderR, -0.24f, 0.24f}, {elbowL, 0, 1.19f}, {elbowR, 0, 0.816f},
    {handL, 0, 0.5f},           {handR, 0, 0.4f},
};
constexpr Swing runBiped[] = {
    {hipL, 2, -2},
    {hipR, -2, 2},
    {footL, 0, 2.2f},
    {footR, 0, 2.2f},
    {shoulderL, -2.2f, 2.2f},
    {shoulderR, 2.2f, -2.2f},
    {elbowL, -3.08f, 0},
    {elbowR, 0, -3.08f},
};

// By the number of the gait.
constexpr Cycle cycles[] = {
    {.sink = 0.125f, .sinkAngle = 1, .kneeBend = 1.6f, .startKey = 1, .swings = walkBiped},
    {.sink = 0.075f, .sinkAngle = 0.3f, .kneeBend = 0.48f, .swings = walkQuadruped},
    {.sink = 0.35f,
     .sinkAngle = 0.7f,
     .pelvisRoll = 0.5f,
     .rootPitch = 0.35f,
     .startKey = 1,
     .swings = runQuadruped},
    {.sink = 0.225f, .sinkAngle = 2, .kneeBend = 4.4f, .startKey = 3, .swings = runBiped},
};

// A limb's angles at six moments from the crouch to the landing.
struct JumpTurn {
    Limb limb;
    std::array<float, 6> angles;
};
constexpr JumpTurn jump[] = {
    {root, {-0.2f, -0.13f, 0, 0, -0.25f, 0}},
    {hipL, {0.4f, 0.3f, 0, 0, 0.6f, 0}},
    {hipR, {0.4f, 0, 0, -0.05f, 0.6f, 0}},
    {kneeL, {-0.5f, -0.4f, 0.1f, 0, -0.65f, 0}},
    {kneeR, {-0.5f, 0, 0.1f, 0, -0.65f, 0}},
    {footL, {0.4f, 0, -0.4f, -0.4f, 0.4f, 0}},
    {footR, {0.4f, 0, -0.4f, -0.4f, 0.4f, 0}},
    {shoulderL, {-0.45f, 0, 0.5f, 0.9f, 0.3f, 0}},
    {shoulderR, {-0.45f, 0.3f, 0.5f, 0.9f, 0.3f, 0}},
    {elbowL, {0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f}},
    {elbowR, {0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f}},
};

// The bones that play a part in the gait; -1: the skeleton has none.
using Limbs = std::array<int, limbCount>;

// Where several bones would do, the last one is taken.
Limbs FindLimbs(const Skeleton& skeleton, const GaitOptions& options) {
    Limbs limbs;
    limbs.fill(-1);
    limbs[root] = skeleton.root;
    limbs[kneeL] = options.kneeL;
    limbs[kneeR] = options.kneeR;
    limbs[elbowL] = options.elbowL;
    limbs[elbowR] = options.elbowR;
    constexpr struct {
        Limb joint, above, below;
    } neighbours[] = {{kneeL, hipL, footL},
                      {kneeR, hipR, footR},
                      {elbowL, shoulderL, handL},
                      {elbowR, shoulderR, handR}};
    std::vector<int> bones = CollectSkeletonBones(skeleton, skeleton.root);
    std::ranges::sort(bones);
    const auto isChild = [&](int bone, int child) {
        return child != -1 && FindChildBoneIndex(skeleton.bones[bone], child) != -1;
    };
    for (const int id : bones) {
        for (const auto& [joint, above, below] : neighbours) {
            if (isChild(id, limbs[joint])) {
                limbs[above] = id;
            }
            if (skeleton.bones[id].parent == limbs[joint]) {
                limbs[below] = id;
            }
        }
    }
    for (const int id : bones) {
        if (limbs[hipL] != limbs[hipR] && isChild(id, limbs[hipL]) && isChild(id, limbs[hipR])) {
            limbs[pelvis] = id;
        }
    }
    for (const int id : bones) {
        if (limbs[pelvis] != -1 && id != limbs[hipL] && id != limbs[hipR] &&
            (isChild(id, limbs[pelvis]) || skeleton.bones[id].parent == limbs[pelvis])) {
            limbs[spine] = id;
        }
    }
    return limbs;
}

// How the body stands, by the line between its shoulders.
struct Stance {
    float Vec3::*pitch = &Vec3::z; // the Euler angle that swings a limb forwards
    float Vec3::*roll = &Vec3::x;
    float side = 1;  // sign of all turns
    float front = 1; // sign of the gap between the legs
};

Stance FindStance(const Skeleton& skeleton, const Limbs& limbs) {
    const auto pivot = [&](int bone) { return bone == -1 ? Vec3() : skeleton.bones[bone].pivot; };
    const Vec3 line = pivot(limbs[shoulderL]) - pivot(limbs[shoulderR]);
    Stance stance;
    const bool alongX = std::fabs(line.x) > std::fabs(line.z);
    if (alongX) {
        std::swap(stance.pitch, stance.roll);
    }
    stance.side = (alongX ? line.x : line.z) >= 0 ? 1.0f : -1.0f;
    stance.front = (alongX ? line.z : line.x) >= 0 ? 1.0f : -1.0f;
    return stance;
}

struct GaitWork {
    Skeleton& skeleton;
    const GaitOptions& options;
    Limbs limbs;
    Stance stance;
    float height; // of the skeleton
};

// Sets one angle of a limb, if there is one.
void Turn(const GaitWork& work, int key, Limb limb, float Vec3::*axis, float angle) {
    if (work.limbs[limb] != -1) {
        EditKeyPose(work.skeleton, key, work.limbs[limb]).euler.*axis = angle * work.stance.side;
    }
}

float SineDegrees(float degrees) {
    return std::sin(degrees * degreesToRadians);
}

// A key at the part 0 to 1 of one half of the cycle.
void MakeStepKey(const GaitWork& work, const Cycle& cycle, int key, bool secondHalf, float part) {
    const auto& [pitch, roll, side, front] = work.stance;
    const float angle = std::atan(work.options.stepLength / work.height) * radiansToDegrees;
    const float arch = std::sin(part * std::numbers::pi_v<float>); // 0 when both feet are down
    // From 1 to -1 in the first half, and back.
    const float swing = secondHalf ? 2 * part - 1 : 1 - 2 * part;

    for (const Swing& limb : cycle.swings) {
        const float centre = (limb.start + limb.middle) / 2;
        Turn(work, key, limb.limb, pitch, (centre + (limb.start - centre) * swing) * angle);
    }
    if (cycle.kneeBend != 0) {
        Turn(work, key, secondHalf ? kneeR : kneeL, pitch, arch * cycle.kneeBend * angle);
    }
    Turn(work, key, pelvis, roll, -swing * cycle.pelvisRoll * work.options.pelvisRoll);
    Turn(work, key, spine, roll, swing * 1.05f * work.options.pelvisRoll);

    // The legs are apart while both feet are down. An animal that runs leans both to one side, and
    // so does whoever looks along x, in every other step.
    const float gap = (arch - 1) * front * work.options.legGap;
    const bool leans =
        work.options.gait == Gait::RunQuadruped || (pitch == &Vec3::z && !secondHalf);
    Turn(work, key, hipL, roll, gap);
    Turn(work, key, hipR, roll, leans ? gap : -gap);

    BonePose& body = EditKeyPose(work.skeleton, key, work.limbs[root]);
    body.translation.y -=
        (1 - arch) * SineDegrees(cycle.sinkAngle * angle) * work.height * cycle.sink;
    if (cycle.rootPitch != 0) {
        body.euler.*pitch = (secondHalf ? part : -part) * cycle.rootPitch * angle;
    }
    if (work.options.gait == Gait::RunBiped && pitch == &Vec3::x) {
        for (const Limb elbow : {elbowL, elbowR}) {
            Vec3& turn = EditKeyPose(work.skeleton, key, work.limbs[elbow]).euler;
            turn.y += elbow == elbowL ? turn.x : -turn.x;
        }
    }
}

void MakeJumpKey(const GaitWork& work, int key, float part, float footHeight) {
    const float size = work.options.stepLength / work.height * -260;
    const int moment = static_cast<int>(part * 5);
    const float fraction = part * 5 - static_cast<float>(moment);
    for (const JumpTurn& turn : jump) {
        const float from = turn.angles[moment], to = turn.angles[moment + 1];
        Turn(work, key, turn.limb, work.stance.pitch, (from + (to - from) * fraction) * size);
    }
    if (work.limbs[footL] != -1) {
        // The foot is held at its height while the legs bend.
        const float height = BoneHeightInKey(work.skeleton, work.limbs[footL], key);
        const float flight = std::sin(std::min(1.5f * part, 1.0f) * std::numbers::pi_v<float>);
        EditKeyPose(work.skeleton, key, work.limbs[root]).translation.y +=
            footHeight - height - flight * work.options.stepLength;
    }
}

} // namespace

GaitResult GenerateGaitPoses(Skeleton& skeleton, const GaitOptions& options) {
    const int first = options.firstKey, count = options.poseCount;
    if (!(options.stepLength >= 0) || count < 1) {
        return GaitResult::NothingToDo;
    }
    for (const int id : {options.elbowL, options.elbowR, options.kneeL, options.kneeR}) {
        if (FindBoneById(skeleton, id) == nullptr) {
            return GaitResult::NoSuchLimbs;
        }
    }
    const int keysOfPose = options.gait == Gait::JumpBiped ? 1 : 2;
    if (first < 0 || first > boneKeyCount || count > (boneKeyCount - first) / keysOfPose) {
        return GaitResult::KeysBeyondEnd;
    }
    const PivotExtents extents = ComputePivotExtents(skeleton, skeleton.root);
    const float height = extents.largest.y - extents.smallest.y;
    if (!(height > 0)) {
        return GaitResult::NoHeight;
    }

    ForgetTakes(skeleton, {first, first + count * keysOfPose});
    const Limbs limbs = FindLimbs(skeleton, options);
    const GaitWork work = {skeleton, options, limbs, FindStance(skeleton, limbs), height};
    if (options.gait == Gait::JumpBiped) {
        const int foot = limbs[footL];
        const float footHeight = foot == -1 ? 0 : BoneHeightInKey(skeleton, foot, first);
        for (int pose = 0; pose < count; pose++) {
            MakeJumpKey(work, first + pose, static_cast<float>(pose) / static_cast<float>(count),
                        footHeight);
        }
        return GaitResult::Done;
    }
    const Cycle& cycle = cycles[static_cast<int>(options.gait)];
    for (int key = 0; key < 2 * count; key++) {
        MakeStepKey(work, cycle, first + key, key >= count,
                    static_cast<float>(key % count) / static_cast<float>(count));
    }
    for (int i = 0; i < cycle.startKey; i++) {
        RotateBoneKeys(skeleton, first, 2 * count);
    }
    return GaitResult::Done;
}

void RotateBoneKeys(Skeleton& skeleton, int firstKey, int count) {
    if (count < 1 || !IsBoneKey(firstKey) || !IsBoneKey(firstKey + count - 1)) {
        return;
    }
    for (int id = 0; id < CountBones(skeleton); id++) {
        const BonePose first = KeyPose(skeleton, firstKey, id);
        for (int key = firstKey; key < firstKey + count; key++) {
            const BonePose next =
                key == firstKey + count - 1 ? first : KeyPose(skeleton, key + 1, id);
            BonePose& pose = EditKeyPose(skeleton, key, id);
            const Vec3 scale = pose.scale;
            pose = next;
            pose.scale = scale;
        }
    }
}

float BoneHeightInKey(Skeleton& skeleton, int bone, int key) {
    assert(FindBoneById(skeleton, bone) != nullptr);
    std::vector<BonePose> poses(skeleton.bones.begin(), skeleton.bones.end());
    ReadBonesKey(skeleton, key);
    ComputeRestPose(skeleton);
    const float height = skeleton.boneMatrices[bone][13];
    for (int id = 0; id < CountBones(skeleton); id++) {
        static_cast<BonePose&>(skeleton.bones[id]) = poses[id];
    }
    ComputeRestPose(skeleton);
    return height;
}
