#include <set>

#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/modelling/border_flattening.h"
#include "engine/modeller/modelling/extrusion.h"
#include "engine/modeller/modelling/quick_nurbs.h"
#include "engine/modeller/modelling/raccordable_edges.h"
#include "engine/modeller/modelling/thickness.h"
#include "engine/modeller/modelling/unseen_faces.h"
#include "engine/shapes/primitives.h"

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

TEST(QuickNurbs, RoundsKeysAsTheShape) {
    Object3D cube = MakeSplitCube();
    VertexKey& key = cube.keys.emplace_back();
    for (const ObjectVertex& vertex : cube.vertices) {
        key.vertices.push_back({Position(vertex) * 2, vertex.normal});
    }
    const auto rounded = QuickNurbsSmooth(cube, NurbsDivision::Nine);
    ASSERT_EQ(KeyCount(*rounded), 1);
    ASSERT_EQ(rounded->keys[0].vertices.size(), rounded->vertices.size());
    for (int i = 0; i < VertexCount(*rounded); i++) {
        const Vec3 place = rounded->keys[0].vertices[i].position;
        EXPECT_LT(Vec3Length(place - Position(rounded->vertices[i]) * 2), 1e-4f);
    }
}

// So that figures don't tear between their bones.
TEST(QuickNurbs, NewVerticesFollowTheBonesOfTheirFace) {
    Object3D cube = MakeSplitCube();
    for (ObjectVertex& vertex : cube.vertices) {
        vertex.bones = {static_cast<uint16_t>(vertex.x > 0 ? 1 : 0)};
        vertex.weights = {1};
    }
    for (const NurbsDivision division : {NurbsDivision::Four, NurbsDivision::Nine}) {
        const auto rounded = QuickNurbsSmooth(cube, division);
        const float side = VertexBounds(*rounded).max.x;
        for (const ObjectVertex& vertex : rounded->vertices) {
            const float ofSecond = vertex.bones[0] == 1 ? vertex.weights[0] : 1 - vertex.weights[0];
            EXPECT_NEAR(ofSecond, (vertex.x / side + 1) / 2, 0.2f);
        }
    }
}

TEST(QuickNurbs, RoundsClosedMeshesAndHoldsBorders) {
    for (const auto& [division, parts] :
         {std::pair(NurbsDivision::Four, 4), {NurbsDivision::Nine, 9}}) {
        const auto cube = QuickNurbsSmooth(MakeSplitCube(), division);
        ASSERT_NE(cube, nullptr);
        EXPECT_EQ(FaceCount(*cube), 12 * parts);
        EXPECT_TRUE(IsClosed(*cube));
        EXPECT_EQ(CountSelected(*cube), VertexCount(*cube)) << "none is held";
        const ObjectBounds bounds = VertexBounds(*cube);
        ExpectNear(bounds.max, Vec3{1, 1, 1} * bounds.max.x, 1e-4f);
        ExpectNear(bounds.min, Vec3{-1, -1, -1} * bounds.max.x, 1e-4f);
        EXPECT_LT(ObjectRadius(*cube), 1.4f * bounds.max.x) << "its corners are round";
        EXPECT_GT(std::abs(EnclosedVolume(*cube)), 0.75 * 8) << "it has not shrunk";

        const auto sheet = QuickNurbsSmooth(MakeGrid(1), division);
        ASSERT_NE(sheet, nullptr);
        EXPECT_FLOAT_EQ(ObjectExtentAlongAxis(*sheet, 0), 1);
        EXPECT_FLOAT_EQ(ObjectExtentAlongAxis(*sheet, 2), 1);
    }
    EXPECT_EQ(QuickNurbsSmooth({}, NurbsDivision::Nine), nullptr);
}

