#include "engine/math/float4.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cmath>

TEST(Float4, SineAndCosineOfDegrees) {
    for (float degrees = -2000; degrees < 2000; degrees += 3.7f) {
        Float4 sine, cosine;
        SinCosDegrees(_mm_setr_ps(degrees, 0, 90, -180), sine, cosine);
        const auto s = std::bit_cast<std::array<float, 4>>(sine);
        const auto c = std::bit_cast<std::array<float, 4>>(cosine);
        const double radians = static_cast<double>(degrees) * 3.14159265358979 / 180;
        ASSERT_NEAR(s[0], std::sin(radians), 3e-7) << degrees;
        ASSERT_NEAR(c[0], std::cos(radians), 3e-7) << degrees;
        ASSERT_FLOAT_EQ(s[2], 1);
        ASSERT_FLOAT_EQ(c[2], 0);
        ASSERT_FLOAT_EQ(c[3], -1);
    }
}

// Equal, opposite and nearly equal ones, far ones, and the two ways round.
TEST(Float4, SlerpOfFour) {
    const Quat start = {0.5f, 0.5f, -0.5f, 0.5f};
    std::array<Quat, 8> ends;
    for (int i = 0; i < 8; i++) {
        Quat turn;
        const float angles[] = {0, 0.0001f, 0.01f, 10, 100, 179, 300, 360};
        QuatFromEulerDegrees(turn, angles[i], angles[i] / 3, 0);
        QuatMultiply(start, ends[i], turn);
    }
    for (const float t : {0.0f, 0.3f, 1.0f, -0.5f, 1.5f}) {
        for (int first = 0; first < 8; first += 4) {
            const Quat* end = &ends[first];
            std::array<Quat, 4> results;
            StoreQuats(Slerp(LoadQuats(start, start, start, start),
                             LoadQuats(end[0], end[1], end[2], end[3]), t),
                       results[0], results[1], results[2], results[3]);
            for (int i = 0; i < 4; i++) {
                Quat expected;
                QuatSlerp(expected, start, end[i], t);
                EXPECT_NEAR(QuatDot(results[i], expected), 1, 1e-6) << first + i << " at " << t;
                EXPECT_NEAR(results[i].x, expected.x, 2e-6) << first + i << " at " << t;
            }
        }
    }
}
