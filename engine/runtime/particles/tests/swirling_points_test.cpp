#include "engine/runtime/particles/swirling_points.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(SwirlingPoints, StepRisesCirclesAndComesBack) {
    IblissField field;
    SetIblissSize(field, 1, 20);
    RandomCursor random;
    field.points[0] = {50, 0, 0};
    field.points[1] = {0, 299, 0};
    StepIblissField(field, 3, 5, 0.5f, random);
    EXPECT_EQ(field.points[0], (Vec3{50, 60, 0})); // a quarter of the push of 100 / 50 each way
    EXPECT_EQ(field.points[1], (Vec3{-50, -291, 0}));
}

// Sources, points on them, and numbers that divide by 0 or overflow.
TEST(SwirlingPoints, StaysInTheCube) {
    IblissField field;
    RandomCursor random;
    InitIblissWith(field, 4, 2, random);
    InitIblissCia(field, random);
    field.points[7] = field.sources[0].position;
    field.points[8] = {};
    for (const int k : {0, 1, -7, 2147483647}) {
        StepIblissField(field, k, k, 0.01f, random);
    }
    for (const Vec3& point : field.points) {
        EXPECT_TRUE(std::isfinite(point.x) && std::isfinite(point.y) && std::isfinite(point.z));
    }
}

} // namespace
