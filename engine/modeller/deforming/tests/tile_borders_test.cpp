#include "engine/modeller/deforming/tile_borders.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/deforming/cylindrical_warp.h"
#include "engine/shapes/primitives.h"

namespace {

// A tile 10 long and 4 wide whose ground is uneven.
Object3D MakeTile() {
    Object3D tile;
    CreateGridMesh(tile, 10, 4, 8);
    for (ObjectVertex& vertex : tile.vertices) {
        vertex.y = std::sin(vertex.x * 1.3f) + 0.3f * vertex.z * vertex.x;
    }
    return tile;
}

// The greatest difference of height between opposite border vertices; 1000: one has no partner.
float Gap(const Object3D& tile) {
    const ObjectBounds box = VertexBounds(tile);
    const auto side = [&](float KeptVertex::*across, float place, float KeptVertex::*along) {
        std::map<long, float> heights;
        for (const ObjectVertex& vertex : tile.vertices) {
            if (std::abs(vertex.*across - place) < 1e-4f) {
                heights[std::lround(vertex.*along * 1000)] = vertex.y;
            }
        }
        return heights;
    };
    float gap = 0;
    const auto compare = [&](const std::map<long, float>& a, const std::map<long, float>& b) {
        for (const auto& [place, height] : a) {
            gap = std::max(gap, b.contains(place) ? std::abs(height - b.at(place)) : 1000);
        }
    };
    compare(side(&KeptVertex::x, box.min.x, &KeptVertex::z),
            side(&KeptVertex::x, box.max.x, &KeptVertex::z));
    compare(side(&KeptVertex::z, box.min.z, &KeptVertex::x),
            side(&KeptVertex::z, box.max.z, &KeptVertex::x));
    return gap;
}

} // namespace

TEST(TileBorders, MeetTheirCopies) {
    Object3D tile = MakeTile();
    EXPECT_GT(Gap(tile), 1);
    FitBordersToBounds(tile, true);
    EXPECT_LT(Gap(tile), 1e-4f);

    Object3D ragged = MakeTile();
    const ObjectBounds box = VertexBounds(ragged);
    for (ObjectVertex& vertex : ragged.vertices) {
        const bool isBorder = std::abs(vertex.z - box.max.z) < 1e-4f;
        vertex.z -= isBorder ? 0.1f * std::abs(std::sin(3 * vertex.x)) : 0;
    }
    FitBordersToBounds(ragged, false);
    EXPECT_LT(Gap(ragged), 1e-4f);
    const Vec3 size = VertexBounds(ragged).max - VertexBounds(ragged).min;
    EXPECT_NEAR(size.x, 10, 1e-4f);
    EXPECT_NEAR(size.z, 4, 0.1f);
}

TEST(TileBorders, ShareTheirMeanHeights) {
    Object3D tile;
    CreateGridMesh(tile, 10, 10, 2);
    const ObjectBounds box = VertexBounds(tile);
    for (ObjectVertex& vertex : tile.vertices) {
        vertex.y = vertex.x > box.max.x - 0.1f ? 3.0f : 0.0f;
    }
    MakeBordersFit(tile);
    for (const ObjectVertex& vertex : tile.vertices) {
        const bool isInside = std::abs(vertex.x) < 1 && std::abs(vertex.z) < 1;
        EXPECT_TRUE(isInside ? vertex.y == 0 : vertex.y > 0 && vertex.y < 3);
    }
}

// Faces on both sides of a seam have vertices of their own there.
TEST(TileBorders, KeepSeamsClosed) {
    using Fit = void (*)(Object3D&);
    for (const Fit fit :
         {Fit(MakeBordersFit), Fit([](Object3D& tile) { FitBordersToBounds(tile, false); })}) {
        Object3D tile = MakeTile();
        const int whole = VertexCount(tile);
        for (int i = 0; i < whole; i++) {
            tile.vertices.push_back(tile.vertices[i]);
        }
        for (int i = 0; i < FaceCount(tile); i += 3) {
            tile.faces[i].n0 += whole;
            tile.faces[i].n1 += whole;
            tile.faces[i].n2 += whole;
        }
        fit(tile);
        for (int i = 0; i < whole; i++) {
            EXPECT_EQ(Position(tile.vertices[i]), Position(tile.vertices[i + whole])) << i;
        }
    }
}

TEST(CylindricalWarp, BendsTheLongerSideOrTheShorter) {
    for (const bool shorter : {false, true}) {
        Object3D strip;
        CreateGridMesh(strip, 10, 2, 16);
        strip.ry = 90;
        strip.x = 5;
        ASSERT_TRUE(CylindricalWarp(strip, {.angleDegrees = 180, .alongShorterSide = shorter}));
        const ObjectBounds box = VertexBounds(strip);
        EXPECT_NEAR(box.max.z - box.min.z, shorter ? 2 / 3.0f * 2 : 2, shorter ? 0.7f : 1e-4f);
        EXPECT_NEAR(box.max.x - box.min.x, shorter ? 10 : 20 / 3.0f, shorter ? 1e-4f : 2);
        EXPECT_GT(box.max.y - box.min.y, 0.5f);
        EXPECT_NEAR(strip.x, 5, 1e-4f);
    }
    Object3D point;
    point.vertices.resize(3);
    EXPECT_FALSE(CylindricalWarp(point, {}));
}

// The parts of a selected face are selected.
TEST(CylindricalWarp, DividedFacesKeepTheSelection) {
    Object3D box;
    CreateBoxMesh(box, 4, 1, 1);
    const int before = FaceCount(box);
    box.faces[0].mark = 1;
    ASSERT_TRUE(CylindricalWarp(box, {.angleDegrees = 180}));
    ASSERT_GT(FaceCount(box), before);
    const auto selected =
        std::ranges::count_if(box.faces, [](const ObjectFace& face) { return face.mark != 0; });
    EXPECT_EQ(selected * before, FaceCount(box));
}

// At 360 degrees both ends meet in a ring.
TEST(CylindricalWarp, HighObjectsDontFoldThroughThemselves) {
    for (const float angle : {90, 180, 360}) {
        Object3D cube;
        CreateBoxMeshShared(cube, 2, 2, 2);
        const double volume = EnclosedVolume(cube);
        ASSERT_TRUE(CylindricalWarp(cube, {.angleDegrees = angle}));
        // Between the radii of 0.5 and 2.5.
        const double expected = 2 * (2.5 * 2.5 - 0.5 * 0.5) * angle / 360 * std::numbers::pi;
        EXPECT_NEAR(std::abs(EnclosedVolume(cube)), expected, 0.05 * expected) << angle;
        EXPECT_GT(EnclosedVolume(cube) * volume, 0) << "inside out";
    }
}
