#include "engine/modeller/mapping/texture_atlas.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/mapping/charts.h"
#include "platform/basics/random.h"

namespace {

// Places with their borders: inside the atlas, and apart from each other.
void ExpectApart(const AtlasLayout& layout) {
    std::vector<uint8_t> used(static_cast<size_t>(layout.width) * layout.height);
    const int border = layout.border;
    for (const PackedRectangle& place : layout.rectangles) {
        ASSERT_GE(std::min(place.x, place.y), border);
        ASSERT_LE(place.x + place.width + border, layout.width);
        ASSERT_LE(place.y + place.height + border, layout.height);
        for (int y = place.y - border; y < place.y + place.height + border; y++) {
            uint8_t* row = &used[static_cast<size_t>(y) * layout.width + place.x - border];
            ASSERT_EQ(std::count(row, row + place.width + 2 * border, 1), 0);
            std::fill_n(row, place.width + 2 * border, 1);
        }
    }
}

} // namespace

TEST(TextureAtlas, PicturesLieApart) {
    std::vector<PictureSize> mixed, tiny;
    RandomGenerator random;
    for (int i = 0; i < 300; i++) {
        mixed.push_back({1 + NextRandom(random) % 300, 1 + NextRandom(random) % 90});
    }
    for (int i = 0; i < 5000; i++) {
        tiny.push_back({1 + NextRandom(random) % 20, 1 + NextRandom(random) % 20});
    }
    struct Case {
        const char* name;
        std::vector<PictureSize> sizes;
        double mostArea; // beside that of the pictures with their borders
    };
    for (const Case& c :
         {Case{"one", {{256, 256}}, 1}, Case{"four squares", {4, {256, 256}}, 1.6},
          Case{"flat ones", {5, {128, 86}}, 2}, Case{"long one", {{4000, 10}, {10, 4000}}, 20},
          Case{"mixed", mixed, 1.2}, Case{"tiny", tiny, 1.2}}) {
        SCOPED_TRACE(c.name);
        const std::optional<AtlasLayout> layout = PackRectangles(c.sizes);
        ASSERT_TRUE(layout);
        EXPECT_EQ(layout->width % 128 + layout->height % 128, 0);
        ASSERT_EQ(layout->rectangles.size(), c.sizes.size());
        ExpectApart(*layout);
        double area = 0;
        for (size_t i = 0; i < c.sizes.size(); i++) {
            const PackedRectangle& place = layout->rectangles[i];
            EXPECT_EQ(place.turned ? place.height : place.width, c.sizes[i].width);
            EXPECT_EQ(place.turned ? place.width : place.height, c.sizes[i].height);
            area += (place.width + 2.0 * layout->border) * (place.height + 2.0 * layout->border);
        }
        EXPECT_LE(static_cast<double>(layout->width) * layout->height, c.mostArea * area);
    }
    EXPECT_FALSE(PackRectangles({}));
    EXPECT_FALSE(PackRectangles(std::vector<PictureSize>{{20000, 10}}));
    EXPECT_FALSE(PackRectangles(std::vector<PictureSize>(40, {4096, 4096})));
}

