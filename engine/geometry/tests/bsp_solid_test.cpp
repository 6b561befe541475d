#include "engine/geometry/bsp_solid.h"

#include <gtest/gtest.h>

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
