#include "engine/math/near_angles.h"

#include <gtest/gtest.h>

#include <limits>

// Scripts may leave such angles in one key: the next ones are still good.
TEST(NearAngles, OthersThatAreNoNumbersDontSpread) {
    Mat4 turn;
    Mat4RotateEulerDegrees(turn, 10, 20, 30);
    for (const float bad :
         {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()}) {
        for (const Vec3& near : {Vec3{bad, 0, 0}, Vec3{0, bad, 0}, Vec3{0, 0, bad}}) {
            EXPECT_LT(Vec3Length(EulerDegreesNear(turn, near) - Vec3{10, 20, 30}), 1e-3f);
        }
    }
}