// A point of a picture has the same colour in the atlas, turned or not, up to its border and past
// it.
TEST(TextureAtlas, MapFollowsPictures) {
    const std::vector<PictureSize> sizes = {{60, 20}, {20, 50}, {70, 30}, {5, 90}, {128, 12}};
    const std::optional<AtlasLayout> layout = PackRectangles(sizes);
    ASSERT_TRUE(layout);
    ImageBuffer atlas = MakeAtlasPicture(*layout);
    for (int i = 0; i < 5; i++) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, sizes[i].width, sizes[i].height));
        for (int pixel = 0; pixel < sizes[i].width * sizes[i].height; pixel++) {
            picture.pixels[4 * pixel] = static_cast<uint8_t>(pixel % sizes[i].width);
            picture.pixels[4 * pixel + 1] = static_cast<uint8_t>(pixel / sizes[i].width);
            picture.pixels[4 * pixel + 2] = static_cast<uint8_t>(i + 1);
        }
        CopyIntoAtlas(picture, *layout, i, atlas, AtlasBorder::Stretched);
        for (int x = -3; x < sizes[i].width + 3; x++) {
            const float width = static_cast<float>(sizes[i].width);
            const Vec2 place =
                MapInAtlas(*layout, i, {(static_cast<float>(x) + 0.5f) / width, 0.5f});
            const auto column = static_cast<int>(place.x * static_cast<float>(atlas.width));
            const auto row = static_cast<int>(place.y * static_cast<float>(atlas.height));
            const uint8_t* pixel = &atlas.pixels[4 * (row * atlas.width + column)];
            ASSERT_EQ(pixel[0], std::clamp(x, 0, sizes[i].width - 1)) << i;
            ASSERT_EQ(pixel[2], i + 1);
        }
    }
}

TEST(Charts, GridIsOneSquareChart) {
    Object3D grid = MakeGrid(8);
    ASSERT_EQ(TagNormalCharts(grid, 0.9f, false), 2);
    const GroupedNumbers charts = FacesByTag(grid, 2);
    const ChartSize size = MapChartOriented(grid, charts[1], 10);
    EXPECT_NEAR(size.width, size.height, 1e-3f);
    const int before = VertexCount(grid);
    ShareVerticesByFaceMaps(grid);
    EXPECT_EQ(VertexCount(grid), before);
    TexelMask mask = MakeTexelMask(64, 64);
    int drawn = 0;
    for (const ObjectFace& face : grid.faces) {
        FillUvTriangleMask(mask, face.map);
        ForEachTexel(face.map, 64, 64, [&](int, int, const auto& weights) {
            drawn++;
            EXPECT_GE(std::min({weights[0], weights[1], weights[2]}), -1e-3f);
        });
    }
    EXPECT_EQ(std::ranges::count(mask.texels, 255), 64 * 64);
    EXPECT_EQ(drawn, 64 * 64);
}

// Also of triangles that run over the texture's edges.
TEST(ChartTexels, MaskOfAPartIsThatOfTheWhole) {
    constexpr int width = 40, height = 30, left = 25, top = 4, partWidth = 15, partHeight = 20;
    for (const MapTriangle& map : {MapTriangle{{{0.1f, 0.1f}, {0.9f, 0.3f}, {0.4f, 0.8f}}},
                                   MapTriangle{{{0.8f, -0.4f}, {1.3f, 0.5f}, {0.7f, 0.3f}}},
                                   MapTriangle{{{-1, 0}, {2, 0.2f}, {0.5f, 0.4f}}}}) {
        TexelMask whole = MakeTexelMask(width, height), part = MakeTexelMask(partWidth, partHeight);
        FillUvTriangleMask(whole, map);
        FillUvTriangleMask(part, map, width, height, left, top);
        EXPECT_GT(std::ranges::count(part.texels, 255), 0);
        for (int i = 0; i < partWidth * partHeight; i++) {
            const int x = left + i % partWidth, y = top + i / partWidth;
            ASSERT_EQ(part.texels[i], whole.texels[y * width + x]) << x << " " << y;
        }
    }
}

TEST(ChartTexels, GapsTakeNearColours) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 20, 20));
    TexelMask mask = MakeTexelMask(20, 20);
    for (const int texel : {20 * 10 + 2, 20 * 10 + 17}) {
        mask.texels[texel] = 255;
        picture.pixels[4 * texel] = texel % 20 == 2 ? 50 : 200;
    }
    FillChartGaps(picture, mask, 3);
    EXPECT_EQ(picture.pixels[4 * (20 * 12 + 4)], 50);
    EXPECT_EQ(picture.pixels[4 * (20 * 10 + 6)], 0);
    FillChartGaps(picture, mask, -1);
    EXPECT_EQ(std::ranges::count(mask.texels, 255), 400);
    EXPECT_EQ(picture.pixels[4 * 19], 200);
}
