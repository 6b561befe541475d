#include "engine/mesh/weld.h"

#include <gtest/gtest.h>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

// Two triangles with three vertices each that make a square.
Object3D MakeSquare() {
    return MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}},
                    {{0, 1, 2}, {3, 4, 5}});
}

float RandomStep(std::mt19937& random, int steps, float size) {
    return size * static_cast<float>(random() % steps);
}

} // namespace

TEST(Weld, KeepsTagsAndMapsApart) {
    struct Case {
        int tag;          // of the second face
        float u;          // of its corner at vertex 1
        int vertices;     // welded within tags
        int keptVertices; // welded with all faces
    };
    constexpr float tenTexels = 0.01f, halfATexel = 0.0005f; // of an atlas
    for (const Case& c : {Case{0, 0, 4, 4},
                          {9, 0, 6, 4},
                          {0, 0.5f, 5, 5},
                          {0, tenTexels, 5, 4},
                          {0, halfATexel, 4, 4}}) {
        Object3D square = MakeSquare();
        square.faces[1].tag = c.tag;
        square.vertices[3].u = c.u;
        const auto welded = WeldVertices(square);
        EXPECT_EQ(VertexCount(*welded), c.vertices);
        EXPECT_EQ(FaceCount(*welded), 2);
        ExpectNear(welded->vertices[0].normal, {0, 1, 0});
        EXPECT_EQ(VertexCount(*WeldVerticesKeepFaces(square, 0.001f, 0.1f)), c.keptVertices);
    }
}

TEST(Weld, WhatPartsInAKeyStaysTwo) {
    Object3D lips = MakeSquare();
    for (const float opening : {0.0f, 0.5f}) {
        VertexKey& key = lips.keys.emplace_back();
        for (int i = 0; i < VertexCount(lips); i++) {
            key.vertices.push_back({Position(lips.vertices[i]) + Vec3{i == 3 ? opening : 0, 0, 0}});
        }
    }
    EXPECT_EQ(VertexCount(*WeldVertices(lips)), 5);
    EXPECT_EQ(VertexCount(*MergeCloseVerticesDefault(lips)), 5);
    EXPECT_EQ(VertexCount(*WeldVerticesKeepFaces(lips, TINY_EPSILON, 100)), 5);
}

TEST(Weld, SecondMap) {
    Object3D square = MakeSquare();
    SetSecondMap(square.vertices[3], {0, 0.5f});
    EXPECT_EQ(VertexCount(*WeldVertices(square)), 4);
    EXPECT_EQ(VertexCount(*WeldVerticesTwoMaps(square)), 5);
}

TEST(Weld, FacesThatCollapse) {
    Object3D square = MakeSquare();
    SetPosition(square.vertices[1], {0.001f, 0, 0}); // face 0 has lost an edge
    EXPECT_EQ(FaceCount(*WeldVertices(square)), 1);
    EXPECT_EQ(FaceCount(*WeldVerticesWithTolerances(square, 0.01f, 1)), 1);
    EXPECT_EQ(FaceCount(*WeldVerticesKeepFaces(square, 0.01f, 1)), 2);
    EXPECT_EQ(FaceCount(*ClusterVerticesOnGrid(square, 0.01f)), 2);
    EXPECT_EQ(WeldVerticesKeepFaces(Object3D(), 1, 1), nullptr);
}

// Each vertex lies within the tolerance of the one before it: a mesh with short edges must not fall
// together in a point.
TEST(Weld, FormsNoChains) {
    const Object3D chain =
        MakeMesh({{0, 0, 0}, {0.9f, 0, 0}, {1.8f, 0, 0}, {2.7f, 0, 0}}, {{0, 1, 2}});
    WeldRules rules;
    rules.distanceSquared = 1;
    EXPECT_EQ(FindWeldTargets(chain, rules), (std::vector<int>{0, 0, 2, 2}));

    Object3D sheet = MakeGrid(200);
    for (ObjectVertex& vertex : sheet.vertices) {
        SetPosition(vertex, Position(vertex) * 0.001f);
        vertex.u = vertex.v = 0;
    }
    const auto welded = WeldVertices(sheet);
    EXPECT_GT(VertexCount(*welded), 1000);
    EXPECT_NEAR(ObjectExtentAlongAxis(*welded, 0), ObjectExtentAlongAxis(sheet, 0), 0.0032f);
}

TEST(Weld, CarriesKeys) {
    Object3D square = MakeSquare();
    for (const float height : {1.0f, 2.0f}) {
        VertexKey& key = square.keys.emplace_back();
        for (const ObjectVertex& vertex : square.vertices) {
            key.vertices.push_back({Position(vertex) + Vec3{0, height, 0}, {}});
        }
    }
    const auto welded = WeldVerticesWithTolerances(square, 0.01f, 1);
    ASSERT_EQ(KeyCount(*welded), 2);
    for (int i = 0; i < VertexCount(*welded); i++) {
        EXPECT_EQ(welded->keys[1].vertices[i].position,
                  Position(welded->vertices[i]) + Vec3(0, 1, 0));
        ExpectNear(welded->keys[1].vertices[i].normal, {0, 1, 0});
    }
}

