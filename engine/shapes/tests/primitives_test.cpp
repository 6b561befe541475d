#include "engine/shapes/primitives.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/shapes/architecture.h"
#include "engine/shapes/spheres.h"
#include "engine/shapes/tree_segments.h"

namespace {

void ExpectVertex(const Object3D& object, int number, const Vec3& position, Vec2 map) {
    const ObjectVertex& vertex = object.vertices[number];
    ExpectNear(Position(vertex), position);
    EXPECT_EQ((Vec2{vertex.u, vertex.v}), map) << "vertex " << number;
}

void ExpectFace(const Object3D& object, int number, const std::array<int, 3>& corners) {
    const ObjectFace& face = object.faces[number];
    EXPECT_EQ((std::array{face.n0, face.n1, face.n2}), corners) << "face " << number;
}

// Area of a regular polygon in a circle of radius 1.
double PolygonArea(int n) {
    return n * std::sin(2 * 3.14159265358979 / n) / 2;
}

} // namespace

// Every generator: its size, on which side its faces are seen, and what its map runs through.
TEST(Primitives, AreWhole) {
    constexpr double pi = 3.14159265358979;
    struct Case {
        const char* name;
        std::function<void(Object3D&)> build;
        int vertexCount, faceCount;
        double volume; // negative: the faces are seen from inside; 0: open
        float mapLow = 0, mapHigh = 1;
    };
    RandomGenerator random;
    const std::vector<Case> cases = {
        {"cone", [](Object3D& o) { CreateConeMesh(o, 2, 1, 8); }, 18, 16, PolygonArea(8) * 2 / 3},
        {"cylinder", [](Object3D& o) { CreateCylinderMesh(o, 2, 1, 8); }, 50, 32,
         -PolygonArea(8) * 2},
        {"box", [](Object3D& o) { CreateBoxMesh(o, 2, 3, 4); }, 24, 12, 24},
        {"cube", [](Object3D& o) { CreateCubeMesh(o, 2, 3, 4); }, 24, 12, -24},
        {"shared box", [](Object3D& o) { CreateBoxMeshShared(o, 2, 3, 4); }, 8, 12, 24},
        {"corner box", [](Object3D& o) { CreateBoxMeshFromCorners(o, 1, 2, 3, 2, 4, 6); }, 8, 12,
         6},
        {"mirrored corner box", [](Object3D& o) { CreateBoxMeshFromCorners(o, 2, 2, 3, 1, 4, 6); },
         8, 12, -6},
        {"triangle", [](Object3D& o) { CreateTriangleMesh(o, 2); }, 3, 1, 0},
        {"grid", [](Object3D& o) { CreateGridMesh(o, 2, 3, 5); }, 36, 50, 0},
        {"tiled plane", [](Object3D& o) { CreateTiledPlaneMesh(o, 2); }, 4, 2, 0, -10, 10},
        {"prism", [](Object3D& o) { CreatePrismMesh(o, 1, 2); }, 12, 8, -PolygonArea(3) * 2},
        {"torus", [](Object3D& o) { CreateTorusMesh(o, 2, 0.5f, 31); }, 31 * 46, 62 * 46,
         -2 * pi * pi * 2 * 0.25},
        {"torus with the end of its map",
         [](Object3D& o) {
             CreateTorusMesh(o, 2, 0.5f, 31);
             SplitVerticesAtMapEnd(o);
         },
         32 * 47, 62 * 46, -2 * pi * pi * 2 * 0.25},
        {"small torus", [](Object3D& o) { CreateTorusMesh(o, 2, 0.5f, 5); }, 35, 70,
         -PolygonArea(5) * PolygonArea(7) * 2 * 2 * 0.25},
        {"arrow", [](Object3D& o) { CreateArrowMesh(o, 1.5f, 0.25f, 8); }, 33, 62,
         PolygonArea(8) * 0.0625 * (1.2 + 4 * 0.3 / 3)},
        {"sphere", [](Object3D& o) { CreateSphereMesh(o, 1, 32); }, 33 * 31 + 2, 64 * 31,
         -pi * 4 / 3, -1.5f, 2.5f},
        {"triangle sphere", [](Object3D& o) { CreateSphereTriangleMesh(o, 1, 31); }, 32 * 30 + 2,
         62 * 30, -pi * 4 / 3, -1.5f, 2.5f},
        {"closed sphere", [](Object3D& o) { CreateSphereMeshClosed(o, 1, 32); }, 32 * 31 + 2,
         64 * 31, pi * 4 / 3, -1.5f, 2.5f},
        {"mapped sphere", [](Object3D& o) { CreateSphereMeshDefault(o, 1, 32); }, 33 * 31 + 2,
         64 * 31, -pi * 4 / 3},
        {"mapped sphere with odd n", [](Object3D& o) { CreateSphereMeshDefault(o, 1, 33); },
         34 * 32 + 2, 66 * 32, -pi * 4 / 3},
        {"surroundings", [](Object3D& o) { CreateEnviroMesh(o, 1, 32); }, 32 * 33, 64 * 31,
         -pi * 4 / 3},
        {"half pipe", [](Object3D& o) { CreateHalfPipeMesh(o, 0.8f, 1, 2, 32); }, 272, 260,
         pi * 0.36 / 2 * 4},
        {"arc", [](Object3D& o) { CreateArcMesh(o, 1, 0.5f, 32); }, 272, 260, pi * 1.25 / 2},
        {"stairs", [](Object3D& o) { CreateStairsMesh(o, 4, 0.5f, 1, 2, 5, -1, 0); }, 112, 60, -1},
        {"two steps", [](Object3D& o) { CreateStairsMesh(o, 4, 0.5f, 1, 0.25f, 2, -1, 0); }, 46, 24,
         -1.5},
        {"one step", [](Object3D& o) { CreateStairsMesh(o, 4, 0.5f, 1, 2, 1, -1, 0); }, 24, 12, -2},
        {"turning stairs", [](Object3D& o) { CreateStairsMesh(o, 0, 0.5f, 1, 0.5f, 6, 2, 5); }, 134,
         72, -6 * 0.45 * 2 * std::sin(pi / 36)},
        {"tunnel", [](Object3D& o) { CreateTunnelMesh(o, 2, 3, 4, 33); }, 204, 132,
         -(3.6 + pi / 2) * 4, 0, 1.14f},
        {"tunnel of strips", [](Object3D& o) { CreateTunnelMeshStrip(o, 2, 3, 4, 16); }, 204, 132,
         -(3.6 + pi / 2) * 4, 0, 1.14f},
        {"tube", [](Object3D& o) { CreateTaperedTubeMesh(o, 2, 0.5f, 1, 8); }, 18, 16, 0},
        {"trunk", [&](Object3D& o) { CreateTrunkMesh(o, 2, 0.5f, 1, 3, random); }, 16, 18, 0},
    };
    for (const Case& c : cases) {
        Object3D object;
        c.build(object);
        EXPECT_EQ(VertexCount(object), c.vertexCount) << c.name;
        EXPECT_EQ(FaceCount(object), c.faceCount) << c.name;
        EXPECT_EQ(IsClosed(object), c.volume != 0) << c.name;
        if (c.volume != 0) {
            EXPECT_NEAR(EnclosedVolume(object) / c.volume, 1, 0.02) << c.name;
        }
        for (const ObjectVertex& vertex : object.vertices) {
            EXPECT_GE(std::min(vertex.u, vertex.v), c.mapLow) << c.name;
            EXPECT_LE(std::max(vertex.u, vertex.v), c.mapHigh) << c.name;
        }
    }
}

