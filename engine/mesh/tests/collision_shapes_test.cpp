#include "engine/mesh/collision_shapes.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "engine/mesh/object_contact.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"

TEST(CollisionShapes, FirstFaceOwnsAnEdge) {
    Object3D object =
        MakeMesh({{0, 0, 0}, {3, 0, 0}, {0, 0, 3}, {3, 0, 3}}, {{0, 1, 2}, {2, 1, 3}});
    object.x = 10;
    ComputeFaceBoundingSpheres(object);
    for (int edge = 0; edge < 3; edge++) {
        EXPECT_TRUE(OwnsEdge(object.faces[0], edge));
        EXPECT_EQ(OwnsEdge(object.faces[1], edge), edge != 0);
    }
    EXPECT_EQ(object.edgeList.size(), 5u);
    EXPECT_FLOAT_EQ(object.faces[0].faceRadius, std::sqrt(5.0f));
    const FaceBox box = CollisionBox(object.faces[0]);
    ExpectNear(box.centre, {11, 0, 1});
    ExpectNear(box.halfSize, {2, 0, 2});
}

// Seams between the sides of a cube don't give an edge a second owner.
TEST(CollisionShapes, VerticesAtOnePlaceShareEdges) {
    Object3D cube = MakeSplitCube();
    ComputeFaceBoundingSpheres(cube);
    EXPECT_EQ(cube.edgeList.size(), 18u); // 12, and a diagonal on each side
}

TEST(CollisionCells, CountsAndRadius) {
    Object3D box = MakeSplitCube();
    for (ObjectVertex& vertex : box.vertices) {
        SetPosition(vertex, {vertex.x, vertex.y / 2, vertex.z / 2});
    }
    const auto cells = BuildCollisionCells(box, 4);
    EXPECT_EQ(cells->nx, 4);
    EXPECT_EQ(cells->ny, 2);
    EXPECT_EQ(cells->nz, 2);
    EXPECT_FLOAT_EQ(cells->cells[0].radius, 1);
    EXPECT_FALSE(cells->cells[2 + 4 * 2].used);

    // One that has no size at all still gets its cell.
    Object3D point = MakeMesh({{1, 2, 3}}, {});
    EXPECT_TRUE(BuildCollisionCells(point, 3)->cells[0].used);
}

// Bodies look for edges that cross a face only in cells whose sphere meets the face's plane.
TEST(CollisionCells, PlaneThroughAnEdgeMeetsTheCellOfOneOfItsEnds) {
    std::mt19937 random(4);
    const auto number = [&] { return static_cast<float>(random() % 2001) / 1000 - 1; };
    Object3D object = MakeRandomMesh(60, 80, 12, 5);
    const auto cells = BuildCollisionCells(object, 4);
    for (int i = 0; i < 20000; i++) {
        const ObjectFace& face = object.faces[random() % 80];
        const ObjectVertex& a = object.vertices[face.n0];
        const ObjectVertex& b = object.vertices[face.n1];
        const float share = (number() + 1) / 2;
        const Vec3 on = Position(a) * share + Position(b) * (1 - share);
        Vec3 normal = {number(), number(), number()};
        Vec3Normalize(normal);
        const auto meets = [&](const ObjectVertex& vertex) {
            const CollisionCellGrid::Cell& cell = cells->cells[vertex.group];
            return std::fabs(Vec3Dot(normal, cell.centre - on)) < cell.radius;
        };
        ASSERT_TRUE(meets(a) || meets(b));
    }
}

TEST(ObjectContact, AgreesWithEveryPairOfVertices) {
    std::mt19937 random(1);
    int touching = 0;
    for (int i = 0; i < 200; i++) {
        Object3D objects[2] = {MakeRandomMesh(40, 0, 15, random()),
                               MakeRandomMesh(40, 0, 15, random())};
        for (Object3D& object : objects) {
            object.x = static_cast<float>(random() % 100) / 5;
            TransformObjectVertices(object);
            object.calcBox = {1e9f, -1e9f, 1e9f, -1e9f, 1e9f, -1e9f};
            for (const ObjectVertex& vertex : object.vertices) {
                const float at[3] = {vertex.calcPosition.x, vertex.calcPosition.y,
                                     vertex.calcPosition.z};
                for (int axis = 0; axis < 3; axis++) {
                    object.calcBox[2 * axis] = std::min(object.calcBox[2 * axis], at[axis]);
                    object.calcBox[2 * axis + 1] = std::max(object.calcBox[2 * axis + 1], at[axis]);
                }
            }
        }
        bool expected = false;
        for (const ObjectVertex& a : objects[0].vertices) {
            for (const ObjectVertex& b : objects[1].vertices) {
                expected |= Vec3Length(a.calcPosition - b.calcPosition) < 0.1f;
            }
        }
        EXPECT_EQ(ObjectsInContact(objects[0], objects[1]), expected);
        touching += expected;
    }
    EXPECT_GT(touching, 5);
    EXPECT_LT(touching, 195);
}
