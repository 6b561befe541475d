#include "engine/geometry/branching_junction.h"

#include <gtest/gtest.h>

#include "engine/geometry/junction.h"
#include "engine/geometry/tests/junction_fixtures.h"

TEST(BranchingJunction, JoinsOneLoopToTwo) {
    struct Case {
        const char* name;
        int trunk, left, right; // segments
        float gap;              // between the branches
    };
    for (const Case& c : {Case{"plain", 12, 12, 12, 1}, Case{"different", 17, 9, 22, 1},
                          Case{"close together", 16, 16, 16, 0.1f}, Case{"few", 6, 6, 6, 1},
                          Case{"many", 200, 150, 100, 1}}) {
        for (const bool inward : {false, true}) {
            const float x = 0.7f + c.gap / 2;
            Object3D trunk = MakeCup({{0, 0, 0}, {0, 3, 0}, c.trunk});
            Object3D branches = MakeCups({{-x, 8, 0}, {-x, 5, 0}, c.left, 0.7f},
                                         {{x, 8, 0}, {x, 5, 0}, c.right, 0.7f});
            if (inward) {
                InvertFaceOrientationAndNormals(trunk);
                InvertFaceOrientationAndNormals(branches);
            }
            const auto junction = BuildJunction(trunk, branches);
            ASSERT_NE(junction, nullptr) << c.name;
            const SolidMeasure joined = MeasureJoined(trunk, branches, *junction);
            EXPECT_TRUE(joined.IsClosed()) << c.name << (inward ? ", inward" : "");
            EXPECT_EQ(FaceCount(*junction), c.trunk + c.left + c.right + 2) << c.name;
        }
    }
}

// Strips from fine branches to a coarse trunk leave gaps with any number of sides.
TEST(BranchingJunction, ClosesOntoAFewPoints) {
    for (const int segments : {3, 4}) {
        Object3D trunk = MakeCup({{0, 0, 0}, {0, 3, 0}, segments, 0.9f});
        Object3D branches = MakeCups({{-1.55f, 8, 0}, {-1.55f, 5, 0}, 14, 0.7f},
                                     {{1.55f, 8, 0}, {1.55f, 5, 0}, 26, 0.7f});
        const auto junction = BuildJunction(trunk, branches);
        ASSERT_NE(junction, nullptr);
        EXPECT_TRUE(MeasureJoined(trunk, branches, *junction).IsClosed()) << segments;
    }
}

// A wall between the branches is in the way of the crotch.
TEST(BranchingJunction, FailsWhereTheCrotchIsBlocked) {
    Object3D trunk = MakeCup({{0, 0, 0}, {0, 3, 0}});
    Object3D branches = MakeCups({{-2, 8, 0}, {-2, 5, 0}}, {{2, 8, 0}, {2, 5, 0}});
    Object3D wall;
    CreateQuadMesh(wall, {0, 4, -9}, {0, 9, -9}, {0, 9, 9}, {0, 4, 9});
    TransformObjectVertices(wall);
    TransformObjectVertices(branches);
    Object3D blocked = JoinInWorld(&branches, &wall);
    blocked.status = 2;
    EXPECT_NE(BuildJunction(trunk, branches), nullptr);
    EXPECT_EQ(BuildJunction(trunk, blocked), nullptr);
}
