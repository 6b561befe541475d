#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/modelling/extrusion.h"
#include "engine/modeller/modelling/quick_nurbs.h"
#include "engine/modeller/modelling/thickness.h"

namespace {

Object3D WithNormals(Object3D object) {
    ComputeVertexNormals(object);
    return object;
}

int CountSelected(const Object3D& object) {
    return static_cast<int>(std::ranges::count_if(
        object.vertices, [](const ObjectVertex& vertex) { return vertex.keyFlag != 0; }));
}

} // namespace

TEST(QuickNurbs, RoundsClosedMeshesAndHoldsBorders) {
    for (const auto& [division, parts] :
         {std::pair(NurbsDivision::Four, 4), {NurbsDivision::Nine, 9}}) {
        const auto cube = QuickNurbsSmooth(MakeSplitCube(), division);
        ASSERT_NE(cube, nullptr);
        EXPECT_EQ(FaceCount(*cube), 12 * parts);
        EXPECT_TRUE(IsClosed(*cube));
        EXPECT_LT(std::abs(EnclosedVolume(*cube)), 8);
        EXPECT_GT(std::abs(EnclosedVolume(*cube)), 0.1);

        const auto sheet = QuickNurbsSmooth(MakeGrid(1), division);
        ASSERT_NE(sheet, nullptr);
        EXPECT_FLOAT_EQ(ObjectExtentAlongAxis(*sheet, 0), 1);
        EXPECT_FLOAT_EQ(ObjectExtentAlongAxis(*sheet, 2), 1);
    }
    EXPECT_EQ(QuickNurbsSmooth({}, NurbsDivision::Nine), nullptr);
}

TEST(Extrusion, WallsCloseTheGapWhenTheCopyIsPulledOut) {
    Object3D cube = WithNormals(MakeSplitCube());
    cube.faces[0].mark = cube.faces[1].mark = 1;
    cube.keys = {{"KEY", std::vector<KeyVertex>(cube.vertices.size())}};
    const Vec3 normal = cube.faces[0].normal;
    const double volume = EnclosedVolume(cube);
    ExtrudeFaces(cube);
    EXPECT_EQ(FaceCount(cube), 12 + 8);
    EXPECT_EQ(CountSelected(cube), 4 + 8);
    EXPECT_EQ(cube.keys[0].vertices.size(), cube.vertices.size());
    for (ObjectVertex& vertex : cube.vertices) {
        if (vertex.keyFlag != 0) {
            SetPosition(vertex, Position(vertex) + normal);
        }
    }
    EXPECT_TRUE(IsClosed(cube));
    EXPECT_NEAR(std::abs(EnclosedVolume(cube)), std::abs(volume) + 4, 1e-4);
}

TEST(Extrusion, AnEdgeGetsOneStrip) {
    Object3D grid = WithNormals(MakeGrid(2));
    EXPECT_FALSE(ExtrudeEdges(grid));
    grid.vertices[3].keyFlag = grid.vertices[4].keyFlag = 1; // an edge inside
    EXPECT_TRUE(ExtrudeEdges(grid));
    EXPECT_EQ(FaceCount(grid), 8 + 2);
    EXPECT_EQ(CountSelected(grid), 2);
}

TEST(Thickness, ASheetBecomesAClosedBody) {
    for (const float size : {0.001f, 1.0f}) {
        Object3D sheet = MakeGrid(1);
        for (ObjectVertex& vertex : sheet.vertices) {
            SetPosition(vertex, Position(vertex) * size);
        }
        ComputeVertexNormals(sheet);
        const auto body = AddThickness(sheet, 2);
        ASSERT_NE(body, nullptr);
        EXPECT_EQ(FaceCount(*body), 2 + 2 + 8);
        for (ObjectVertex& vertex : body->vertices) {
            SetPosition(vertex, Position(vertex) * (1 / size));
        }
        EXPECT_TRUE(IsClosed(*body));
        EXPECT_NEAR(EnclosedVolume(*body), -2, 1e-3); // inside out
    }
}

TEST(Thickness, ARoundBackHangsOnTheBorder) {
    Object3D sheet = WithNormals(MakeGrid(8));
    const float up = sheet.vertices[0].normal.y;
    for (const bool isCapped : {false, true}) {
        const auto copy = DuplicateObject3D(sheet);
        Object3D& body = *copy;
        ASSERT_TRUE(VolumThickness(body, {.axis = 1, .isCapped = isCapped}));
        EXPECT_EQ(FaceCount(body), 2 * FaceCount(sheet));
        EXPECT_EQ(CountSelected(body), 49);
        EXPECT_TRUE(IsClosed(body));
        EXPECT_GT(ObjectExtentAlongAxis(body, 1), 1);
        EXPECT_LT((MaxVertexY(body) + MinVertexY(body)) * up, 0);
    }
    Object3D cube = WithNormals(MakeSplitCube());
    EXPECT_FALSE(VolumThickness(cube, {}));
    EXPECT_EQ(FaceCount(cube), 12);
}
