#include "engine/mesh/smooth_seams.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

constexpr int sides = 12;

// Its sides share no vertices, but look round, unlike its edges to the lids.
Object3D MakeRoundTube() {
    Object3D tube;
    CreateCylinderMesh(tube, 2, 1, sides);
    for (ObjectVertex& vertex : tube.vertices) {
        if (std::abs(vertex.normal.y) < 0.5f) {
            vertex.normal = {-vertex.x, 0, -vertex.z};
        }
    }
    return tube;
}

// How many different normals there are at all places together.
template <typename PositionOf, typename NormalOf>
int CountNormals(const Object3D& object, PositionOf positionOf, NormalOf normalOf) {
    std::map<std::array<float, 3>, std::vector<Vec3>> places;
    int count = 0;
    for (int i = 0; i < VertexCount(object); i++) {
        const Vec3 position = positionOf(i), normal = normalOf(i);
        std::vector<Vec3>& here = places[{position.x, position.y, position.z}];
        if (std::ranges::none_of(
                here, [&](const Vec3& other) { return Vec3Length(other - normal) < 0.01f; })) {
            here.push_back(normal);
            count++;
        }
    }
    return count;
}

void Squeeze(Object3D& tube) {
    for (ObjectVertex& vertex : tube.vertices) {
        vertex.x *= 2 + vertex.y;
    }
}

void Part(Object3D& tube) {
    const Object3D old = std::move(*DuplicateObject3D(tube));
    tube.vertices.clear();
    for (VertexKey& key : tube.keys) {
        key.vertices.clear();
    }
    for (ObjectFace& face : tube.faces) {
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(face, corner);
            Corner(face, corner) = VertexCount(tube);
            tube.vertices.push_back(old.vertices[vertex]);
            for (size_t key = 0; key < old.keys.size(); key++) {
                tube.keys[key].vertices.push_back(old.keys[key].vertices[vertex]);
            }
        }
    }
}

} // namespace

TEST(SmoothSeams, StaySmoothAndEdgesStayEdges) {
    struct Case {
        const char* name;
        void (*edit)(Object3D&);
    };
    for (const Case& c : {Case{"moved", Squeeze}, Case{"parted", Part}}) {
        SCOPED_TRACE(c.name);
        Object3D tube = MakeRoundTube();
        VertexKey& key = tube.keys.emplace_back();
        for (const ObjectVertex& vertex : tube.vertices) {
            key.vertices.push_back({Position(vertex) * 2, vertex.normal});
        }
        const FormerSurface former = RememberSurface(tube);
        c.edit(tube);
        ComputeVertexNormals(tube);
        KeepSeamsSmooth(tube, former);
        constexpr int expected = 2 * (2 * sides + 1); // of a lid, and of the side at its rim
        EXPECT_EQ(CountNormals(
                      tube, [&](int i) { return Position(tube.vertices[i]); },
                      [&](int i) { return tube.vertices[i].normal; }),
                  expected);
        const std::vector<KeyVertex>& shape = tube.keys[0].vertices;
        EXPECT_EQ(CountNormals(
                      tube, [&](int i) { return shape[i].position; },
                      [&](int i) { return shape[i].normal; }),
                  expected);
    }
}

// Several threads look at its faces, and their ranges end in the middle of rings.
TEST(SmoothSeams, OfLargeBallStaySmooth) {
    Object3D ball;
    CreateSphereMesh(ball, 1, 200);
    ASSERT_GT(FaceCount(ball), 4 * parallelGrain);
    const auto positionOf = [&](int i) { return Position(ball.vertices[i]); };
    const auto normalOf = [&](int i) { return ball.vertices[i].normal; };
    const int places = CountNormals(ball, positionOf, [](int) { return Vec3(); });
    for (ObjectVertex& vertex : ball.vertices) {
        vertex.x *= 2 + vertex.z;
    }
    ComputeNormalsKeepingSeams(ball);
    EXPECT_EQ(CountNormals(ball, positionOf, normalOf), places);
}

// A sheet that becomes solid gets a rim, whose faces stand on its border.
TEST(SmoothSeams, WhatNewFacesStandOnStaysFlat) {
    Object3D sheet = MakeGrid(4);
    ComputeVertexNormals(sheet);
    const FormerSurface former = RememberSurface(sheet);
    const int oldCount = VertexCount(sheet);
    for (const Vec3& position : {Vec3{1, 0, 0}, Vec3{2, 0, 0}, Vec3{1, 1, 0}}) {
        SetPosition(sheet.vertices.emplace_back(), position);
    }
    SetFaceIndices(sheet.faces.emplace_back(), oldCount, oldCount + 1, oldCount + 2);
    ComputeVertexNormals(sheet);
    KeepSeamsSmooth(sheet, former);
    for (int i = 0; i < VertexCount(sheet); i++) {
        EXPECT_EQ(std::abs(sheet.vertices[i].normal.y), i < oldCount ? 1 : 0) << i;
    }
}
