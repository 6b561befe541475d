#include "engine/image/software_raster.h"

#include <gtest/gtest.h>

namespace {

constexpr int size = 16;

int CountIds(const SoftwareRaster& raster, int id) {
    int count = 0;
    for (const RasterCell& cell : raster.cells) {
        count += cell.id == id ? 1 : 0;
    }
    return count;
}

// Two triangles, clockwise as seen, with the map from 0 to 1.
void DrawSquare(SoftwareRaster& raster, float x0, float y0, float x1, float y1, float depth, int id,
                RasterPaint paint = RasterPaint::Id) {
    const Vec3 a = {x0, y0, depth}, b = {x1, y0, depth}, c = {x1, y1, depth}, d = {x0, y1, depth};
    RasterizeTriangle(raster, {{a, b, c}, {Vec2{0, 0}, {1, 0}, {1, 1}}, id}, paint);
    RasterizeTriangle(raster, {{a, c, d}, {Vec2{0, 0}, {1, 1}, {0, 1}}, id}, paint);
}

} // namespace

// Neighbours leave no gap and no cell to both, also where they are cut by the border.
TEST(SoftwareRaster, DrawsWhatIsNearest) {
    SoftwareRaster raster = MakeRaster(size, size);
    DrawSquare(raster, -5, -3, 30, 30, 2, 1);
    EXPECT_EQ(CountIds(raster, 1), size * size);
    DrawSquare(raster, 2, 2, 6, 5, 1, 2);
    DrawSquare(raster, 0, 0, size, size, 3, 3);
    EXPECT_EQ(CountIds(raster, 2), 12);
    EXPECT_EQ(CountIds(raster, 3), 0);
    EXPECT_EQ(RasterCellDepth(raster, 2, 2), 1);

    // From behind, without area, behind the eye, and not a number.
    RasterizeTriangle(raster, {{Vec3{0, 0, 0.5f}, {0, 9, 0.5f}, {9, 0, 0.5f}}, {}, 9},
                      RasterPaint::Id);
    RasterizeTriangle(raster, {{Vec3{0, 3, 0.5f}, {4, 3, 0.5f}, {9, 3, 0.5f}}, {}, 9},
                      RasterPaint::Id);
    DrawSquare(raster, 0, 0, 9, 9, -1, 9);
    DrawSquare(raster, 0, NAN, 9, 9, 0.5f, 9);
    EXPECT_EQ(CountIds(raster, 9), 0);
}

TEST(SoftwareRaster, TexturesKeepTheirPlace) {
    ImageBuffer texture;
    ASSERT_TRUE(CreateImage(texture, size, size));
    for (int i = 0; i < size * size; i++) {
        texture.pixels[4 * i] = static_cast<uint8_t>(i);
        texture.pixels[4 * i + 3] = i % size < 4 ? 0 : 255;
    }
    SoftwareRaster raster = MakeRaster(size, size);
    raster.texture = &texture;
    DrawSquare(raster, 0, 0, size, size, 1, -1, RasterPaint::Average);
    EXPECT_EQ(RasterPicture(raster).pixels, texture.pixels);

    // What is transparent shows the cells behind.
    ClearRaster(raster, 77, 5);
    DrawSquare(raster, 0, 0, size, size, 1, -1, RasterPaint::CutOut);
    EXPECT_EQ(CountIds(raster, 77), 4 * size);
    EXPECT_EQ(RasterCellDepth(raster, 0, 0), 5);

    // Cut by the border, what is left shows the same texels.
    SoftwareRaster half = MakeRaster(size / 2, size);
    half.texture = &texture;
    DrawSquare(half, -size / 2, 0, size / 2, size, 1, -1, RasterPaint::Average);
    EXPECT_EQ(RasterPicture(half).pixels[0], size / 2);
}
