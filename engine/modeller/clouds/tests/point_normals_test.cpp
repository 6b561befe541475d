#include "engine/modeller/clouds/point_normals.h"

#include <gtest/gtest.h>

#include "engine/modeller/clouds/tests/cloud_fixtures.h"

TEST(PointNormals, PointOutOfClosedShapes) {
    for (const float noise : {0.0f, 0.01f}) {
        const SampledCloud egg = SampleEgg(20000, noise);
        std::vector<Vec3> points = egg.points;
        for (const Vec3& point : egg.points) {
            points.push_back(point + Vec3{50, 0, 0}); // a second one, far away
        }
        std::vector<Vec3> normals = EstimateNormals(points, 12);
        ASSERT_TRUE(TurnNormalsOutward(points, normals));
        int wrong = 0;
        for (size_t i = 0; i < normals.size(); i++) {
            EXPECT_NEAR(Vec3Length(normals[i]), 1, 1e-4f);
            wrong += Vec3Dot(normals[i], egg.normals[i % egg.normals.size()]) < 0.3f ? 1 : 0;
        }
        EXPECT_LT(wrong, 40000 / 100); // the sides of the nose
    }
}

TEST(PointNormals, PointUpFromHillsAndValleys) {
    for (const float height : {4.0f, -4.0f}) {
        std::vector<Vec3> points;
        for (int i = 0; i < 10000; i++) {
            const float x = static_cast<float>(i % 100) - 50, z = static_cast<float>(i / 100) - 50;
            points.push_back({x, -height * std::cos(0.03f * x) * std::cos(0.03f * z), z});
        }
        for (const Vec3& normal : EstimateOutwardNormals(points)) {
            ASSERT_LT(normal.y, -0.5f) << height;
        }
    }
}

TEST(PointNormals, OfPlanesLieAcrossThem) {
    std::vector<Vec3> points;
    for (int i = 0; i < 100; i++) {
        points.push_back({static_cast<float>(i % 10), static_cast<float>(i / 10), 0});
    }
    for (const Vec3& normal : EstimateNormals(points, 10)) {
        EXPECT_NEAR(std::abs(normal.z), 1, 1e-5f);
    }
}

// Meshes that became clouds have many vertices at one place.
TEST(PointNormals, CopiesOfPointsChangeNothing) {
    constexpr int copies = 20;
    const std::vector<Vec3> points = SampleEgg(3000).points;
    std::vector<Vec3> copied;
    for (const Vec3& point : points) {
        copied.insert(copied.end(), copies, point);
    }
    std::vector<Vec3> normals = EstimateNormals(points, 12), ofCopies = EstimateNormals(copied, 12);
    ASSERT_TRUE(TurnNormalsOutward(points, normals));
    ASSERT_TRUE(TurnNormalsOutward(copied, ofCopies));
    for (size_t i = 0; i < copied.size(); i++) {
        ASSERT_EQ(ofCopies[i], normals[i / copies]);
    }
}

// A patch is turned inward, and so are some points here and there.
TEST(PointNormals, TurnedPatchIsFound) {
    SampledCloud egg = SampleEgg(10000);
    std::vector<uint8_t> turned;
    for (size_t i = 0; i < egg.points.size(); i++) {
        turned.push_back(egg.points[i].y < -1.2f || i % 50 == 0);
        egg.normals[i] = turned[i] != 0 ? -egg.normals[i] : egg.normals[i];
    }
    EXPECT_EQ(FindOpposedNormals(egg.points, egg.normals), turned);
}

// The two sides of a leaf lie closer to each other than the points of a side.
TEST(PointNormals, ThinPartsKeepTheirSides) {
    constexpr float thickness = 0.02f;
    SampledCloud leaf = SampleEgg(5000);
    for (size_t i = 0; i < leaf.points.size(); i++) {
        leaf.points[i].z *= thickness;
        leaf.normals[i].x *= thickness;
        leaf.normals[i].y *= thickness;
        Vec3Normalize(leaf.normals[i]);
    }
    const std::vector<uint8_t> opposed = FindOpposedNormals(leaf.points, leaf.normals);
    EXPECT_LT(std::ranges::count(opposed, 1), 5000 / 20);
}
