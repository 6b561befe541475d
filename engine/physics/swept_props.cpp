#include "engine/physics/swept_props.h"

#include <algorithm>
#include <cmath>

#include "engine/math/segments.h"
#include "engine/physics/contact_response.h"
#include "engine/physics/pair_contacts.h"
#include "engine/physics/props.h"

namespace {

// How far its points go in a sub-step, at most.
float LongestWay(const PhysicsWorld& world, const Prop& prop) {
    return Vec3Length(prop.position - prop.stepStartPosition) +
           Vec3Length(prop.angularVelocity) * prop.radius * world.subStepTime;
}

// A body is as thick as its thinnest side. Contacts tell from which side another one came as long
// as it isn't halfway through, and it goes on for a sub-step before they act.
float LongestSafeWay(const Prop& prop) {
    return 0.5f * SmallestHalfSize(prop);
}

// Links hold the others, what sleeps lies on something, and nothing stops what is immovable or
// below the floor.
bool MayGoBack(const PhysicsWorld& world, const Prop& prop) {
    return !prop.linked && !prop.resting && prop.inverseMass > 0 &&
           prop.position.y < world.floorLevel;
}

struct PairSweep {
    PhysicsWorld& world;
    int mover, other;
    CollisionWorker& worker;
    Vec3 end; // of the mover
    Vec3 way; // that it went, seen from the other one

    bool TouchesAt(float share) const {
        Prop& prop = *world.props[mover];
        prop.position = end - way * (1 - share);
        RefreshPropWorldState(prop);
        worker.contactPoints.clear();
        return DispatchCollisionPair(world, mover, other, CollisionMode::Contacts, worker);
    }
};

// Where the two first touch, as a share of the way; 1 or more: nowhere before its end.
float FirstTouch(const PairSweep& sweep) {
    const Prop &prop = *sweep.world.props[sweep.mover], &other = *sweep.world.props[sweep.other];
    const float length = Vec3Length(sweep.way);
    const Vec3 start = sweep.end - sweep.way;
    const float reach = PropReach(prop) + PropReach(other) + sweep.worker.envelope;
    if (!(length > 0) || DistanceToSegment(other.position, start, sweep.end) > reach) {
        return 1;
    }
    // The part of the way on which the spheres around them meet.
    const float middle = Vec3Dot(other.position - start, sweep.way) / (length * length);
    const float from = std::max(middle - reach / length, 0.0f);
    const float to = std::min(middle + reach / length, 1.0f);
    constexpr float mostTests = 64;
    const float safe = LongestSafeWay(prop) + LongestSafeWay(other);
    const float tests = std::clamp(std::ceil((to - from) * length / safe), 1.0f, mostTests);
    float before = from;
    for (float i = 0; i <= tests; i++) {
        float touching = from + (to - from) * i / tests;
        if (!sweep.TouchesAt(touching)) {
            before = touching;
            continue;
        }
        for (int halving = 0; halving < 6 && before < touching; halving++) {
            const float half = (before + touching) / 2;
            (sweep.TouchesAt(half) ? touching : before) = half;
        }
        return touching;
    }
    return 1;
}

// From where they touch it only goes on along the other's surface.
void HoldBack(const PairSweep& sweep) {
    Prop& prop = *sweep.world.props[sweep.mover];
    const float share = FirstTouch(sweep);
    Vec3 rest = sweep.way * (1 - share);
    if (share < 1 && sweep.TouchesAt(share)) {
        for (const ContactPoint& contact : sweep.worker.contactPoints) {
            rest -= contact.normal * std::min(Vec3Dot(rest, contact.normal), 0.0f);
        }
    }
    prop.position = prop.stepEndPosition = sweep.end - sweep.way * (1 - share) + rest;
    RefreshPropWorldState(prop);
}

} // namespace

void HoldBackFastProps(PhysicsWorld& world) {
    CollisionWorker worker;
    const auto isFast = [&](const Prop& prop) {
        return LongestWay(world, prop) > LongestSafeWay(prop);
    };
    for (int index = 0; index < static_cast<int>(world.props.size()); index++) {
        if (!isFast(*world.props[index])) {
            continue;
        }
        for (const PairCandidate& candidate : world.pairCandidates[index]) {
            const Prop &prop = *world.props[index], &other = *world.props[candidate.prop];
            const float way = LongestWay(world, prop), wayOfOther = LongestWay(world, other);
            if ((candidate.prop < index && isFast(other)) || !MayCollide(prop, candidate, other) ||
                !(way + wayOfOther > LongestSafeWay(prop) + LongestSafeWay(other)) ||
                (!MayGoBack(world, prop) && !MayGoBack(world, other))) {
                continue;
            }
            const bool isMover =
                MayGoBack(world, prop) && (!MayGoBack(world, other) || way >= wayOfOther);
            const int mover = isMover ? index : candidate.prop;
            const Prop &moving = isMover ? prop : other, &standing = isMover ? other : prop;
            const Vec3 arm = moving.position - standing.position;
            const Vec3 wayOfStanding = standing.position - standing.stepStartPosition +
                                       Cross(standing.angularVelocity, arm) * world.subStepTime;
            worker.envelope = ContactMargin(std::min(prop.radius, other.radius));
            HoldBack({world, mover, isMover ? candidate.prop : index, worker, moving.position,
                      moving.position - moving.stepStartPosition - wayOfStanding});
        }
    }
}
