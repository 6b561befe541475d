#pragma once

#include <cmath>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/basics/random.h"

struct SampledCloud {
    std::vector<Vec3> points, normals; // true ones, which point outward
};

// An egg with a nose: no turn brings it onto itself.
inline SampledCloud SampleEgg(int count, float noise = 0) {
    RandomGenerator random;
    const auto centred = [&] { return 2 * NextRandomFraction(random) - 1; };
    SampledCloud cloud;
    while (static_cast<int>(cloud.points.size()) < count) {
        const Vec3 v = {centred(), centred(), centred()};
        const float length = Vec3Length(v);
        if (length > 1 || length < 0.1f) {
            continue;
        }
        const Vec3 d = v * (1 / length);
        const float nose = 0.5f * std::exp(-8 * Vec3LengthSquared(d - Vec3{0.6f, 0.64f, 0.48f}));
        const Vec3 p = {d.x * (1 + nose), d.y * (1.5f + nose), d.z * (0.7f + nose)};
        cloud.points.push_back(p + Vec3{centred(), centred(), centred()} * noise);
        const Vec3 n = {d.x, d.y / 1.5f, d.z / 0.7f}; // but on the nose
        cloud.normals.push_back(n * (1 / Vec3Length(n)));
    }
    return cloud;
}
