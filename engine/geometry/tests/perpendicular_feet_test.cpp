#include "engine/geometry/perpendicular_feet.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/geometry/tests/random_places.h"

namespace {

using Triangle = std::array<Vec3, 3>;

// -1: the point doesn't lie before it, or too far away.
float HeightAbove(const Triangle& triangle, const Vec3& point, float reach, const Vec3& normal) {
    Vec3 across = Cross(triangle[1] - triangle[0], triangle[2] - triangle[0]);
    if (Vec3Normalize(across) == 0 || std::abs(Vec3Dot(across, normal)) <= 0.05f) {
        return -1;
    }
    const float height = Vec3Dot(point - triangle[0], across);
    const Vec3 foot = point - across * height;
    for (int i = 0; i < 3; i++) {
        const Vec3 &a = triangle[i], &b = triangle[(i + 1) % 3];
        if (Vec3Dot(Cross(b - a, foot - a), across) < 0) {
            return -1;
        }
    }
    return std::abs(height) <= reach ? std::abs(height) : -1;
}

} // namespace

// Of a rough surface, whose boxes have narrow cones, and of triangles that look everywhere.
TEST(PerpendicularTree, AgreesWithLookingAtAllTriangles) {
    RandomPlaces random;
    for (const float roughness : {0.02f, 5.0f}) {
        std::vector<Triangle> triangles(3); // the first ones have no area
        for (int i = 0; i < 4000; i++) {
            const Vec3 a = random.Place(9);
            const auto near = [&](float x, float z) {
                return a + Vec3{x, random.Between(-roughness, roughness), z};
            };
            triangles.push_back({a, near(0.5f, 0), near(0, 0.5f)});
        }
        const PerpendicularTree tree(triangles);
        int found = 0;
        for (int round = 0; round < 1000; round++) {
            const Vec3 point = random.Place(12), normal = {0, 1, 0};
            const float reach = random.Between(0, 10);
            float least = -1;
            for (const Triangle& triangle : triangles) {
                const float height = HeightAbove(triangle, point, reach, normal);
                least = height >= 0 && (least < 0 || height < least) ? height : least;
            }
            const PerpendicularFoot foot = tree.FindNearest(point, reach, std::span(&normal, 1));
            // Along the edges it finds a little more.
            if (least >= 0) {
                ASSERT_GE(foot.triangle, 0);
                EXPECT_LE(foot.distance, least + 1e-4f);
                found++;
            }
            if (foot.triangle >= 0) {
                const auto& [a, b, c] = triangles[foot.triangle];
                const Vec3 place = a * foot.parts[0] + b * foot.parts[1] + c * foot.parts[2];
                EXPECT_NEAR(Vec3Length(place - foot.place), 0, 1e-4f);
                EXPECT_NEAR(Vec3Length(place - point), foot.distance, 1e-4f);
            }
        }
        EXPECT_GT(found, 100);
        EXPECT_EQ(tree.FindNearest({}, 100, {}).triangle, -1);
    }
    EXPECT_EQ(PerpendicularTree({}).FindNearest({}, 1, std::array{Vec3{0, 1, 0}}).triangle, -1);
}
