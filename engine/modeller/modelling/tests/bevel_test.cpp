#include "engine/modeller/modelling/bevel.h"

#include <gtest/gtest.h>

#include <functional>

#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

float LargestX(const Object3D& object) {
    float largest = -1000;
    for (const ObjectVertex& vertex : object.vertices) {
        largest = std::max(largest, vertex.x);
    }
    return largest;
}

} // namespace

// Strips and corners close the gaps between the sides. The faces come out turned round.
TEST(Bevel, ClosesGaps) {
    constexpr int boxFaces = 12 + 12 * 2 + 8 * 2;
    struct Case {
        const char* name;
        std::function<void(Object3D&)> create;
        int faces;
    };
    for (const Case& c : {
             Case{"box", [](Object3D& object) { CreateBoxMesh(object, 2, 2, 2); }, boxFaces},
             {"shared corners", [](Object3D& object) { CreateBoxMeshShared(object, 2, 2, 2); },
              boxFaces},
             {"plate", [](Object3D& object) { CreateBoxMesh(object, 2, 0.002f, 2); }, boxFaces},
             {"sphere", [](Object3D& object) { CreateSphereMeshClosed(object, 3, 4); },
              // 8 triangles and 8 quads with 28 edges; at each of 14 corners four of them meet.
              8 + 8 * 2 + 28 * 2 + 14 * 3},
         }) {
        SCOPED_TRACE(c.name);
        Object3D object;
        c.create(object);
        const auto result = Bevel(object, 0.4f);
        EXPECT_EQ(FaceCount(*result), c.faces);
        EXPECT_TRUE(IsClosed(*result));
        const double volume = EnclosedVolume(object);
        EXPECT_LT(-EnclosedVolume(*result), volume);
        EXPECT_GT(-EnclosedVolume(*result), volume * 0.8);
    }
}

// A square plate with a square hole, or with a round one, whose edges are short.
TEST(Bevel, HolesWiden) {
    constexpr float outerHalf = 6, innerHalf = 2, halfHeight = 1, size = 0.4f;
    const float cut = size * std::sqrt(0.5f);
    for (const int perSide : {1, 16}) {
        SCOPED_TRACE(perSide);
        const int count = 4 * perSide;
        std::vector<Vec3> positions;
        for (int i = 0; i < count; i++) {
            const float along = static_cast<float>(i % perSide) / static_cast<float>(perSide);
            const float turn = 1.5707964f * (static_cast<float>(i / perSide) + along);
            const float x = std::cos(turn) - std::sin(turn), z = std::sin(turn) + std::cos(turn);
            const float toSquare = 1 / std::max(std::fabs(x), std::fabs(z));
            for (const float y : {halfHeight, -halfHeight}) {
                positions.push_back({x * toSquare * outerHalf, y, z * toSquare * outerHalf});
                positions.push_back({x * innerHalf, y, z * innerHalf});
            }
        }
        std::vector<std::array<int, 3>> faces;
        for (int i = 0; i < count; i++) {
            const int a = 4 * i, b = 4 * ((i + 1) % count);
            for (const auto& [p, q] : {std::pair(0, 1), {1, 3}, {3, 2}, {2, 0}}) {
                faces.push_back({a + p, a + q, b + q});
                faces.push_back({a + p, b + q, b + p});
            }
        }
        Object3D plate = MakeMesh(positions, faces);
        ComputeVertexNormals(plate);
        const auto result = Bevel(plate, size);
        EXPECT_TRUE(IsClosed(*result));
        EXPECT_LT(std::fabs(EnclosedVolume(*result)), std::fabs(EnclosedVolume(plate)));
        float innermost = outerHalf, outermost = 0;
        for (const ObjectVertex& vertex : result->vertices) {
            if (vertex.y == halfHeight) {
                innermost = std::min(innermost, std::hypot(vertex.x, vertex.z));
                outermost = std::max(outermost, std::fabs(vertex.x));
            }
        }
        const float radius = innerHalf * std::sqrt(2.0f);
        EXPECT_NEAR(innermost, radius + (perSide == 1 ? size : cut), 0.01f);
        EXPECT_NEAR(outermost, outerHalf - cut, 1e-4f);
    }
}

