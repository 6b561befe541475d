#include "engine/geometry/iso_surface.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <random>
#include <utility>
#include <vector>

#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

struct Field {
    explicit Field(int n) : n(n), voxels(static_cast<size_t>(n) * n * n) {}
    uint8_t& At(int x, int y, int z) { return voxels[x + n * (y + n * z)]; }
    int n;
    std::vector<uint8_t> voxels;
};

// Falls off by 40 for each voxel from the surface, where it is 128.
Field MakeBall(int n, const Vec3& centre, float radius) {
    Field field(n);
    for (int i = 0; i < n * n * n; i++) {
        const Vec3 at = {static_cast<float>(i % n), static_cast<float>(i / n % n),
                         static_cast<float>(i / n / n)};
        field.voxels[i] = static_cast<uint8_t>(
            std::clamp(128 + 40 * (radius - Vec3Length(at - centre)), 0.0f, 255.0f));
    }
    return field;
}

// Whether every edge between two vertices has one face on each side.
bool IsClosedByNumbers(const Object3D& object) {
    std::map<std::pair<int, int>, int> edges;
    for (const ObjectFace& face : object.faces) {
        for (int i = 0; i < 3; i++) {
            edges[{Corner(face, i), Corner(face, (i + 1) % 3)}]++;
        }
    }
    return std::all_of(edges.begin(), edges.end(), [&](const auto& edge) {
        const auto back = edges.find({edge.first.second, edge.first.first});
        return edge.second == 1 && back != edges.end();
    });
}

float ShortestDistance(const Object3D& object) {
    float shortest = std::numeric_limits<float>::max();
    for (size_t i = 0; i < object.vertices.size(); i++) {
        for (size_t k = 0; k < i; k++) {
            shortest = std::min(
                shortest, Vec3Length(Position(object.vertices[i]) - Position(object.vertices[k])));
        }
    }
    return shortest;
}

} // namespace

TEST(IsoSurface, OneVoxelIsAnOctahedron) {
    Field field(5);
    field.At(2, 2, 2) = 255;
    const auto surface = PolygonizeIsoSurface({.field = field.voxels, .n = 5, .level = 15.1f});
    ASSERT_EQ(FaceCount(*surface), 8);
    ASSERT_EQ(VertexCount(*surface), 6);
    for (const ObjectVertex& vertex : surface->vertices) {
        EXPECT_NEAR(Vec3Length(Position(vertex) - Vec3{2, 2, 2}), 0.9408, 1e-4);
        EXPECT_GT(Vec3Dot(vertex.normal, Position(vertex) - Vec3{2, 2, 2}), 0.9f);
    }
    EXPECT_NEAR(EnclosedVolume(*surface), 1.110, 1e-3);
    EXPECT_EQ(surface->name, "Volum");
}

TEST(IsoSurface, BallIsClosedAndRound) {
    const Vec3 centre = {20, 19.5f, 20.3f};
    const Field field = MakeBall(41, centre, 13);
    for (const float cellSize : {1.0f, 0.7f, 2.0f}) {
        const auto surface = PolygonizeIsoSurface(
            {.field = field.voxels, .n = 41, .level = 128, .cellSize = cellSize});
        EXPECT_TRUE(IsClosedByNumbers(*surface)) << cellSize;
        EXPECT_EQ(VertexCount(*surface) - FaceCount(*surface) / 2, 2) << cellSize;
        for (const ObjectVertex& vertex : surface->vertices) {
            ASSERT_NEAR(Vec3Length(Position(vertex) - centre), 13, 0.05) << cellSize;
        }
        EXPECT_NEAR(EnclosedVolume(*surface), 9203, 200) << cellSize;
    }
}

// Samples that equal the level leave no holes and no points in one place.
TEST(IsoSurface, NoiseOnTheLevelIsClosed) {
    std::mt19937 random(5);
    Field field(20);
    for (int z = 1; z < 18; z++) {
        for (int y = 1; y < 18; y++) {
            for (int x = 1; x < 18; x++) {
                field.At(x, y, z) = static_cast<uint8_t>(100 * (random() % 3));
            }
        }
    }
    const auto surface = PolygonizeIsoSurface({.field = field.voxels, .n = 20, .level = 100});
    EXPECT_GT(FaceCount(*surface), 10000);
    EXPECT_TRUE(IsClosedByNumbers(*surface));
    EXPECT_GT(ShortestDistance(*surface), 5e-4f);
}

TEST(IsoSurface, GuidesChooseFaces) {
    const Field field = MakeBall(21, {10, 10, 10}, 6);
    const std::vector<Vec3> guides(field.voxels.size(), Vec3{1, 0, 0});
    const auto half = PolygonizeIsoSurface(
        {.field = field.voxels, .guides = guides, .n = 21, .level = 128, .refineSteps = 16});
    EXPECT_GT(FaceCount(*half), 100);
    for (const ObjectFace& face : half->faces) {
        EXPECT_GT(face.normal.x, 0);
    }
    for (const ObjectVertex& vertex : half->vertices) {
        EXPECT_GT(vertex.x, 9);
    }
}

TEST(IsoSurface, FieldsWithoutSurface) {
    Field field(6);
    EXPECT_EQ(FaceCount(*PolygonizeIsoSurface({.field = field.voxels, .n = 6, .level = 15.1f})), 0);
    EXPECT_EQ(FaceCount(*PolygonizeIsoSurface({.field = field.voxels, .n = 2, .level = 15.1f})), 0);
    EXPECT_EQ(PolygonizeIsoSurface({.field = field.voxels, .n = 7}), nullptr);
    for (const float cellSize : {0.0f, -1.0f, 1e-6f, std::nanf("")}) {
        EXPECT_EQ(PolygonizeIsoSurface({.field = field.voxels, .n = 6, .cellSize = cellSize}),
                  nullptr);
    }
}
