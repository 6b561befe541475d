#include "engine/geometry/shadow_splitting.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <utility>

#include "engine/geometry/shared_edges.h"
#include "engine/geometry/tests/shadow_fixtures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

constexpr Vec3 down = {0, 1, 0};

// A floor of 6 by 6 around its place, with normals up. The second map repeats the first.
Object3D MakeFloor() {
    Object3D floor = MakeGrid(6);
    for (ObjectVertex& vertex : floor.vertices) {
        vertex.x -= 3;
        vertex.z -= 3;
        SetSecondMap(vertex, {vertex.u, vertex.v});
    }
    ComputeVertexNormals(floor);
    if (floor.faces[0].normal.y > 0) {
        InvertFaceOrientationAndNormals(floor);
    }
    for (ObjectFace& face : floor.faces) {
        face.nt = face.n0 < 21 ? 1 : 2;
    }
    return floor;
}

double AreaWithTag(const Object3D& object, int tag, int texture = -1) {
    double area = 0;
    for (const ObjectFace& face : object.faces) {
        if (face.tag == tag && (texture < 0 || face.nt == texture)) {
            const auto [a, b, c] = FaceCorners(object, face);
            area += Vec3Length(Cross(b - a, c - a)) / 2;
        }
    }
    return area;
}

} // namespace

TEST(ShadowSplitting, LightsShareAFloor) {
    Object3D floor = MakeFloor();
    const double firstTexture = AreaWithTag(floor, 0, 1);
    floor.x = 10;
    floor.ry = 45;
    BspSolid first, second;
    BuildBspVolume(first, MakeShadowOfSquare({10, -1, 0}));
    BuildBspVolume(second, MakeShadowOfSquare({11, -1, 0}));
    const auto once = ApplyDirectionalLightShadows(first, floor, 1, down);
    EXPECT_NEAR(AreaWithTag(*once, 0), 4, 1e-3);
    EXPECT_NEAR(AreaWithTag(*once, 1), 32, 1e-3);
    const auto twice = ApplyPointLightShadows(second, *once, 2, {11, -100, 0});
    for (const auto& [tag, area] : {std::pair(0, 2), {1, 2}, {2, 2}, {3, 30}}) {
        EXPECT_NEAR(AreaWithTag(*twice, tag), area, 1e-3) << tag;
    }

    // What the floor shows stays where it is.
    double texture = 0;
    for (int tag = 0; tag < 4; tag++) {
        texture += AreaWithTag(*twice, tag, 1);
    }
    EXPECT_NEAR(texture, firstTexture, 1e-3);
    EXPECT_EQ(twice->x, 10);
    for (const ObjectVertex& vertex : twice->vertices) {
        EXPECT_NEAR(vertex.u, (vertex.x + 3) / 6, 1e-5);
        EXPECT_NEAR(SecondMap(vertex).y, (vertex.z + 3) / 6, 1e-5);
    }
    EXPECT_LT(FaceCount(*twice), 80);
}

// Shadows that cross each other and the edges of the floor's faces: every place is as the volumes
// say.
TEST(ShadowSplitting, ManyShadows) {
    const Object3D floor = MakeFloor();
    std::mt19937 random(3);
    const auto randomPlace = [&] { return static_cast<float>(random() % 5000) / 1000 - 2.5f; };
    BspSolid solid;
    for (int i = 0; i < 30; i++) {
        Mat4 turn;
        Mat4RotateEulerDegrees(turn, 0, static_cast<float>(random() % 90), 0);
        Mat4Scale(turn, 0.5f, 1, 0.5f);
        std::vector<ElementGroup> groups = MakeShadowOfSquare({0, -1, 0});
        const Vec3 place = {randomPlace(), 0, randomPlace()};
        for (ElementGroup& group : groups) {
            group.normal = Transformed(group.normal, turn);
            group.point = Transformed(group.point, turn) + place;
            for (auto& element : group.elements) {
                for (Vec3& corner : element) {
                    corner = Transformed(corner, turn) + place;
                }
            }
        }
        BuildBspVolume(solid, groups);
    }
    const auto result = ApplyDirectionalLightShadows(solid, floor, 1, down);
    EXPECT_NEAR(AreaWithTag(*result, 0) + AreaWithTag(*result, 1), 36, 1e-3);
    EXPECT_LT(FaceCount(*result), 800);
    int wrong = 0;
    for (const ObjectFace& face : result->faces) {
        const auto [a, b, c] = FaceCorners(*result, face);
        if (Vec3Length(Cross(b - a, c - a)) > 1e-3f) {
            const Vec3 middle = (a + b + c) * (1 / 3.0f);
            wrong += IsPointOutsideBspVolumes(solid, middle) != (face.tag == 1) ? 1 : 0;
        }
    }
    EXPECT_EQ(wrong, 0);
}