// Scripts and dialogs hand their numbers through.
TEST(Primitives, TakeAnyNumberOfSegments) {
    RandomGenerator random;
    const std::vector<std::function<void(Object3D&, int)>> builders = {
        [](Object3D& o, int n) { CreateConeMesh(o, 2, 1, n); },
        [](Object3D& o, int n) { CreateCylinderMesh(o, 2, 1, n); },
        [](Object3D& o, int n) { CreateGridMesh(o, 2, 1, n); },
        [](Object3D& o, int n) { CreateTorusMesh(o, 2, 1, n); },
        [](Object3D& o, int n) { CreateArrowMesh(o, 2, 1, n); },
        [](Object3D& o, int n) { CreateSphereMesh(o, 1, n); },
        [](Object3D& o, int n) { CreateSphereTriangleMesh(o, 1, n); },
        [](Object3D& o, int n) { CreateSphereMeshClosed(o, 1, n); },
        [](Object3D& o, int n) { CreateSphereMeshMapped(o, 1, n, 1); },
        [](Object3D& o, int n) { CreateEnviroMeshMapped(o, 1, n, 1); },
        [](Object3D& o, int n) { CreateHalfPipeMesh(o, 1, 2, 1, n); },
        [](Object3D& o, int n) { CreateStairsMesh(o, 4, 1, 1, 1, n, 0, 0); },
        [](Object3D& o, int n) { CreateTunnelMesh(o, 0, 0, 1, n); },
        [](Object3D& o, int n) { CreateTunnelMeshStrip(o, 1, 2, 1, n); },
        [](Object3D& o, int n) { CreateTaperedTubeMesh(o, 2, 1, 1, n); },
        [&](Object3D& o, int n) { CreateTrunkMesh(o, 2, 1, 1, n, random); },
    };
    for (size_t i = 0; i < builders.size(); i++) {
        for (const int n : {-1'000'000'000, 0, 1, 2}) {
            Object3D object;
            builders[i](object, n);
            EXPECT_GT(FaceCount(object), 0) << i;
            for (const ObjectVertex& vertex : object.vertices) {
                EXPECT_TRUE(std::isfinite(vertex.x + vertex.y + vertex.z + vertex.u + vertex.v))
                    << "builder " << i << ", " << n << " segments";
            }
        }
    }
    Object3D cone;
    CreateConeMesh(cone, 1, 1, 1'000'000'000);
    EXPECT_EQ(FaceCount(cone), 4096);
}

// Stored projects name vertices, faces and maps by their numbers.
TEST(Primitives, KeepTheirOrder) {
    Object3D grid;
    CreateGridMesh(grid, 2, 2, 1);
    ExpectVertex(grid, 0, {-1, 0, -1}, {0, 0});
    ExpectVertex(grid, 1, {1, 0, -1}, {1, 0});
    ExpectVertex(grid, 2, {-1, 0, 1}, {0, 1});
    ExpectFace(grid, 0, {0, 1, 3});
    ExpectFace(grid, 1, {0, 3, 2});

    // The first two sides are turned round after they are mapped.
    Object3D cube;
    CreateCubeMesh(cube, 2, 4, 6);
    ExpectVertex(cube, 0, {1, -2, -3}, {1, 0});
    ExpectVertex(cube, 5, {1, 2, -3}, {0, 0});
    ExpectVertex(cube, 14, {-1, 2, 3}, {0, 1});
    ExpectVertex(cube, 23, {-1, 2, -3}, {1, 1});
    ExpectFace(cube, 0, {0, 2, 1});
    ExpectFace(cube, 3, {4, 7, 6});
    ExpectFace(cube, 4, {11, 10, 9});
    ExpectFace(cube, 5, {11, 9, 8});
    EXPECT_EQ(cube.faces[0].map, (std::array{Vec2{0, 0}, Vec2{1, 0}, Vec2{1, 1}}));
    EXPECT_EQ(cube.faces[5].map, (std::array{Vec2{0, 0}, Vec2{1, 1}, Vec2{0, 1}}));
    EXPECT_EQ(cube.faces[5].tag, 1);

    Object3D box;
    CreateBoxMeshShared(box, 2, 4, 6);
    ExpectVertex(box, 1, {1, 2, 3}, {1, 0});

    Object3D quad;
    CreateQuadMesh(quad, {0, 1, 2}, {4, 1, 2}, {4, 1, 4}, {0, 1, 4});
    EXPECT_EQ(quad.name, "QUAD");
    EXPECT_EQ((Vec3{quad.x, quad.y, quad.z}), (Vec3{2, 1, 3}));
    ExpectVertex(quad, 0, {-2, 0, -1}, {0, 0});

    Object3D arrow;
    CreateArrowMesh(arrow, 1.5f, 0.025f, 8);
    ExpectNear(Position(arrow.vertices[0]), {0, 0, 1.5f});
    ExpectNear(Position(arrow.vertices[25]), {0.05f, 0, 1.2f});
    ExpectFace(arrow, 0, {25, 0, 26});
    ExpectFace(arrow, 61, {1, 7, 8});
}
