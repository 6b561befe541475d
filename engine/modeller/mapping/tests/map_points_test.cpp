#include "engine/modeller/mapping/map_points.h"

#include <gtest/gtest.h>

#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

// A square of two faces whose map is its place.
Object3D Square() {
    Object3D square =
        MakeMesh({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2}, {0, 2, 3}});
    for (ObjectVertex& vertex : square.vertices) {
        vertex.u = vertex.x;
        vertex.v = vertex.y;
        vertex.keyFlag = 1;
    }
    for (ObjectFace& face : square.faces) {
        face.mark = 1;
        face.normal = {0, 0, 1};
    }
    return square;
}

} // namespace

TEST(MapPoints, EditsAreMadeOfTheSavedMap) {
    Object3D square = Square();
    const std::vector<Vec2> saved = SaveMap(square);
    for (int i = 0; i < 3; i++) { // frames of a drag
        RotateMapPoints(square, saved, {0.5f, 0.5f}, rightAngleRadians);
    }
    EXPECT_NEAR(square.vertices[0].u, 1, 1e-5f);
    EXPECT_NEAR(square.vertices[0].v, 0, 1e-5f);
    ScaleMapPoints(square, saved, {1, 1}, {0.5f, 2});
    EXPECT_EQ(BoxOfMapPoints(square)->least, (Vec2{0.5f, -1}));
    MoveMapPoints(square, saved, {0.25f, 0});
    EXPECT_EQ(MeanOfMapPoints(square), (Vec2{0.75f, 0.5f}));
}

TEST(MapPoints, AlignsToTexelsAndKeepsTheirParts) {
    Object3D square = Square();
    SetMapPoints(square, {0.51f, -0.25f});
    AlignMapPoints(square, 256, 256, 8);
    EXPECT_NEAR(square.vertices[0].u, 0.5021875f, 1e-6f);
    EXPECT_EQ(square.vertices[0].v, -0.25f);
}

// Flat objects have no size on one axis.
TEST(MapPoints, MappersGiveNumbers) {
    for (const bool isFlat : {true, false}) {
        for (const Vec3& view : {Vec3{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}) {
            Object3D square = Square();
            square.vertices[2].z = isFlat ? 0 : 1.0f;
            MapPointsCylindrical(square, view);
            EXPECT_TRUE(std::isfinite(MeanOfMapPoints(square)->x + MeanOfMapPoints(square)->y));
            MapPointsPlanarAlong(square, view);
            EXPECT_TRUE(std::isfinite(MeanOfMapPoints(square)->x + MeanOfMapPoints(square)->y));
        }
    }
    Object3D square = Square();
    SetMapPoints(square, {});
    MapPointsPlanar(square);
    EXPECT_EQ(square.vertices[2].u, 1);
    EXPECT_EQ(square.vertices[2].v, 1);
}

TEST(MapPoints, DetachedPointsLeaveOtherFacesAlone) {
    Object3D square = Square();
    square.faces[1].mark = 0;
    DetachMapPoints(square);
    EXPECT_EQ(square.vertices.size(), 6u);
    MoveMapPoints(square, SaveMap(square), {5, 0});
    EXPECT_GT(square.vertices[square.faces[0].n0].u, 4);
    EXPECT_LT(square.vertices[square.faces[1].n0].u, 4);
}