TEST(ShadowSplitting, FacesThatStayWhole) {
    const Object3D floor = MakeFloor();
    BspSolid away, over, none;
    BuildBspVolume(away, MakeShadowOfSquare({10, -1, 0}));
    std::vector<ElementGroup> wide = MakeShadowOfSquare({0, -1, 0});
    for (ElementGroup& group : wide) {
        group.point = {group.point.x * 10, group.point.y, group.point.z * 10};
        for (auto& element : group.elements) {
            for (Vec3& corner : element) {
                corner = {corner.x * 10, corner.y, corner.z * 10};
            }
        }
    }
    BuildBspVolume(over, wide);
    struct Case {
        const BspSolid& solid;
        int status, bit, tag;
    };
    for (const Case& c : {Case{away, 0, 1, 1}, // the shadow falls elsewhere
                          {away, 2, 2, 6},     // also on an object with its back to the light
                          {over, 0, 1, 0},     // all of it lies in the shadow
                          {over, 0, 16, 4},    // and keeps what others wrote
                          {none, 0, 2, 6}}) {
        Object3D object;
        DuplicateObjectInto(floor, object);
        object.status = c.status;
        for (ObjectFace& face : object.faces) {
            face.tag = 4;
        }
        const auto result = ApplyDirectionalLightShadows(c.solid, object, c.bit, down);
        ASSERT_EQ(FaceCount(*result), 72);
        EXPECT_NEAR(AreaWithTag(*result, c.tag), 36, 1e-3) << c.tag;
    }
    // Part of the floor lies in shadow, but none of it faces the light.
    BspSolid middle;
    BuildBspVolume(middle, MakeShadowOfSquare({0, -1, 0}));
    const auto dark = ApplyDirectionalLightShadows(middle, floor, 1, {0, -1, 0});
    EXPECT_NEAR(AreaWithTag(*dark, 0), 36, 1e-3);
    EXPECT_EQ(FaceCount(*dark), 72);
}

// A long edge with two shorter ones behind it, whose middle corner is a little off.
TEST(SharedEdges, MeetInTheSameCorners) {
    Object3D object;
    AllocateVerticesAndFaces(object, 5, 3);
    const Vec3 places[] = {{0, 0, 0}, {4, 0, 0}, {2, 0, 3}, {1, 1e-5f, -1e-5f}, {2, 0, -3}};
    for (int i = 0; i < 5; i++) {
        SetPosition(object.vertices[i], places[i]);
        object.vertices[i].u = places[i].x;
    }
    object.vertices[3].u = 7; // on the map of its own faces
    SetFaceIndices(object.faces[0], 0, 1, 2);
    SetFaceIndices(object.faces[1], 3, 0, 4);
    SetFaceIndices(object.faces[2], 1, 3, 4);
    DivideEdgesAtCorners(object);
    ASSERT_EQ(FaceCount(object), 4);
    for (const ObjectFace& face : object.faces) {
        int corners = 0;
        for (const Vec3& corner : FaceCorners(object, face)) {
            corners += corner == places[3];
        }
        EXPECT_EQ(corners, 1);
    }
    EXPECT_FLOAT_EQ(object.vertices.back().u, 1);
}
