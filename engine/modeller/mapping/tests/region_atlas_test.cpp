#include "engine/modeller/mapping/region_atlas.h"

#include <gtest/gtest.h>

#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

// Squares of these sizes beside each other, each with four vertices of its own.
Object3D MakePlates(const std::vector<float>& sizes) {
    std::vector<Vec3> positions;
    std::vector<std::array<int, 3>> faces;
    float x = 0;
    for (const float size : sizes) {
        const int first = static_cast<int>(positions.size());
        positions.insert(positions.end(),
                         {{x, 0, 0}, {x + size, 0, 0}, {x + size, 0, size}, {x, 0, size}});
        faces.push_back({first, first + 1, first + 2});
        faces.push_back({first, first + 2, first + 3});
        x += size + 1;
    }
    return MakeMesh(positions, faces);
}

struct MapBox {
    Vec2 low, high;
};

MapBox BoxOfPlate(const Object3D& plates, int plate) {
    MapBox box = {{2, 2}, {-2, -2}};
    for (int i = 4 * plate; i < 4 * plate + 4; i++) {
        const ObjectVertex& vertex = plates.vertices[i];
        box.low = {std::min(box.low.x, vertex.u), std::min(box.low.y, vertex.v)};
        box.high = {std::max(box.high.x, vertex.u), std::max(box.high.y, vertex.v)};
    }
    return box;
}

// Column and row of a plate's block and its size, in cells.
std::array<int, 3> CellsOfPlate(const Object3D& plates, int plate, int side) {
    const MapBox box = BoxOfPlate(plates, plate);
    const auto cells = static_cast<float>(side);
    return {static_cast<int>(box.low.x * cells), static_cast<int>(box.low.y * cells),
            static_cast<int>(std::lround((box.high.x - box.low.x) * cells * 16 / 15))};
}

} // namespace

TEST(RegionAtlas, PlacesBySize) {
    using Cells = std::array<int, 3>;
    struct Case {
        std::vector<float> sizes;
        int side;
        std::vector<Cells> blocks;
    };
    for (const Case& c : {
             Case{{3}, 2, {{0, 0, 1}}},
             Case{{0.3f, 0.3f, 0.3f, 0.3f, 0.3f, 0.3f},
                  4,
                  {{0, 0, 1}, {1, 0, 1}, {2, 0, 1}, {3, 0, 1}, {0, 1, 1}, {1, 1, 1}}},
             Case{{10, 1, 1, 1, 1, 1},
                  6,
                  {{0, 0, 4}, {4, 0, 1}, {5, 0, 1}, {4, 1, 1}, {5, 1, 1}, {4, 2, 1}}},
             // The large one comes last, when the others stand in its way.
             Case{{1, 1, 1, 1, 1, 10},
                  6,
                  {{4, 0, 1}, {5, 0, 1}, {4, 1, 1}, {5, 1, 1}, {4, 2, 1}, {0, 0, 4}}},
             // Two large ones need more than their own cells.
             Case{{1, 1, 1, 10, 10}, 8, {{0, 4, 1}}},
         }) {
        Object3D plates = MakePlates(c.sizes);
        MapRegionsToAtlas(plates);
        for (int i = 0; i < static_cast<int>(c.blocks.size()); i++) {
            EXPECT_EQ(CellsOfPlate(plates, i, c.side), c.blocks[i]) << c.sizes.size() << " " << i;
        }
    }
}

// A brush paints as wide along a long face as across it.
TEST(RegionAtlas, LongRegionsKeepTheirProportions) {
    Object3D column;
    CreateBoxMesh(column, 1, 12, 2);
    MapRegionsToAtlas(column, paintingMargin);
    float least = 1e9f, most = 0; // of the map for a unit
    for (const ObjectFace& face : column.faces) {
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex &a = column.vertices[Corner(face, corner)],
                               &b = column.vertices[Corner(face, (corner + 1) % 3)];
            const float scale =
                std::hypot(b.u - a.u, b.v - a.v) / Vec3Length(Position(b) - Position(a));
            least = std::min(least, scale);
            most = std::max(most, scale);
        }
    }
    EXPECT_LT(most, 1.05f * least);
    EXPECT_GT(least, 0.05f);
}

