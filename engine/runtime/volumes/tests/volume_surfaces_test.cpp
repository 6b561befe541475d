#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/runtime/volumes/implicit_surface.h"
#include "engine/runtime/volumes/volume_smoothing.h"

namespace {

auto EachOf(float (*valueAt)(const Vec3&)) {
    return [=](std::span<const Vec3> points, std::span<float> values) {
        std::ranges::transform(points, values.begin(), valueAt);
        return true;
    };
}

} // namespace

TEST(ImplicitSurface, SphereIsClosed) {
    ImplicitSurfaceBuilder builder = {
        {-4, -4, -4}, {4, 4, 4}, 0.7f, 4, EachOf(Vec3LengthSquared)};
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

// Beside such large values the surface lies nearly at the other end of each edge, or seems to.
TEST(ImplicitSurface, SteepFieldsHaveTheirSurfaceInPlace) {
    constexpr float radius = 2.5f;
    const auto wall = [](const Vec3& place) { return Vec3Length(place) < radius ? -1.0f : 1e6f; };
    const auto pole = [](const Vec3& place) { return Vec3Length(place) < radius ? -1e6f : 1.0f; };
    for (float (*field)(const Vec3&) : {+wall, +pole}) {
        const auto sphere = BuildImplicitSurface({{-4, -4, -4}, {4, 4, 4}, 0.7f, 0, EachOf(field)});
        ASSERT_GT(VertexCount(*sphere), 100);
        for (const ObjectVertex& vertex : sphere->vertices) {
            const Vec3 place = Position(vertex) + Vec3{sphere->x, sphere->y, sphere->z};
            EXPECT_NEAR(Vec3Length(place), radius, 0.001f);
        }
    }
}

TEST(VolumeSmoothing, DarkensOnlyTheSides) {
    const std::vector<uint8_t> smooth = SmoothVolume(7, std::vector<uint8_t>(343, 200));
    EXPECT_EQ(smooth[343 / 2], 200);
    EXPECT_LT(smooth[0], 100);
    EXPECT_EQ(smooth[0], smooth[342]);
}