// The search by cells finds what a search through all vertices finds: vertices in small steps
// around lattice points, also negative ones, in groups, some of which only attract.
TEST(Weld, FindsFirstMatchThatStays) {
    std::mt19937 random(5);
    for (const float distance : {0.15f, 0.3f, 2.0f}) {
        Object3D object = MakeRandomMesh(1500, 500, 6, 4);
        WeldRules rules;
        rules.distanceSquared = distance * distance;
        rules.mapDistanceSquared = 0.5f;
        std::vector<char> looks;
        for (ObjectVertex& vertex : object.vertices) {
            vertex.x += RandomStep(random, 4, 0.1f) - 3;
            vertex.y += RandomStep(random, 4, 0.1f) - 3;
            vertex.u = RandomStep(random, 2, 1);
            rules.groups.push_back(static_cast<int>(random() % 2));
            looks.push_back(random() % 8 != 0);
        }
        const AxisOrder order = FindOrderAlongLongestAxis(object);
        ASSERT_EQ(order.vertices.size(), object.vertices.size());
        rules.order = &order;

        for (const std::vector<char>& looking : {std::vector<char>(), looks}) {
            rules.looks = looking;
            std::vector<int> expected(object.vertices.size());
            for (int i = 0; i < VertexCount(object); i++) {
                const int vertex = order.vertices[i];
                const auto matches = [&](int other) {
                    const Vec3 apart =
                        Position(object.vertices[vertex]) - Position(object.vertices[other]);
                    return expected[other] == other &&
                           Vec3LengthSquared(apart) < rules.distanceSquared &&
                           object.vertices[vertex].u == object.vertices[other].u &&
                           rules.groups[vertex] == rules.groups[other];
                };
                const auto end = order.vertices.begin() + i;
                const auto match = std::find_if(order.vertices.begin(), end, matches);
                const bool stays = match == end || (!looking.empty() && !looking[vertex]);
                expected[vertex] = stays ? vertex : *match;
            }
            EXPECT_EQ(FindWeldTargets(object, rules), expected);
        }
    }
}

// On several threads: a grid whose faces all have vertices of their own.
TEST(Weld, LargeMesh) {
    constexpr int cells = 100;
    const Object3D grid = MakeGrid(cells);
    Object3D split;
    AllocateVerticesAndFaces(split, 3 * FaceCount(grid), FaceCount(grid));
    for (int i = 0; i < FaceCount(grid); i++) {
        for (int corner = 0; corner < 3; corner++) {
            split.vertices[3 * i + corner] = grid.vertices[Corner(grid.faces[i], corner)];
        }
        SetFaceIndices(split.faces[i], 3 * i, 3 * i + 1, 3 * i + 2);
    }
    const auto welded = WeldVertices(split);
    EXPECT_EQ(VertexCount(*welded), VertexCount(grid));
    EXPECT_EQ(FaceCount(*welded), FaceCount(grid));

    BuildFaceNeighboursWelded(split);
    BuildFaceNeighbours(*welded);
    for (const Object3D* object : {&std::as_const(split), &std::as_const(*welded)}) {
        int openEdges = 0;
        for (const ObjectFace& face : object->faces) {
            openEdges += std::count(face.neighbour.begin(), face.neighbour.end(), -1);
        }
        EXPECT_EQ(openEdges, 4 * cells);
    }
}

TEST(Weld, PositionsThatAreNoNumbers) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    const float infinity = std::numeric_limits<float>::infinity();
    const Object3D object =
        MakeMesh({{nan, 0, 0}, {infinity, 0, 0}, {1e30f, 0, 0}, {0, 0, 0}, {0, 0, 0}, {nan, 0, 0}},
                 {{3, 4, 5}});
    EXPECT_EQ(VertexCount(*WeldVerticesKeepFaces(object, 0.001f, 1)), 5);
}

TEST(Cluster, CellsPerUnit) {
    struct Case {
        float x0, x1;
        int vertices;
    };
    for (const Case& c : {Case{0.0005f, -0.0005f, 1}, {0.001f, 0.0011f, 2}, {0.5f, 0.50001f, 1}}) {
        const Object3D object = MakeMesh({{c.x0, 0, 0}, {c.x1, 0, 0}}, {});
        EXPECT_EQ(VertexCount(*ClusterVerticesDefault(object)), c.vertices);
    }
    const Object3D grid = MakeGrid(8);
    EXPECT_EQ(VertexCount(*ClusterVerticesOnGrid(grid, 4)), 9); // larger than a unit
}