// A plate like a U. The middle of its outline lies in the bay.
TEST(Bevel, BaysWiden) {
    const auto isThere = [](int i, int j) {
        return i >= 0 && i < 3 && j >= 0 && j < 3 && !(i == 1 && j > 0);
    };
    const auto corner = [](int i, int j, int side) { return 8 * i + 2 * j + side; };
    std::vector<Vec3> positions;
    for (int i = 0; i < 32; i++) {
        positions.push_back({2.0f * static_cast<float>(i / 8) - 3, i % 2 == 0 ? 1.0f : -1.0f,
                             2.0f * static_cast<float>(i / 2 % 4) - 3});
    }
    std::vector<std::array<int, 3>> faces;
    const auto addQuad = [&](int a, int b, int c, int d) {
        faces.push_back({a, b, c});
        faces.push_back({a, c, d});
    };
    for (int i = 0; i < 3; i++) {
        for (int j = 0; j < 3; j++) {
            if (!isThere(i, j)) {
                continue;
            }
            const std::array<std::pair<int, int>, 4> round = {
                std::pair(i, j), {i + 1, j}, {i + 1, j + 1}, {i, j + 1}};
            const auto at = [&](int k, int side) {
                return corner(round[k % 4].first, round[k % 4].second, side);
            };
            addQuad(at(0, 0), at(1, 0), at(2, 0), at(3, 0));
            addQuad(at(3, 1), at(2, 1), at(1, 1), at(0, 1));
            const std::array<bool, 4> hasNext = {isThere(i, j - 1), isThere(i + 1, j),
                                                 isThere(i, j + 1), isThere(i - 1, j)};
            for (int k = 0; k < 4; k++) {
                if (!hasNext[k]) {
                    addQuad(at(k + 1, 0), at(k, 0), at(k, 1), at(k + 1, 1));
                }
            }
        }
    }
    Object3D plate = MakeMesh(positions, faces);
    ComputeVertexNormals(plate);
    ASSERT_TRUE(IsClosed(plate));
    const auto result = Bevel(plate, 0.4f);
    EXPECT_TRUE(IsClosed(*result));
    for (const ObjectVertex& vertex : result->vertices) {
        EXPECT_FALSE(std::fabs(vertex.x) < 0.999f && vertex.z > -0.999f);
    }
}

// The corners of a small arrowhead don't go on through its middle.
TEST(Bevel, LargeSizesStayInside) {
    std::vector<Vec3> positions;
    for (const float y : {1.0f, -1.0f}) {
        positions.insert(positions.end(), {{0, y, 3}, {-3, y, -3}, {0, y, 0}, {3, y, -3}});
    }
    std::vector<std::array<int, 3>> faces = {{0, 1, 2}, {0, 2, 3}, {4, 6, 5}, {4, 7, 6}};
    for (int i = 0; i < 4; i++) {
        const int next = (i + 1) % 4;
        faces.push_back({next, i, i + 4});
        faces.push_back({next, i + 4, next + 4});
    }
    Object3D arrowhead = MakeMesh(positions, faces);
    ComputeVertexNormals(arrowhead);
    ASSERT_TRUE(IsClosed(arrowhead));
    for (const float size : {2.0f, 8.0f, 32.0f}) {
        const auto result = Bevel(arrowhead, size);
        for (const ObjectVertex& vertex : result->vertices) {
            EXPECT_LT(std::max(std::fabs(vertex.x), std::fabs(vertex.z)), 3.001f) << size;
        }
    }
}

// The sides of a box stay upright, however they are divided.
TEST(Bevel, DividedEdgesStayStraight) {
    Object3D box;
    CreateBoxMesh(box, 2, 6, 2);
    const auto result = Bevel(*Tesselate(*Tesselate(box)), 0.4f);
    EXPECT_TRUE(IsClosed(*result));
    const float half = 1 - 0.4f * std::sqrt(0.5f), inner = 0.5f;
    for (const ObjectVertex& vertex : result->vertices) {
        if (vertex.z == 1 && std::fabs(vertex.x) > inner) {
            EXPECT_NEAR(std::fabs(vertex.x), half, 1e-4f) << vertex.y;
        }
    }
}

