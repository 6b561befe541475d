#include "engine/geometry/boundary_loops.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/geometry/tests/junction_fixtures.h"

TEST(BoundaryLoops, FindsClosedRowsOfMarkedEdges) {
    const Cup left{{-3, 0, 0}, {-3, 2, 0}}, right{{3, 0, 0}, {3, 2, 0}, 8};
    Object3D gap = MakeCup(left);
    gap.vertices[15].keyFlag = 0;
    Object3D unmarked = MakeCups(left, right);
    for (ObjectVertex& vertex : unmarked.vertices) {
        vertex.keyFlag = vertex.x < 0 ? vertex.keyFlag : 0;
    }
    Object3D box;
    CreateBoxMesh(box, 1, 1, 1); // its sides share no vertices, yet it is closed
    for (ObjectVertex& vertex : box.vertices) {
        vertex.keyFlag = 1;
    }
    struct Case {
        const char* name;
        Object3D object;
        std::vector<size_t> points;
    };
    Case cases[] = {{"one", MakeCup(left), {12}},
                    {"two", MakeCups(left, right), {12, 8}},
                    {"a point left out", std::move(gap), {}},
                    {"one unmarked", std::move(unmarked), {12}},
                    {"closed", std::move(box), {}},
                    {"nothing", {}, {}}};
    for (Case& c : cases) {
        std::vector<size_t> points;
        for (const BoundaryLoop& loop : FindBoundaryLoops(c.object)) {
            points.push_back(loop.points.size());
        }
        EXPECT_EQ(points, c.points) << c.name;
    }
}

// The loop runs so that new faces along it turn like the object's; with the status 0 the other way.
TEST(BoundaryLoops, DirectionAndNormalsFollowTheStatus) {
    for (const int status : {0, 1}) {
        Object3D cup = MakeCup({{5, 0, 0}, {5, 2, 0}});
        cup.status = status;
        const std::vector<BoundaryLoop> loops = FindBoundaryLoops(cup);
        ASSERT_EQ(loops.size(), 1u);
        const Vec3 centre = LoopCentroid(loops[0]);
        EXPECT_NEAR(Vec3Length(centre - Vec3{5, 2, 0}), 0, 1e-5);
        const Vec3 out = loops[0].points[0] - centre;
        EXPECT_EQ(Vec3Dot(loops[0].normals[0], out) > 0, status == 0);
        TransformObjectVertices(cup);
        const auto isSideOfFace = [&](const Vec3& from, const Vec3& to) {
            return std::any_of(cup.faces.begin(), cup.faces.end(), [&](const ObjectFace& face) {
                const auto [p0, p1, p2] = FaceCalcCorners(cup, face);
                return (p0 == from && p1 == to) || (p1 == from && p2 == to) ||
                       (p2 == from && p0 == to);
            });
        };
        const std::vector<Vec3>& points = loops[0].points;
        EXPECT_EQ(isSideOfFace(points[0], points[1]), status == 0);
        EXPECT_EQ(isSideOfFace(points[1], points[0]), status != 0);
    }
}

// Two corners of a grid touch at one point, where four open edges meet.
TEST(BoundaryLoops, TouchingLoopsStayApart) {
    Object3D object;
    AllocateVerticesAndFaces(object, 7, 4);
    const Vec3 positions[] = {{0, 0, 0},  {1, 0, 0},   {1, 0, 1}, {0, 0, 1},
                              {-1, 0, 0}, {-1, 0, -1}, {0, 0, -1}};
    for (int i = 0; i < 7; i++) {
        SetPosition(object.vertices[i], positions[i]);
        object.vertices[i].keyFlag = 1;
    }
    SetFaceIndices(object.faces[0], 0, 1, 2);
    SetFaceIndices(object.faces[1], 0, 2, 3);
    SetFaceIndices(object.faces[2], 0, 4, 5);
    SetFaceIndices(object.faces[3], 0, 5, 6);
    const std::vector<BoundaryLoop> loops = FindBoundaryLoops(object);
    ASSERT_EQ(loops.size(), 2u);
    EXPECT_EQ(loops[0].points.size(), 4u);
    EXPECT_EQ(loops[1].points.size(), 4u);
}
