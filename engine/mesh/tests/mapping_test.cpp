#include "engine/mesh/mapping.h"

#include <gtest/gtest.h>

#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

void ExpectMap(const ObjectVertex& vertex, float u, float v) {
    EXPECT_NEAR(vertex.u, u, 1e-5f);
    EXPECT_NEAR(vertex.v, v, 1e-5f);
}

// One face with corners at these turns around the y axis, from z towards x.
Object3D MakeFaceAtTurns(float a, float b, float c) {
    const auto at = [](float turn, float y) {
        const float angle = turn * 360 * degreesToRadians;
        return Vec3{2 * std::sin(angle), y, 2 * std::cos(angle)};
    };
    return MakeMesh({at(a, 1), at(b, 2), at(c, 3)}, {{0, 1, 2}});
}

} // namespace

TEST(Mapping, ChangesMarkedFacesOrAll) {
    Object3D grid = MakeGrid(2);
    MapInvertU(grid);
    EXPECT_EQ(grid.vertices[0].u, 1);
    EXPECT_EQ(grid.vertices[8].u, 0);

    grid.faces[0].mark = 7; // vertices 0, 1 and 3
    MapInvertV(grid);
    EXPECT_EQ(grid.vertices[0].v, 1);
    EXPECT_EQ(grid.vertices[3].v, 0.5f);
    EXPECT_EQ(grid.vertices[8].v, 1);
    EXPECT_EQ(grid.faces[0].tag, 7);
    EXPECT_EQ(grid.faces[1].tag, 0);
}

TEST(Mapping, FacesAcrossTheSeamStayWhole) {
    Object3D face = MakeFaceAtTurns(0.9f, 0.95f, 0.05f);
    MapCylindrical(face);
    ExpectMap(face.vertices[0], 0.9f, 0);
    ExpectMap(face.vertices[1], 0.95f, 0.5f);
    ExpectMap(face.vertices[2], 1.05f, 1);

    face = MakeFaceAtTurns(0.5f, 0.6f, 0.1f);
    SetPosition(face.vertices[1], {0, 2, 0}); // on the axis
    MapCylindrical(face);
    ExpectMap(face.vertices[1], 0.3f, 0.5f);
    ExpectMap(face.vertices[2], 0.1f, 1);
}

// Where a map begins anew, and where other faces border on it, no face may stretch over all of it.
TEST(Mapping, RoundShapesShowNoBands) {
    struct Projection {
        const char* name;
        void (*map)(Object3D&);
    };
    for (const Projection& projection : {Projection{"cylindrical", MapCylindrical},
                                         {"centred", MapCylindricalCentred},
                                         {"ortho", MapCylindricalOrtho},
                                         {"spherical", MapSpherical},
                                         {"bounds", MapPlanarBounds}}) {
        for (const bool isTorus : {false, true}) {
            SCOPED_TRACE(std::string(projection.name) + (isTorus ? " torus" : " ball"));
            Object3D object;
            isTorus ? CreateTorusMesh(object, 2, 0.8f, 12) : CreateSphereMeshClosed(object, 1, 12);
            VertexKey& key = object.keys.emplace_back();
            for (ObjectVertex& vertex : object.vertices) {
                vertex.u = vertex.v = 7;
                vertex.bones[0] = static_cast<uint16_t>(key.vertices.size());
                key.vertices.push_back({Position(vertex) * 2, vertex.normal});
            }
            const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
            const Object3D& before = *copy;
            const int marked = FaceCount(object) / 2;
            for (int i = 0; i < marked; i++) {
                object.faces[i].mark = 1;
            }
            projection.map(object);
            for (int i = 0; i < FaceCount(object); i++) {
                const ObjectFace &face = object.faces[i], &old = before.faces[i];
                EXPECT_EQ(face.map, old.map) << "What the faces hold is somebody else's.";
                for (int corner = 0; corner < 3; corner++) {
                    const int vertex = Corner(face, corner), was = Corner(old, corner);
                    const ObjectVertex &a = object.vertices[vertex],
                                       &b = object.vertices[Corner(face, (corner + 1) % 3)];
                    EXPECT_TRUE(vertex == was || vertex >= VertexCount(before));
                    EXPECT_EQ(a.normal, before.vertices[was].normal);
                    EXPECT_EQ(a.bones[0], was);
                    ExpectNear(object.keys[0].vertices[vertex].position, Position(a) * 2);
                    EXPECT_EQ(a.u == 7, i >= marked);
                    EXPECT_LT(std::hypot(a.u - b.u, a.v - b.v), 0.5f);
                }
            }
        }
    }
}

