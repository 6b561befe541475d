#include "engine/mesh/face_neighbours.h"

#include <gtest/gtest.h>

#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

int CountOpenEdges(const Object3D& object) {
    int open = 0;
    for (const ObjectFace& face : object.faces) {
        for (const int neighbour : face.neighbour) {
            open += neighbour < 0;
        }
    }
    return open;
}

bool UsesVertex(const ObjectFace& face, int vertex) {
    return face.n0 == vertex || face.n1 == vertex || face.n2 == vertex;
}

} // namespace

TEST(FaceNeighbours, SharedVertices) {
    struct Case {
        std::vector<FaceNeighbours> corners, neighbours;
        int acrossEdge12; // of face 0, by a search that minds the direction
    };
    for (const Case& c : {
             Case{{{0, 1, 2}, {2, 1, 3}}, {{-1, 1, -1}, {0, -1, -1}}, 1},
             Case{{{0, 1, 2}, {1, 2, 3}}, {{-1, 1, -1}, {0, -1, -1}}, -1},
             Case{{{2, 0, 1}, {1, 0, 3}, {0, 1, 4}}, {{-1, 1, -1}, {0, -1, -1}, {0, -1, -1}}, 1},
         }) {
        Object3D object = MakeMesh(std::vector<Vec3>(5), c.corners);
        BuildFaceNeighbours(object);
        for (size_t i = 0; i < c.neighbours.size(); i++) {
            EXPECT_EQ(object.faces[i].neighbour, c.neighbours[i]);
        }
        EXPECT_EQ(FindNeighbourFaceEdge12(object, 0), c.acrossEdge12);
    }
}

// The sides of the cube share no vertices: only the welded builder sees across.
TEST(FaceNeighbours, OpenEdgesOfCube) {
    struct Case {
        void (*build)(Object3D&);
        int openEdges;
    };
    for (const Case& c : {Case{BuildFaceNeighbours, 24}, Case{BuildFaceNeighboursWelded, 0}}) {
        Object3D cube = MakeSplitCube();
        cube.faces[3].index = 42; // a tile number, which must survive
        c.build(cube);
        EXPECT_EQ(CountOpenEdges(cube), c.openEdges);
        EXPECT_EQ(cube.faces[3].index, 42);
    }
}

// Edges with many faces, faces that use a vertex twice, both directions.
TEST(FaceNeighbours, AgreeWithSearches) {
    Object3D object = MakeRandomMesh(12, 80, 3, 1);
    const std::vector<FaceNeighbours> found = FindNeighbourFaces(object);
    BuildFaceNeighbours(object);
    for (int i = 0; i < FaceCount(object); i++) {
        EXPECT_EQ(found[i], (FaceNeighbours{FindNeighbourFaceEdge01(object, i),
                                            FindNeighbourFaceEdge12(object, i),
                                            FindNeighbourFaceEdge20(object, i)}));
        for (int edge = 0; edge < 3; edge++) {
            int first = 0;
            while (first < FaceCount(object) &&
                   (first == i || !UsesVertex(object.faces[first], Corner(object.faces[i], edge)) ||
                    !UsesVertex(object.faces[first], Corner(object.faces[i], (edge + 1) % 3)))) {
                first++;
            }
            EXPECT_EQ(object.faces[i].neighbour[edge], first == FaceCount(object) ? -1 : first);
        }
    }
}

// A wall stands on the middle of a floor: the floor's halves belong together.
TEST(FaceNeighbours, ByNormal) {
    Object3D object = MakeMesh({{0, 0, 0}, {0, 0, 1}, {-1, 0, 0}, {1, 0, 0}, {0, 1, 0}},
                               {{1, 0, 4}, {0, 1, 2}, {1, 0, 3}});
    ComputeVertexNormals(object);
    BuildFaceNeighboursByNormal(object, 0.8f);
    EXPECT_EQ(object.faces[0].neighbour[0], -1);
    EXPECT_EQ(object.faces[1].neighbour[0], 2);
    EXPECT_EQ(object.faces[2].neighbour[0], 1);
}

TEST(FaceNeighbours, SearchesByPositionAndRange) {
    const Object3D cube = MakeSplitCube();
    for (int i = 0; i < FaceCount(cube); i++) {
        const FaceNeighbours byPosition = {FindNeighbourFaceByPosition01(cube, i),
                                           FindNeighbourFaceByPosition12(cube, i),
                                           FindNeighbourFaceByPosition20(cube, i)};
        const FaceNeighbours inRange = {FindNeighbourFaceInRange01(cube, i, 0, FaceCount(cube)),
                                        FindNeighbourFaceInRange12(cube, i, 0, FaceCount(cube)),
                                        FindNeighbourFaceInRange20(cube, i, 0, FaceCount(cube))};
        EXPECT_EQ(byPosition, inRange);
        for (const int neighbour : byPosition) {
            EXPECT_GE(neighbour, 0);
        }
    }
    EXPECT_EQ(FindNeighbourFaceInRange12(cube, 0, 0, 1), -1);
}

// Three faces at one edge, two of them in the same direction, and a face without area.
TEST(FaceNeighbours, SharedEdgesHoldEverySideOnce) {
    const std::vector<std::array<int, 3>> corners = {{0, 0, 1}, {0, 1, 2}, {0, 1, 3}, {1, 0, 4}};
    const std::vector<SharedEdge> edges = FindSharedEdges(corners, 5);
    ASSERT_EQ(edges.size(), 8);
    EXPECT_EQ(edges[0].face, 1);
    EXPECT_EQ(edges[0].edge, 0);
    EXPECT_EQ(edges[0].otherFace, 3);
    EXPECT_EQ(edges[3].face, 2);
    EXPECT_EQ(edges[3].edge, 0);
    EXPECT_EQ(edges[3].otherFace, -1);
}
