#include "engine/geometry/rigid_fit.h"

#include <gtest/gtest.h>

#include "engine/mesh/tests/mesh_fixtures.h"

// A bent row of points, turned by 3 degrees and moved a little, with its points in another order.
TEST(RigidFit, FindsTheWayBack) {
    constexpr float turn = 3 * degreesToRadians;
    const float cosine = std::cos(turn), sine = std::sin(turn);
    std::vector<Vec3> points, targets;
    for (int i = 0; i < 40; i++) {
        const auto x = static_cast<float>(i) * 0.5f;
        points.push_back({x, 0.05f * x * x, x < 5 ? x : 0});
        const Vec3& p = points.back();
        targets.push_back({p.x * cosine + p.z * sine + 0.1f, p.y, p.z * cosine - p.x * sine});
    }
    const Mat4 pairs = FitPairsRigid(points, targets);
    for (size_t i = 0; i < points.size(); i++) {
        ExpectNear(Transformed(points[i], pairs), targets[i], 1e-3f);
    }
    std::vector<Vec3> mixed = targets;
    std::ranges::reverse(mixed);
    const Mat4 fit = FitPointsRigid(points, mixed);
    for (size_t i = 0; i < points.size(); i++) {
        ExpectNear(Transformed(points[i], fit), targets[i], 1e-2f);
    }
}