TEST(Mapping, CylinderStandsOnTheLongestSide) {
    struct Case {
        Vec3 size;
        float Vec3::*along;
    };
    for (const Case& c : {Case{{1, 2, 3}, &Vec3::z}, Case{{1, 3, 2}, &Vec3::y},
                          Case{{3, 2, 1}, &Vec3::x}, Case{{1, 2, 2}, &Vec3::x}}) {
        Object3D box;
        CreateBoxMeshShared(box, c.size.x, c.size.y, c.size.z);
        MapCylindricalOrtho(box);
        for (const ObjectVertex& vertex : box.vertices) {
            EXPECT_EQ(vertex.v, Position(vertex).*c.along > 0 ? 1 : 0);
        }
    }
}

// The geometry must come back exactly as it was.
TEST(Mapping, CentredCylinderMovesNothing) {
    const Vec3 offset = {100.1f, 7, -3};
    Object3D centred, moved;
    CreateBoxMeshShared(centred, 1, 2, 3);
    CreateBoxMeshShared(moved, 1, 2, 3);
    std::vector<Vec3> before;
    for (ObjectVertex& vertex : moved.vertices) {
        SetPosition(vertex, Position(vertex) + offset);
        before.push_back(Position(vertex));
    }
    MapCylindrical(centred);
    MapCylindricalCentred(moved);
    for (size_t i = 0; i < before.size(); i++) {
        EXPECT_EQ(Position(moved.vertices[i]), before[i]);
        EXPECT_NEAR(moved.vertices[i].u, centred.vertices[i].u, 1e-4f);
        EXPECT_NEAR(moved.vertices[i].v, centred.vertices[i].v, 1e-4f);
    }
}

TEST(Mapping, SphereRunsFromPoleToPole) {
    Object3D object =
        MakeMesh({{0, 1, 0}, {0, -3, 0}, {2, 0, 0}, {0, 0, 0}}, {{0, 1, 2}, {3, 2, 1}});
    MapSpherical(object);
    EXPECT_NEAR(object.vertices[0].v, 1, 1e-6f);
    EXPECT_NEAR(object.vertices[1].v, 0, 1e-6f);
    ExpectMap(object.vertices[2], 0.25f, 0.5f);
    ExpectMap(object.vertices[3], 0.25f, 0.5f); // the centre
}

TEST(Mapping, ProjectsOntoTheBox) {
    Object3D box;
    CreateBoxMesh(box, 2, 4, 8);
    MapPlanarBounds(box);
    for (const ObjectFace& face : box.faces) {
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& vertex = box.vertices[Corner(face, corner)];
            const Vec3 place = {vertex.x > 0 ? 1.0f : 0.0f, vertex.y > 0 ? 1.0f : 0.0f,
                                vertex.z > 0 ? 1.0f : 0.0f};
            const bool alongX = std::fabs(face.normal.x) > 0.5f;
            const bool alongZ = std::fabs(face.normal.z) > 0.5f;
            ExpectMap(vertex, alongZ ? place.x : place.z, alongX || alongZ ? place.y : place.x);
        }
    }

    // Sides that share their corners get some of their own.
    Object3D cube;
    CreateBoxMeshShared(cube, 2, 2, 2);
    MapPlanarBounds(cube);
    for (const ObjectFace& face : cube.faces) {
        const ObjectVertex &a = cube.vertices[face.n0], &b = cube.vertices[face.n1],
                           &c = cube.vertices[face.n2];
        EXPECT_EQ(std::fabs((b.u - a.u) * (c.v - a.v) - (c.u - a.u) * (b.v - a.v)), 1);
    }

    // Normals halfway between the axes must not fold a cube into one point.
    CreateBoxMeshShared(cube, 2, 2, 2);
    for (ObjectVertex& vertex : cube.vertices) {
        vertex.normal = Position(vertex);
    }
    MapPlanarBoundsByVertices(cube);
    EXPECT_EQ(VertexCount(cube), 8);
    for (const ObjectVertex& vertex : cube.vertices) {
        ExpectMap(vertex, vertex.z > 0 ? 1 : 0, vertex.y > 0 ? 1 : 0);
    }
}

