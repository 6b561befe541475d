#include "engine/mesh/bevel.h"

#include <gtest/gtest.h>

#include "engine/mesh/primitives.h"
#include "engine/mesh/tests/mesh_fixtures.h"

// The sides move inward by the size, strips and corners close the gaps.
TEST(Bevel, Box) {
    for (const auto create : {CreateBoxMesh, CreateBoxMeshShared}) {
        Object3D box;
        create(box, 2, 2, 2);
        const auto result = Bevel(box, 0.4f);
        EXPECT_EQ(FaceCount(*result), 12 + 12 * 2 + 8 * 2);
        EXPECT_TRUE(IsClosed(*result));
        EXPECT_LT(EnclosedVolume(*result), -5);
        EXPECT_GT(EnclosedVolume(*result), -8);
    }
}