// The strips between the sides go on with the texture of one of them.
TEST(Bevel, KeepsTheMap) {
    Object3D box;
    CreateBoxMesh(box, 6, 6, 6);
    for (ObjectFace& face : box.faces) {
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            const Vec3 p = Position(box.vertices[vertex]);
            box.vertices[vertex].u = p.x / 6 + p.y / 12;
            box.vertices[vertex].v = p.z / 6 - p.y / 12;
        }
        face.nt = 7;
        face.ref = 1;
    }
    const auto result = Bevel(box, 0.4f);
    for (int i = 0; i < FaceCount(*result); i++) {
        const ObjectFace& face = result->faces[i];
        const ObjectVertex &a = result->vertices[face.n0], &b = result->vertices[face.n1],
                           &c = result->vertices[face.n2];
        const Vec3 across = Cross(Position(b) - Position(a), Position(c) - Position(a));
        if (Vec3Length(across) < 1e-6f) {
            continue; // where a corner closes
        }
        const float area = (b.u - a.u) * (c.v - a.v) - (b.v - a.v) * (c.u - a.u);
        EXPECT_GT(std::abs(area), 1e-5f) << i;
        EXPECT_LT(std::abs(area), 2) << i;
        EXPECT_EQ(face.nt, 7);
        EXPECT_EQ(face.ref, 1);
    }
}

TEST(Bevel, VertexKeys) {
    Object3D box;
    CreateBoxMeshShared(box, 2, 2, 2);
    VertexKey& key = box.keys.emplace_back();
    for (const ObjectVertex& vertex : box.vertices) {
        key.vertices.push_back({Position(vertex) + Vec3{10, 0, 0}, vertex.normal});
    }
    const auto result = Bevel(box, 0.4f);
    ASSERT_EQ(result->keys[0].vertices.size(), result->vertices.size());
    for (int i = 0; i < VertexCount(*result); i++) {
        ExpectNear(result->keys[0].vertices[i].position,
                   Position(result->vertices[i]) + Vec3{10, 0, 0});
    }
}

// The size is halved until the edges are twice as long.
TEST(Bevel, ShortEdges) {
    Object3D box;
    CreateBoxMesh(box, 0.5f, 4, 4);
    const auto result = Bevel(box, 0.4f);
    const float towardsMiddle = 0.4f * std::sqrt(0.5f), half = 2 - towardsMiddle;
    float nearest = 10;
    for (const ObjectVertex& vertex : result->vertices) {
        if (vertex.x == 0.25f) {
            EXPECT_NEAR(vertex.y, std::copysign(half, vertex.y), 1e-5f);
        } else if (vertex.y == 2) {
            nearest = std::min(nearest, std::hypot(vertex.x - 0.25f, vertex.z - 2));
        }
    }
    EXPECT_NEAR(nearest, 0.2f, 1e-5f);
}

TEST(Bevel, OpenEdges) {
    Object3D grid;
    CreateGridMesh(grid, 10, 10, 4);
    grid.faces[0].nt = 7;
    const auto result = Bevel(grid, 0.4f);
    EXPECT_EQ(FaceCount(*result), 32); // no strips
    EXPECT_EQ(result->faces[0].nt, 7);
    EXPECT_LT(LargestX(*result), 5);
    EXPECT_EQ(VertexCount(*Bevel(MakeMesh({{1, 2, 3}}, {}), 0.4f)), 1);
}

TEST(CoplanarRegions, HaveTheirOwnVertices) {
    Object3D grid, box;
    CreateGridMesh(grid, 10, 10, 4);
    CreateBoxMeshShared(box, 2, 2, 2);
    EXPECT_EQ(VertexCount(*SplitCoplanarRegions(grid)), VertexCount(grid));
    const auto sides = SplitCoplanarRegions(box);
    EXPECT_EQ(VertexCount(*sides), 24);
    EXPECT_EQ(sides->faces.front().tag, 1);
    EXPECT_EQ(sides->faces.back().tag, 6);
}