TEST(Mapping, PrincipalDirectionsOfATurnedPlate) {
    for (const Vec3& degrees : {Vec3{0, 0, 0}, {90, 0, 0}, {0, 90, 0}, {50, 0, 30}}) {
        Object3D plate =
            MakeMesh({{0, 0, 0}, {4, 0, 0}, {4, 2, 0}, {0, 2, 0}}, {{0, 1, 2}, {0, 2, 3}});
        plate.rx = degrees.x;
        plate.ry = degrees.y;
        plate.rz = degrees.z;
        BakeObjectTransform(plate);
        MapPlanarBoundsOrtho(plate);
        for (const ObjectVertex& vertex : plate.vertices) {
            EXPECT_NEAR(std::fabs(vertex.u - 0.5f), 0.5f, 1e-4f);
            EXPECT_NEAR(std::fabs(vertex.v - 0.5f), 0.5f, 1e-4f);
        }
        EXPECT_GT(std::fabs(plate.vertices[0].u - plate.vertices[2].u), 0.5f);
        EXPECT_GT(std::fabs(plate.vertices[0].v - plate.vertices[2].v), 0.5f);
    }
}

TEST(Mapping, BoxInTheWorld) {
    struct Case {
        Vec3 maxi;
        float u, v;
    };
    // The vertex is calculated at (1, 2, 3).
    for (const Case& c : {Case{{4, 8, 10}, 0.3f, 0.25f}, Case{{8, 4, 10}, 0.125f, 0.7f},
                          Case{{8, 10, 4}, 0.125f, 0.2f}, Case{{4, 4, 10}, 0.25f, 0.3f},
                          Case{{4, 0, 10}, 0.25f, 0.7f}}) {
        Object3D object = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
        object.x = 1;
        object.y = 2;
        object.z = 3;
        object.faces[0].mark = 1;
        TransformObjectVertices(object);
        MapPlanarBoundsBox(object, {0, 0, 0}, c.maxi);
        ExpectMap(object.vertices[0], c.u, c.v);
        EXPECT_EQ(object.faces[0].mark, 0);
    }
}

// All in one table: a map point, in a rectangle from (0.2, 0) to (0.6, 2), and what becomes of it.
TEST(Mapping, MovesTheMap) {
    using Change = void (*)(Object3D&);
    struct Case {
        const char* name;
        Change change;
        Vec2 expected; // of (0.3, 2)
    };
    for (const Case& c : {
             Case{"invert local u", MapInvertLocalU, {0.3f, 2}},
             Case{"invert local v", MapInvertLocalV, {0.3f, 0}},
             Case{"scale", [](Object3D& o) { MapScaleTagged(o, 2, 0.5f); }, {0.6f, 1}},
             Case{"left", MapRotateTagged90, {2, 0.7f}},
             Case{"right", MapRotateTagged270, {-1, 0.3f}},
             Case{"local left", MapRotateLocal90, {0.6f, 1.5f}},
             Case{"local right", MapRotateLocal270, {0.2f, 0.5f}},
             Case{"angle 0", [](Object3D& o) { MapRotateAngle(o, 0); }, {0.3292893f, 1.7071068f}},
             Case{"angle 90", [](Object3D& o) { MapRotateAngle(o, 90); }, {0.5414214f, 1.3535534f}},
         }) {
        Object3D object = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
        const std::array<Vec2, 3> maps = {Vec2{0.3f, 2}, {0.2f, 0}, {0.6f, 1}};
        for (int i = 0; i < 3; i++) {
            object.vertices[i].u = maps[i].x;
            object.vertices[i].v = maps[i].y;
        }
        c.change(object);
        EXPECT_NEAR(object.vertices[0].u, c.expected.x, 1e-5f) << c.name;
        EXPECT_NEAR(object.vertices[0].v, c.expected.y, 1e-5f) << c.name;
    }
}

// A flat object, or one that is mapped to a point, has directions without extent.
TEST(Mapping, NothingBecomesNaN) {
    using Change = void (*)(Object3D&);
    for (const Change change :
         {Change(MapCylindrical), Change(MapCylindricalCentred), Change(MapCylindricalOrtho),
          Change(MapSpherical), Change(MapPlanarBounds), Change(MapPlanarBoundsOrtho),
          Change([](Object3D& o) {
              MapPlanarBoundsBox(o, {1, 1, 1}, {1, 1, 1});
          }),
          Change([](Object3D& o) { MapPlanarAxis(o, 0); }),
          Change([](Object3D& o) { MapPlanarAxis(o, 1); }), Change(MapRotateLocal90),
          Change(MapRotateLocal270), Change([](Object3D& o) { MapRotateAngle(o, 45); })}) {
        std::array<Object3D, 3> objects = {Object3D(), MakeGrid(2),
                                           MakeMesh({{1, 1, 1}}, {{0, 0, 0}})};
        for (Object3D& object : objects) {
            for (ObjectVertex& vertex : object.vertices) {
                vertex.u = vertex.v = 0.5f;
            }
            change(object);
            for (const ObjectVertex& vertex : object.vertices) {
                EXPECT_TRUE(std::isfinite(vertex.u) && std::isfinite(vertex.v));
            }
        }
    }
}
