#include "engine/modeller/modelling/part_copies.h"

#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

int CountSelectedVertices(const Object3D& mesh) {
    return static_cast<int>(std::ranges::count_if(
        mesh.vertices, [](const ObjectVertex& vertex) { return vertex.keyFlag != 0; }));
}

int CountSelectedFaces(const Object3D& mesh) {
    return static_cast<int>(
        std::ranges::count_if(mesh.faces, [](const ObjectFace& face) { return face.mark != 0; }));
}

} // namespace

// A grid of 4 x 4 squares with its middle row of 5 vertices selected, or its first 2 faces.
TEST(PartCopies, AddWhatTheyCopy) {
    struct Case {
        const char* name;
        bool (*edit)(Object3D&);
        int vertices, faces, selectedVertices, selectedFaces;
    };
    for (const Case& c : {
             Case{"duplicate vertices", DuplicateSelectedVertices, 30, 32, 5, 2},
             Case{"double vertices", DoubleSelectedVertices, 30, 32, 5, 8},
             Case{"duplicate faces", DuplicateSelectedFaces, 29, 34, 4, 2},
             Case{"double faces", DoubleSelectedFaces, 29, 34, 4, 2},
         }) {
        SCOPED_TRACE(c.name);
        Object3D grid = MakeGrid(4);
        ComputeVertexNormals(grid);
        EXPECT_FALSE(c.edit(grid));
        Vec3 middle;
        for (const ObjectVertex& vertex : grid.vertices) {
            middle += Position(vertex) * (1.0f / 25);
        }
        for (ObjectVertex& vertex : grid.vertices) {
            vertex.keyFlag = std::abs(vertex.x - middle.x) < 0.01f ? 1 : 0;
        }
        grid.faces[0].mark = grid.faces[1].mark = 1;
        const Vec3 normal = grid.faces[0].normal;
        ASSERT_TRUE(c.edit(grid));
        EXPECT_EQ(VertexCount(grid), c.vertices);
        EXPECT_EQ(FaceCount(grid), c.faces);
        EXPECT_EQ(CountSelectedVertices(grid), c.selectedVertices);
        EXPECT_EQ(CountSelectedFaces(grid), c.selectedFaces);
        const bool isTurned = c.edit == DoubleSelectedFaces;
        ExpectNear(grid.faces.back().normal, isTurned ? -normal : normal);
    }
}

TEST(PartCopies, PartFacesFromEachOther) {
    Object3D grid = MakeGrid(2);
    for (ObjectVertex& vertex : grid.vertices) {
        vertex.keyFlag = 1;
    }
    ASSERT_TRUE(DispatchSelectedVertices(grid));
    EXPECT_EQ(VertexCount(grid), 3 * FaceCount(grid));

    Object3D other = MakeGrid(2);
    EXPECT_FALSE(DetachFullySelectedFaces(other));
    for (const int vertex : {other.faces[0].n0, other.faces[0].n1, other.faces[0].n2}) {
        other.vertices[vertex].keyFlag = 1;
    }
    const int before = VertexCount(other);
    ASSERT_TRUE(DetachFullySelectedFaces(other));
    EXPECT_EQ(CountSelectedFaces(other), 1);
    EXPECT_EQ(CountSelectedVertices(other), 3);
    EXPECT_GT(VertexCount(other), before);
}

TEST(PartCopies, DanglingFacesGoUntilNoneIsLeft) {
    Object3D cube = MakeSplitCube();
    EXPECT_FALSE(RemoveDanglingFaces(cube));
    const int first = VertexCount(cube);
    for (const float x : {5.0f, 6.0f, 7.0f}) {
        SetPosition(cube.vertices.emplace_back(), {x, x * x, 0});
    }
    SetFaceIndices(cube.faces.emplace_back(), first, first + 1, first + 2);
    cube.booleanSource = DuplicateObject3D(cube);
    EXPECT_TRUE(RemoveDanglingFaces(cube));
    EXPECT_EQ(cube.booleanSource, nullptr);
    EXPECT_EQ(FaceCount(cube), 12);
    EXPECT_EQ(VertexCount(cube), first);
}

// Two squares with a gap between them.
TEST(PartCopies, BridgesJoinBorders) {
    Object3D squares = MakeMesh(
        {{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}, {2, 0, 0}, {3, 0, 0}, {3, 0, 1}, {2, 0, 1}},
        {{0, 1, 2}, {0, 2, 3}, {4, 5, 6}, {4, 6, 7}});
    ComputeVertexNormals(squares);
    EXPECT_EQ(BridgeSelectedBorderChains(squares), nullptr);
    for (const int vertex : {1, 2, 4, 7}) {
        squares.vertices[vertex].keyFlag = 1;
    }
    const std::unique_ptr<Object3D> bridge = BridgeSelectedBorderChains(squares);
    ASSERT_NE(bridge, nullptr);
    EXPECT_EQ(FaceCount(*bridge), 2);
    for (const ObjectFace& face : bridge->faces) {
        ExpectNear(face.normal, squares.faces[0].normal);
    }
}
