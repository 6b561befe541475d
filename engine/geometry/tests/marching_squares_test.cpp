#include "engine/geometry/marching_squares.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

template <typename IsFilled>
std::vector<uint8_t> Paint(int width, int height, IsFilled isFilled) {
    std::vector<uint8_t> pixels(4 * static_cast<size_t>(width) * height);
    for (int i = 0; i < width * height; i++) {
        pixels[4 * i] = isFilled(i % width, i / width) ? 255 : 0;
    }
    return pixels;
}

// In the plane of x and z.
double AreaOf(const Object3D& mesh) {
    double area = 0;
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        const float twice = (b.x - a.x) * (c.z - a.z) - (b.z - a.z) * (c.x - a.x);
        EXPECT_GE(twice, 0); // all turn the same way
        area += twice / 2;
    }
    return area;
}

int CountOpenEdges(Object3D& mesh) {
    BuildFaceNeighbours(mesh);
    int open = 0;
    for (const ObjectFace& face : mesh.faces) {
        open += static_cast<int>(std::count(face.neighbour.begin(), face.neighbour.end(), -1));
    }
    return open;
}

} // namespace

TEST(MarchingSquares, FullAndEmptyPictures) {
    const std::vector<uint8_t> full = Paint(50, 40, [](int, int) { return true; });
    const std::vector<uint8_t> empty = Paint(50, 40, [](int, int) { return false; });
    const auto mesh = BuildMarchingMesh({full, 50, 40}, 10, 7, 0);
    EXPECT_EQ(FaceCount(*mesh), 2 * 4 * 3);
    EXPECT_EQ(VertexCount(*mesh), 5 * 4);
    EXPECT_EQ(mesh->faces[0].nt, 7);
    const auto sprite = BuildSpriteOutlineMesh({full, 50, 40}, 10);
    EXPECT_EQ(CountOpenEdges(*sprite), 2 * (4 + 3));
    EXPECT_EQ(sprite->vertices[0].x, -4);

    struct Case {
        MarchingPicture picture;
        int grid;
    };
    for (const Case& c : {Case{{empty, 50, 40}, 10},
                          {{full, 50, 40}, 30},
                          {{full, 50, 40}, 0},
                          {{full, 50, 41}, 10},
                          {{{}, 0, 0}, 10}}) {
        EXPECT_EQ(BuildMarchingMesh(c.picture, c.grid, 0, 0), nullptr);
        EXPECT_EQ(BuildSpriteOutlineMesh(c.picture, c.grid), nullptr);
    }
}

TEST(MarchingSquares, OutlineGoesThroughTheFirstOtherPixel) {
    const std::vector<uint8_t> corner =
        Paint(20, 20, [](int x, int y) { return (y == 0 && x < 4) || (x == 0 && y < 7); });
    const auto mesh = BuildSpriteOutlineMesh({corner, 20, 20}, 10);
    ASSERT_EQ(FaceCount(*mesh), 1);
    const auto [a, b, c] = FaceCorners(*mesh, mesh->faces[0]);
    const auto place = [](int x, int y) {
        return Vec3{static_cast<float>(x - 10) * 0.4f, 0, static_cast<float>(y - 10) * 0.4f};
    };
    ExpectNear(a, place(0, 0));
    ExpectNear(b, place(4, 0));
    ExpectNear(c, place(0, 7));
}

// A disc with a hole: the mesh has its area, and no open edges but its two outlines.
TEST(MarchingSquares, RingIsConnected) {
    const std::vector<uint8_t> ring = Paint(200, 200, [](int x, int y) {
        const int distance = (x - 100) * (x - 100) + (y - 100) * (y - 100);
        return distance < 80 * 80 && distance > 40 * 40;
    });
    const double area = 3.1416 * (80 * 80 - 40 * 40) * 0.04 * 0.04;
    for (const auto& mesh : {BuildMarchingMesh({ring, 200, 200}, 5, 0, 0),
                             BuildSpriteOutlineMesh({ring, 200, 200}, 5)}) {
        EXPECT_NEAR(AreaOf(*mesh), area, 0.02 * area);
        const int openEdges = CountOpenEdges(*mesh);
        EXPECT_GT(openEdges, 50);
        int usedVertices = 0;
        std::vector<char> isUsed(mesh->vertices.size());
        for (const ObjectFace& face : mesh->faces) {
            for (int i = 0; i < 3; i++) {
                char& used = isUsed[Corner(face, i)];
                usedVertices += used == 0 ? 1 : 0;
                used = 1;
            }
        }
        // A ring: vertices, edges and faces balance.
        const int edges = (3 * FaceCount(*mesh) + openEdges) / 2;
        EXPECT_EQ(usedVertices - edges + FaceCount(*mesh), 0);
    }
}

TEST(MarchingSquares, Profiles) {
    const std::vector<uint8_t> full = Paint(90, 90, [](int, int) { return true; });
    struct Case {
        int profile;
        float middle, side; // over the middle of the edge at the smallest x
    };
    for (const Case& c : {Case{0, 0, 0},
                          {1, 0.75f, -0.75f},
                          {2, 0.75f, -0.75f},
                          {3, 0.75f, 0.75f},
                          {4, 0.75f, -0.75f},
                          {5, 0.75f, -0.75f},
                          {6, 0.75f, 0.75f},
                          {7, 0.75f, 0.75f}}) {
        const auto mesh = BuildMarchingMesh({full, 90, 90}, 10, 0, c.profile);
        // Heights are taken from the mean vertex.
        EXPECT_NEAR(mesh->vertices[40].y - mesh->vertices[36].y, c.middle - c.side, 1e-5)
            << c.profile;
    }
}

TEST(MarchingSquares, Options) {
    const std::vector<uint8_t> halves = Paint(100, 60, [](int x, int) { return x < 30 || x > 60; });
    const MarchingPicture picture = {halves, 100, 60};
    RandomGenerator random;

    const auto relief = BuildMarchingMesh(picture, 10, 0, 0);
    ApplyMarchingOption(*relief, picture, marchingRelief, random);
    const float left = relief->vertices[20].y, gap = relief->vertices[24].y;
    EXPECT_GT(left, 0.75f);
    EXPECT_LT(gap, 0.45f);
    EXPECT_GT(gap, 0);

    // Pieces keep their shape.
    for (const int option : {marchingScatterPieces, marchingFanPieces}) {
        const auto flat = BuildMarchingMesh(picture, 10, 0, 0);
        Object3D mesh;
        DuplicateObjectInto(*flat, mesh);
        ApplyMarchingOption(mesh, picture, option, random);
        float moved = 0;
        for (int i = 0; i < FaceCount(mesh); i++) {
            const auto before = FaceCorners(*flat, flat->faces[i]);
            const auto after = FaceCorners(mesh, mesh.faces[i]);
            for (int k = 0; k < 3; k++) {
                EXPECT_NEAR(Vec3Length(after[k] - after[(k + 1) % 3]),
                            Vec3Length(before[k] - before[(k + 1) % 3]), 1e-4);
                moved = std::max(moved, Vec3Length(after[k] - before[k]));
            }
        }
        EXPECT_GT(moved, 0.1f);
    }
}
