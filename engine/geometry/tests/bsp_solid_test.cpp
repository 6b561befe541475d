#include "engine/geometry/bsp_solid.h"

#include <gtest/gtest.h>

#include <random>

#include "engine/geometry/tests/shadow_fixtures.h"

TEST(BspSolid, PointsInShadow) {
    BspSolid solid;
    EXPECT_TRUE(IsPointOutsideBspVolumes(solid, {}));
    BuildBspVolume(solid, {});
    EXPECT_TRUE(IsPointOutsideBspVolumes(solid, {}));
    BuildBspVolume(solid, MakeShadowOfSquare({0, -1, 0}));
    BuildBspVolume(solid, MakeShadowOfSquare({5, -1, 0}));
    struct Case {
        Vec3 point;
        bool isOutside;
    };
    for (const Case& c : {Case{{0, 0, 0}, false},
                          {{0.9f, 50, -0.9f}, false},
                          {{5, 0, 0}, false},
                          {{0, -1, 0}, false}, // on the surface
                          {{0, -1.1f, 0}, true},
                          {{1.1f, 0, 0}, true},
                          {{0, 0, -1.1f}, true}}) {
        EXPECT_EQ(IsPointOutsideBspVolumes(solid, c.point), c.isOutside)
            << FormatVec3Plain(c.point);
    }
}

// An L of three squares: its planes cut each other's polygons.
TEST(BspSolid, VolumeWithANotch) {
    const std::vector<Vec3> outline = {{0, 0, 0}, {2, 0, 0}, {2, 0, 1},
                                       {1, 0, 1}, {1, 0, 2}, {0, 0, 2}};
    std::vector<ElementGroup> groups;
    for (size_t i = 0; i < outline.size(); i++) {
        groups.push_back(MakeShadowSide(outline[i], outline[(i + 1) % outline.size()]));
    }
    BspSolid solid;
    BuildBspVolume(solid, groups);
    for (float x = -0.75f; x < 3; x += 0.5f) {
        for (float z = -0.75f; z < 3; z += 0.5f) {
            const bool isInside = x > 0 && z > 0 && x < 2 && z < 2 && (x < 1 || z < 1);
            EXPECT_EQ(IsPointOutsideBspVolumes(solid, {x, 3, z}), !isInside) << x << ' ' << z;
        }
    }
}

// Shadows of triangles all around a lamp, and in daylight.
TEST(BspSolid, TheIndexLeavesNoVolumeOut) {
    std::mt19937 random(5);
    std::uniform_real_distribution<float> coordinate(-10, 10);
    const auto somewhere = [&] {
        return Vec3{coordinate(random), coordinate(random), coordinate(random)};
    };
    for (const bool isDirection : {true, false}) {
        const Vec3 light = {0.6f, 0.8f, 0};
        const auto ray = [&](const Vec3& p) { return isDirection ? light : p - light; };
        BspSolid solid;
        std::vector<std::vector<Vec3>> casters;
        while (casters.size() < 60) {
            const Vec3 a = somewhere();
            std::array<Vec3, 3> corners = {a, a + somewhere() * 0.4f, a + somewhere() * 0.4f};
            Vec3 normal = Cross(corners[2] - a, corners[1] - a);
            if (Vec3Dot(normal, ray(a)) < 0) {
                std::swap(corners[1], corners[2]);
                normal = -normal;
            }
            std::vector<ElementGroup> groups;
            for (int i = 0; i < 3; i++) {
                const Vec3 p = corners[i], q = corners[(i + 1) % 3];
                groups.push_back(
                    {{{p, p + ray(p), q + ray(q)}, {p, q + ray(q), q}}, Cross(q - p, ray(p)), p});
            }
            groups.push_back({{corners}, normal, a});
            BuildBspVolume(solid, groups);
            casters.emplace_back(corners.begin(), corners.end());
        }
        const BspSolid plain = solid;
        IndexBspVolumes(solid, light, isDirection, casters);
        int insideCount = 0;
        for (int i = 0; i < 3000; i++) {
            const Vec3 point = somewhere() * 2;
            const bool isOutside = IsPointOutsideBspVolumes(plain, point);
            EXPECT_EQ(IsPointOutsideBspVolumes(solid, point), isOutside) << FormatVec3Plain(point);
            insideCount += !isOutside;

            const std::vector<int> near =
                FindBspVolumesNear(solid, std::array{point - somewhere(), point, point * 1.1f});
            for (int volume = 0; volume < 60; volume++) {
                const bool reaches =
                    !IsPointOutsideBspVolumes({.volumes = {solid.volumes[volume]}}, point);
                EXPECT_LE(reaches, std::ranges::binary_search(near, volume));
            }
        }
        EXPECT_GT(insideCount, 100);
    }
}
