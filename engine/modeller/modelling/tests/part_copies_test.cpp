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
    EXPECT_TRUE(RemoveDanglingFaces(cube));
    EXPECT_EQ(FaceCount(cube), 12);
    EXPECT_EQ(VertexCount(cube), first);
}

// A cube without its lid and floor, cut in two: the bridge closes the gap between the halves.
TEST(PartCopies, BridgesJoinBorders) {
    // Two open boxes, one over the other, whose rims face each other.
    const auto makeCup = [](float floor, float rim) {
        std::vector<Vec3> places;
        for (const float y : {floor, rim}) {
            places.insert(places.end(), {{0, y, 0}, {1, y, 0}, {1, y, 1}, {0, y, 1}});
        }
        std::vector<std::array<int, 3>> faces = {{0, 1, 2}, {0, 2, 3}};
        for (int i = 0; i < 4; i++) {
            const int next = (i + 1) % 4;
            faces.push_back({next, i, i + 4});
            faces.push_back({next, i + 4, next + 4});
        }
        return MakeMesh(places, faces);
    };
    Object3D cups = makeCup(0, 1), upper = makeCup(3, 2);
    InvertFaceOrientation(upper, false);
    MergeObjectInto(cups, &upper);
    ComputeVertexNormals(cups);
    EXPECT_EQ(BridgeSelectedBorderChains(cups), nullptr);
    for (ObjectVertex& vertex : cups.vertices) {
        vertex.keyFlag = vertex.y == 1 || vertex.y == 2 ? 1 : 0;
    }
    const std::unique_ptr<Object3D> bridge = BridgeSelectedBorderChains(cups);
    ASSERT_NE(bridge, nullptr);
    EXPECT_EQ(FaceCount(*bridge), 8);
    EXPECT_FALSE(IsClosed(cups));
    MergeObjectInto(cups, bridge.get());
    EXPECT_TRUE(IsClosed(cups));
}