TEST(RegionAtlas, NothingOverlaps) {
    RandomGenerator random;
    for (int round = 0; round < 20; round++) {
        std::vector<float> sizes(1 + NextRandom(random) % 60);
        for (float& size : sizes) {
            size = 1 + 20 * std::pow(NextRandomFraction(random), 4.0f);
        }
        Object3D plates = MakePlates(sizes);
        MapRegionsToAtlas(plates);
        const int count = static_cast<int>(sizes.size());
        for (int i = 0; i < count; i++) {
            const MapBox a = BoxOfPlate(plates, i);
            EXPECT_TRUE(a.low.x > 0 && a.low.y > 0 && a.high.x < 1 && a.high.y < 1);
            for (int j = 0; j < i; j++) {
                const MapBox b = BoxOfPlate(plates, j);
                EXPECT_TRUE(a.high.x < b.low.x || b.high.x < a.low.x || a.high.y < b.low.y ||
                            b.high.y < a.low.y);
            }
        }
    }
}

TEST(RegionAtlas, SkinnedObjectsKeepTheirBones) {
    for (const bool smooth : {false, true}) {
        Object3D object;
        CreateSphereMeshClosed(object, 1, 12);
        for (ObjectVertex& vertex : object.vertices) {
            vertex.bones = {3, 4, 5, 6};
            vertex.weights = {0.5f, 0.5f, 0, 0};
        }
        object.faces[0].mark = 1;
        object.changed = false;
        if (smooth) {
            RandomGenerator random;
            MapSmoothRegionsToAtlas(object, random);
        } else {
            MapRegionsToAtlas(object);
        }
        for (const ObjectVertex& vertex : object.vertices) {
            EXPECT_EQ(vertex.bones, (std::array<uint16_t, 4>{3, 4, 5, 6}));
            EXPECT_EQ(vertex.weights[1], 0.5f);
        }
        EXPECT_EQ(object.faces[0].mark, 0);
        EXPECT_TRUE(object.changed);
    }
}

TEST(RegionAtlas, PictureShowsTheRegions) {
    Object3D plates = MakePlates(std::vector<float>(10, 1.0f)); // a square of 4
    RandomGenerator random;
    const ImageBuffer picture = MapSmoothRegionsToAtlas(plates, random);
    ASSERT_EQ(picture.pixels.size(), size_t{2048} * 2048 * 4);
    const auto isWhiteAt = [&](float u, float v) {
        const auto x = static_cast<size_t>(u * 2048), y = static_cast<size_t>(v * 2048);
        const uint8_t* pixel = &picture.pixels[(y * 2048 + x) * 4];
        EXPECT_EQ(pixel[3], 255);
        return pixel[0] == 255 && pixel[1] == 255 && pixel[2] == 255;
    };
    for (int i = 0; i < 10; i++) {
        const auto [low, high] = BoxOfPlate(plates, i);
        const auto column = static_cast<float>(i % 4), row = static_cast<float>(i / 4);
        EXPECT_NEAR(low.x, (column + 1.0f / 32) / 4, 1e-5f);
        EXPECT_NEAR(high.y, (row + 31.0f / 32) / 4, 1e-5f);
        EXPECT_FALSE(isWhiteAt(low.x + 0.001f, low.y + 0.001f));
        EXPECT_FALSE(isWhiteAt(high.x - 0.001f, high.y - 0.001f));
        EXPECT_TRUE(isWhiteAt(high.x + 0.001f, high.y - 0.001f));
    }
    EXPECT_TRUE(isWhiteAt(0.6f, 0.6f));
}
