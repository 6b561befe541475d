#include "engine/shapes/tree_segments.h"

#include <gtest/gtest.h>

#include "engine/mesh/tests/mesh_fixtures.h"

TEST(TreeSegments, OnlyThreeSidedTrunksHaveUnevenRoots) {
    for (const int sides : {3, 4}) {
        Object3D trunk;
        RandomGenerator random;
        CreateTrunkMesh(trunk, 2, 0.5f, 1, sides, random);
        RandomGenerator expected;
        for (int i = 0; i < sides; i++) {
            const ObjectVertex& root = trunk.vertices[3 * (sides + 1) + i];
            const float flare =
                sides == 3 ? 1 + static_cast<float>(NextRandom(expected) % 15) / 30 : 1.5f;
            EXPECT_NEAR(Vec3Length({root.x, root.y, 0}), flare, 1e-5f);
            EXPECT_EQ(root.z, -1);
        }
        EXPECT_EQ(random.state, expected.state);
        ExpectNear(Position(trunk.vertices.back()), Position(trunk.vertices[3 * (sides + 1)]),
                   1e-9f);
    }
}
