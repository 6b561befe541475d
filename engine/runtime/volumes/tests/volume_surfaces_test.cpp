#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/runtime/volumes/implicit_surface.h"
#include "engine/runtime/volumes/volume_smoothing.h"

TEST(ImplicitSurface, SphereIsClosed) {
    ImplicitSurfaceBuilder builder = {{-4, -4, -4}, {4, 4, 4}, 0.7f, 4, Vec3LengthSquared};
    auto sphere = BuildImplicitSurface(builder);
    EXPECT_EQ(VertexCount(*sphere), 318);
    EXPECT_EQ(FaceCount(*sphere), 632);
    EXPECT_TRUE(IsClosed(*sphere));
    EXPECT_NEAR(EnclosedVolume(*sphere), -32.27, 0.1);

    builder.cellSize = 1; // six nodes lie on it
    sphere = BuildImplicitSurface(builder);
    EXPECT_TRUE(IsClosed(*sphere));
    EXPECT_EQ(FaceCount(*sphere), 2 * VertexCount(*sphere) - 4);

    builder.isoLevel = -1;
    EXPECT_EQ(FaceCount(*BuildImplicitSurface(builder)), 0);
}

TEST(VolumeSmoothing, DarkensOnlyTheSides) {
    const std::vector<uint8_t> smooth = SmoothVolume(7, std::vector<uint8_t>(343, 200));
    EXPECT_EQ(smooth[343 / 2], 200);
    EXPECT_LT(smooth[0], 100);
    EXPECT_EQ(smooth[0], smooth[342]);
}