// Recorded lines and scripts rely on the smaller bodies that don't follow the curve.
TEST(QuickNurbs, OnlyBodiesThatFollowTheCurveKeepTheirSize) {
    Object3D cube;
    CreateBoxMesh(cube, 3, 3, 3);
    EXPECT_NEAR(std::abs(EnclosedVolume(*QuickNurbsSmooth(cube, NurbsDivision::Nine, false))), 5.78,
                0.01);

    Object3D board;
    CreateBoxMesh(board, 3, 0.3f, 3);
    for (const NurbsDivision division : {NurbsDivision::Four, NurbsDivision::Nine}) {
        EXPECT_GT(std::abs(EnclosedVolume(*QuickNurbsSmooth(board, division))), 0.75 * 2.7);
    }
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

TEST(Extrusion, GlassStaysGlass) {
    for (const bool byEdges : {false, true}) {
        Object3D cube = WithNormals(MakeSplitCube());
        for (ObjectFace& face : cube.faces) {
            face.ref = 1;
        }
        cube.faces[0].mark = 1;
        cube.vertices[cube.faces[0].n0].keyFlag = cube.vertices[cube.faces[0].n1].keyFlag = 1;
        byEdges ? (void)ExtrudeEdges(cube) : ExtrudeFaces(cube);
        EXPECT_GT(FaceCount(cube), 12);
        EXPECT_TRUE(std::ranges::all_of(cube.faces, &ObjectFace::ref));
    }
}

TEST(Extrusion, AnEdgeGetsOneStrip) {
    Object3D grid = WithNormals(MakeGrid(2));
    EXPECT_FALSE(ExtrudeEdges(grid));
    grid.vertices[3].keyFlag = grid.vertices[4].keyFlag = 1; // an edge inside
    EXPECT_TRUE(ExtrudeEdges(grid));
    EXPECT_EQ(FaceCount(grid), 8 + 2);
    EXPECT_EQ(CountSelected(grid), 2);

    Object3D cube = WithNormals(MakeSplitCube()); // its sides have vertices of their own
    for (ObjectVertex& vertex : cube.vertices) {
        vertex.keyFlag = vertex.x > 0 && vertex.y > 0 ? 1 : 0;
    }
    EXPECT_TRUE(ExtrudeEdges(cube));
    EXPECT_EQ(FaceCount(cube), 12 + 2);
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

// A cube, and one without its lid: their walls stay apart, and are as thick at the edges as
// between.
TEST(Thickness, WallsOfABoxAreEven) {
    Object3D cube = WithNormals(MakeSplitCube());
    cube.keys = {{"WIDE", std::vector<KeyVertex>(cube.vertices.size())}};
    for (int i = 0; i < VertexCount(cube); i++) {
        const auto [x, y, z] = Position(cube.vertices[i]);
        cube.keys[0].vertices[i].position = {2 * x, y, z};
    }
    for (const int faceCount : {12, 10}) {
        cube.faces.resize(faceCount);
        const auto body = AddThickness(cube, 2);
        ASSERT_NE(body, nullptr);
        EXPECT_TRUE(IsClosed(*body));
        const float wall = 0.2f * 2 * 2; // of the way across
        std::set<float> places, keyPlaces;
        for (int i = 0; i < VertexCount(*body); i++) {
            places.insert(std::abs(body->vertices[i].x));
            keyPlaces.insert(std::abs(body->keys[0].vertices[i].position.x));
        }
        EXPECT_NEAR(std::abs(*places.begin() - *places.rbegin()), wall, 0.01f * wall);
        EXPECT_NEAR(std::abs(*keyPlaces.begin() - *keyPlaces.rbegin()), wall, 0.01f * wall);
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
    EXPECT_FALSE(VolumThickness(sheet, {.axis = 0})); // along the sheet
    Object3D cube = WithNormals(MakeSplitCube());
    EXPECT_FALSE(VolumThickness(cube, {}));
    EXPECT_EQ(FaceCount(cube), 12);
}

TEST(Thickness, ADomeBecomesALens) {
    Object3D dome = MakeGrid(8);
    for (const int axis : {0, 1, 2}) {
        EXPECT_EQ(CompleteThickness(dome, axis, false), nullptr); // it is still flat
    }
    for (ObjectVertex& vertex : dome.vertices) {
        vertex.y = vertex.x * (8 - vertex.x) * vertex.z * (8 - vertex.z) / 128;
    }
    ComputeVertexNormals(dome);
    const auto lens = CompleteThickness(dome, 1, false);
    ASSERT_NE(lens, nullptr);
    EXPECT_TRUE(IsClosed(*lens));
    EXPECT_LT(MinVertexY(*lens), -1);
    EXPECT_FLOAT_EQ(MaxVertexY(*lens), 2);
}

TEST(BorderFlattening, TheBorderGoesToOneSide) {
    for (const float fraction : {1.0f, 0.5f}) {
        Object3D sheet = MakeGrid(8);
        for (ObjectVertex& vertex : sheet.vertices) {
            vertex.y = vertex.x * 0.25f;
        }
        ComputeVertexNormals(sheet);
        ASSERT_TRUE(FlattenEdges(sheet, {.fraction = fraction}));
        EXPECT_EQ(CountSelected(sheet), 32);
        float least = 9, most = -9;
        for (const ObjectVertex& vertex : sheet.vertices) {
            least = vertex.keyFlag != 0 ? std::min(least, vertex.y) : least;
            most = vertex.keyFlag != 0 ? std::max(most, vertex.y) : most;
        }
        EXPECT_FLOAT_EQ(most - least, 2 * (1 - fraction));
    }
    Object3D cube = WithNormals(MakeSplitCube());
    EXPECT_FALSE(FlattenEdges(cube, {}));
    Object3D openCube = MakeSplitCube(); // no axis is the thinnest
    openCube.faces.pop_back();
    ComputeVertexNormals(openCube);
    EXPECT_TRUE(FlattenEdges(openCube, {}));
    EXPECT_FLOAT_EQ(ObjectExtentAlongAxis(openCube, 0), ObjectExtentAlongAxis(openCube, 1));
    EXPECT_GT(CountSelected(openCube), 0);
}

TEST(FlattenEdges, EndsForSmallThingsFarAway) {
    constexpr float smallestStep = 1 / 1024.0f, farAway = 16000;
    Object3D sheet = MakeGrid(4);
    for (ObjectVertex& vertex : sheet.vertices) {
        SetPosition(vertex, Position(vertex) * smallestStep + Vec3{farAway, 0, farAway});
    }
    ComputeVertexNormals(sheet);
    EXPECT_TRUE(FlattenEdges(sheet, {}));
}

TEST(RaccordableEdges, CopiesOfATerrainFitSideBySide) {
    Object3D terrain = MakeGrid(10);
    for (ObjectVertex& vertex : terrain.vertices) {
        vertex.y = std::sin(vertex.x) + std::cos(vertex.z * 2);
    }
    ComputeVertexNormals(terrain);
    const float up = terrain.faces[0].normal.y;
    ASSERT_EQ(MakeEdgesRaccordable(terrain), nullptr);
    const ObjectBounds box = VertexBounds(terrain);
    const Vec3 size = box.max - box.min;
    EXPECT_GT(size.x, 10.5f);
    EXPECT_GT(size.z, 10.5f);
    // Every point at the low side has its double at the high one, and all faces turn one way.
    for (const ObjectVertex& vertex : terrain.vertices) {
        for (const Vec3& step : {Vec3{size.x, 0, 0}, Vec3{0, 0, size.z}}) {
            const Vec3 wanted = Position(vertex) + step;
            if (wanted.x < box.max.x + 0.01f && wanted.z < box.max.z + 0.01f) {
                EXPECT_TRUE(std::ranges::any_of(terrain.vertices, [&](const ObjectVertex& other) {
                    return Vec3Length(Position(other) - wanted) < 0.001f;
                })) << FormatVec3Plain(wanted);
            }
        }
    }
    double area = 0;
    for (const ObjectFace& face : terrain.faces) {
        EXPECT_GT(face.normal.y * up, 0);
        const auto [p0, p1, p2] = FaceCorners(terrain, face);
        area += std::abs(Cross(p1 - p0, p2 - p0).y) / 2;
    }
    EXPECT_NEAR(area, size.x * size.z, 0.01);

    Object3D holed = MakeGrid(10);
    std::erase_if(holed.faces, [&](const ObjectFace& face) {
        const auto [p0, p1, p2] = FaceCorners(holed, face);
        return Vec3Length((p0 + p1 + p2) * (1 / 3.0f) - Vec3{5, 0, 5}) < 1.5f;
    });
    ComputeVertexNormals(holed);
    const auto before = DuplicateObject3D(holed);
    ASSERT_EQ(MakeEdgesRaccordable(holed), nullptr);
    for (int i = 0; i < VertexCount(*before); i++) {
        ExpectNear(Position(holed.vertices[i]), Position(before->vertices[i]));
    }

    Object3D cube = WithNormals(MakeSplitCube());
    EXPECT_NE(MakeEdgesRaccordable(cube), nullptr);
    EXPECT_EQ(FaceCount(cube), 12);
}

// A small cube inside a large one.
TEST(UnseenFaces, WhatLiesInsideIsFound) {
    Object3D cubes = MakeSplitCube();
    const auto inner = DuplicateObject3D(cubes);
    for (ObjectVertex& vertex : inner->vertices) {
        SetPosition(vertex, Position(vertex) * 0.5f);
    }
    MergeObjectInto(cubes, inner.get());
    ComputeVertexNormals(cubes);

    MarkExteriorFaces(cubes, EnclosedVolume(cubes) > 0 ? 1 : -1);
    for (int i = 0; i < 24; i++) {
        EXPECT_EQ(cubes.faces[i].mark, i < 12 ? 1 : 0) << i;
        cubes.faces[i].mark = 0;
    }
    EXPECT_TRUE(DeleteUnseenFaces(cubes, ViewsFromEverywhere(), 0));
    EXPECT_EQ(FaceCount(cubes), 12);
    EXPECT_FALSE(DeleteUnseenFaces(cubes, ViewsFromEverywhere(), 0));
}
