#pragma once

#include "engine/math/vectors.h"
#include "platform/basics/random.h"

struct RandomPlaces {
    RandomGenerator generator;

    int Below(int count) { return NextRandom(generator) % count; }
    float Between(float low, float high) {
        return low + (high - low) * NextRandomFraction(generator);
    }
    // In a flat box around the origin. Half of them are whole numbers, which make ties.
    Vec3 Place(float reach) {
        const Vec3 p = {Between(-reach, reach), Between(-reach, reach) / 8, Between(-reach, reach)};
        return Below(2) == 0 ? p : Vec3{std::round(p.x), std::round(p.y), std::round(p.z)};
    }
};
