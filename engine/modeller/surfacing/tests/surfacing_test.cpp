#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "engine/geometry/surface.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/surfacing/ball_pivoting.h"
#include "engine/modeller/surfacing/colour_textures.h"
#include "engine/modeller/surfacing/front_growth.h"
#include "engine/modeller/surfacing/remeshed_surfaces.h"
#include "engine/modeller/surfacing/vertex_snapping.h"
#include "platform/basics/random.h"

namespace {

float Random(RandomGenerator& random) {
    return static_cast<float>(NextRandom(random)) / static_cast<float>(randomMaximum);
}

// Points all over a sphere, evenly in the mean.
Object3D SphereCloud(int count, float radius, const Vec3& centre, float noise = 0) {
    Object3D cloud;
    RandomGenerator random;
    for (int i = 0; i < count; i++) {
        const float height = 2 * Random(random) - 1, angle = 6.2831853f * Random(random);
        const float side = std::sqrt(1 - height * height);
        const Vec3 way = {side * std::cos(angle), height, side * std::sin(angle)};
        ObjectVertex& vertex = cloud.vertices.emplace_back();
        SetPosition(vertex, centre + way * (radius * (1 + noise * (Random(random) - 0.5f))));
        vertex.normal = way;
        SetVertexColour(vertex, {1, 0.5f, 0, 1});
    }
    return cloud;
}

Object3D FlatCloud(int count, float side, const Vec3& corner) {
    Object3D cloud;
    RandomGenerator random;
    for (int i = 0; i < count; i++) {
        ObjectVertex& vertex = cloud.vertices.emplace_back();
        SetPosition(vertex, corner + Vec3{Random(random), 0, Random(random)} * side);
        vertex.normal = {0, -1, 0};
    }
    return cloud;
}

int OpenEdges(const Object3D& object) {
    int open = 0;
    for (const FaceNeighbours& neighbours : FindNeighbourFaces(object)) {
        open += static_cast<int>(std::ranges::count(neighbours, -1));
    }
    return open;
}

double AreaOf(const Object3D& object) {
    double area = 0;
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        area += Vec3Length(Cross(b - a, c - a)) / 2;
    }
    return area;
}

void AddBox(Object3D& object, const Vec3& corner, const Vec3& size) {
    const int first = VertexCount(object);
    for (int i = 0; i < 8; i++) {
        SetPosition(object.vertices.emplace_back(),
                    corner + Vec3{i % 2 * size.x, i / 2 % 2 * size.y, i / 4 * size.z});
    }
    for (const auto& [a, b, c, d] : std::array<std::array<int, 4>, 6>{{{0, 1, 3, 2},
                                                                       {4, 6, 7, 5},
                                                                       {0, 4, 5, 1},
                                                                       {2, 3, 7, 6},
                                                                       {0, 2, 6, 4},
                                                                       {1, 5, 7, 3}}}) {
        SetFaceIndices(object.faces.emplace_back(), first + a, first + b, first + c);
        SetFaceIndices(object.faces.emplace_back(), first + a, first + c, first + d);
    }
}

} // namespace

// The size and the place of a cloud make no difference, and neither does the level.
TEST(CloudSurfaces, SpheresCloseAtEveryLevel) {
    for (const float radius : {0.01f, 1.0f, 1000.0f}) {
        for (const int cells : {30, 160}) {
            for (const SurfaceGrowth growth :
                 {SurfaceGrowth::Delaunay, SurfaceGrowth::BallPivoting}) {
                for (const bool trustsNormals : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << "radius " << radius << ", cells " << cells << ", growth "
                                 << static_cast<int>(growth) << ", normals " << trustsNormals);
                    const Vec3 centre = {5 * radius, 0, -3 * radius};
                    const Object3D cloud = SphereCloud(20'000, radius, centre, 0.01f);
                    const auto surface =
                        ReconstructPointCloudSurface(cloud, {cells, growth, trustsNormals});
                    ASSERT_NE(surface, nullptr);
                    EXPECT_EQ(OpenEdges(*surface), 0);
                    EXPECT_EQ(VertexCount(*surface) - FaceCount(*surface) / 2, 2);
                    for (const ObjectVertex& vertex : surface->vertices) {
                        const Vec3 way = Position(vertex) - centre;
                        EXPECT_NEAR(Vec3Length(way), radius, 0.03f * radius);
                        EXPECT_GT(Vec3Dot(way, vertex.normal), 0);
                    }
                }
            }
        }
    }
}

TEST(CloudSurfaces, FlatScansHaveNoHoles) {
    for (const int cells : {30, 160}) {
        for (const SurfaceGrowth growth : {SurfaceGrowth::Delaunay, SurfaceGrowth::BallPivoting}) {
            const auto surface = ReconstructPointCloudSurface(
                FlatCloud(20'000, 40, {1000, 7, 0}), {cells, growth, growth != SurfaceGrowth()});
            ASSERT_NE(surface, nullptr);
            EXPECT_NEAR(AreaOf(*surface), 1600, 50);
            EXPECT_LT(OpenEdges(*surface), 4 * std::sqrt(VertexCount(*surface)) * 1.5);
        }
    }
}

TEST(CloudSurfaces, WhatHasNoSurfaceGivesNone) {
    Object3D nothing, line, place, broken;
    for (int i = 0; i < 100; i++) {
        SetPosition(line.vertices.emplace_back(), {static_cast<float>(i), 0, 0});
        SetPosition(place.vertices.emplace_back(), {1, 2, 3});
        SetPosition(broken.vertices.emplace_back(), {NAN, 0, 0});
    }
    for (const Object3D* cloud : {&nothing, &line, &place, &broken}) {
        for (const SurfaceGrowth growth : {SurfaceGrowth::Delaunay, SurfaceGrowth::BallPivoting}) {
            EXPECT_EQ(ReconstructPointCloudSurface(*cloud, {30, growth}), nullptr);
        }
    }
}

// All points of a square lattice lie on common circles, where rounding decides which one is next.
TEST(BallPivoting, ClosesLattices) {
    constexpr int side = 30;
    std::vector<SurfacePoint> points;
    for (int i = 0; i < side * side; i++) {
        points.push_back({.position = {static_cast<float>(i % side) * 0.1f, 0,
                                       static_cast<float>(i / side) * 0.1f},
                          .normal = {0, -1, 0}});
    }
    EXPECT_EQ(BallPivotSurface(points, 0.1f, {}).size(), 2 * (side - 1) * (side - 1));
}

TEST(DelaunayRemesh, KeepsAClosedShape) {
    const auto ball =
        ReconstructPointCloudSurface(SphereCloud(50'000, 2, {1, 1, 1}), {.cells = 40});
    ASSERT_NE(ball, nullptr);
    const auto remeshed = RemodelizeDelaunay(*ball, {.cells = 20});
    ASSERT_NE(remeshed, nullptr);
    EXPECT_LT(FaceCount(*remeshed), FaceCount(*ball) / 2);
    EXPECT_EQ(OpenEdges(*remeshed), 0);
    EXPECT_NEAR(AreaOf(*remeshed), AreaOf(*ball), 1);
    EXPECT_GT(
        Vec3Dot(remeshed->vertices[0].normal, Position(remeshed->vertices[0]) - Vec3{1, 1, 1}), 0);
    EXPECT_EQ(RemodelizeDelaunay(Object3D(), {}), nullptr);
}

// A box has only faces as large as itself. A thin room has no space for the ball.
TEST(SurfaceRemesh, BoxesKeepTheirShape) {
    struct Case {
        const char* name;
        Vec3 size;
        bool isRoom;
    };
    for (const Case& c : {Case{"box", {1, 1, 1}, false}, Case{"room", {3, 5, 4}, true},
                          Case{"thin room", {8, 3, 0.3f}, true}}) {
        SCOPED_TRACE(c.name);
        Object3D box;
        AddBox(box, {2, 2, 2}, c.size);
        if ((EnclosedVolume(MakeSurface(box)) < 0) != c.isRoom) {
            InvertFaceOrientationAndNormals(box);
        }
        const double volume = EnclosedVolume(MakeSurface(box));
        for (const auto& remeshed :
             {RemodelizeDelaunay(box, {.cells = 20}), RemeshSurfaceByVolume(box, 0),
              ReconstructPointCloudSurface(box,
                                           {.cells = 15, .growth = SurfaceGrowth::BallPivoting})}) {
            ASSERT_NE(remeshed, nullptr);
            const Surface surface = MakeSurface(*remeshed);
            EXPECT_TRUE(surface.isClosed);
            EXPECT_NEAR(EnclosedVolume(surface) / volume, 1, 0.1);
        }
    }
}

TEST(DelaunayRemesh, RodsStayAsThick) {
    Object3D rod;
    AddBox(rod, {0, 0, 0}, {10, 0.5f, 0.5f});
    const double volume = EnclosedVolume(MakeSurface(rod));
    EXPECT_NEAR(EnclosedVolume(MakeSurface(*RemodelizeDelaunay(rod, {.cells = 20}))) / volume, 1,
                0.05);
}

TEST(DelaunayRemesh, CornersHaveNoFolds) {
    Object3D box;
    AddBox(box, {0, 0, 0}, {1, 1, 1});
    const auto remeshed = RemodelizeDelaunay(box, {.cells = 10});
    const std::vector<FaceNeighbours> neighbours = FindNeighbourFaces(*remeshed);
    for (int i = 0; i < FaceCount(*remeshed); i++) {
        for (const int other : neighbours[i]) {
            ASSERT_GE(other, 0);
            EXPECT_GT(Vec3Dot(remeshed->faces[i].normal, remeshed->faces[other].normal), -0.5f);
        }
    }
}

// The sharp rim and the tip tear the surface.
TEST(DelaunayRemesh, ConesStayClosed) {
    for (const int sides : {18, 20, 34, 36}) {
        Object3D cone;
        SetPosition(cone.vertices.emplace_back(), {0, 0, 0});
        SetPosition(cone.vertices.emplace_back(), {0, 3, 0});
        for (int i = 0; i < sides; i++) {
            const float angle = 6.2831853f * static_cast<float>(i) / static_cast<float>(sides);
            SetPosition(cone.vertices.emplace_back(), {std::cos(angle), 0, std::sin(angle)});
            const int corner = 2 + i, next = 2 + (i + 1) % sides;
            SetFaceIndices(cone.faces.emplace_back(), 0, corner, next);
            SetFaceIndices(cone.faces.emplace_back(), 1, next, corner);
        }
        for (const int cells : {10, 20}) {
            EXPECT_TRUE(MakeSurface(*RemodelizeDelaunay(cone, {.cells = cells})).isClosed)
                << sides << " sides, " << cells << " cells";
        }
    }
}

// Its few faces are large, but its legs are thin.
TEST(DelaunayRemesh, KeepsThinLegs) {
    Object3D table;
    AddBox(table, {0, 0, 0}, {20, 2, 20});
    for (const Vec3& corner : {Vec3{0, 2, 0}, {19, 2, 0}, {0, 2, 19}, {19, 2, 19}}) {
        AddBox(table, corner, {1, 20, 1});
    }
    const auto check = [&](const std::unique_ptr<Object3D>& remeshed) {
        ASSERT_NE(remeshed, nullptr);
        EXPECT_NEAR(AreaOf(*remeshed), AreaOf(table), 0.1 * AreaOf(table));
        for (const ObjectFace& face : remeshed->faces) {
            const auto [a, b, c] = FaceCorners(*remeshed, face);
            ASSERT_LT(Vec3Length(a - b) + Vec3Length(b - c), 4) << "Two legs are one.";
        }
    };
    check(RemodelizeDelaunay(table, {.cells = 60}));
    check(
        ReconstructPointCloudSurface(table, {.cells = 60, .growth = SurfaceGrowth::BallPivoting}));
}

// Two legs that spread from one hip: what grows between them ends where it would need long edges.
TEST(DelaunayRemesh, SpansNoWebBetweenLegs) {
    Object3D legs;
    for (int step = 0; step < 60; step++) {
        for (const float side : {-1.0f, 1.0f}) {
            for (const float across : {0.0f, 1.0f}) {
                ObjectVertex& vertex = legs.vertices.emplace_back();
                const auto down = static_cast<float>(step);
                SetPosition(vertex, {side * (0.5f + 0.1f * down + across) + 50, down, 0.5f});
                vertex.normal = {0, 0, -1};
            }
        }
    }
    const CellPoints points = SampleVertices(legs, {{}, 1});
    const auto longestEdge = [&](const FrontRules& rules) {
        float longest = 0;
        for (const auto& [a, b, c] : GrowFront(points, rules).triangles) {
            for (const auto& [from, to] : {std::pair{a, b}, {b, c}, {c, a}}) {
                longest = std::max(
                    longest, Vec3Length(points.points[from].position - points.points[to].position));
            }
        }
        return longest;
    };
    EXPECT_GT(longestEdge({}), 3.5f);
    EXPECT_LE(longestEdge({.longestEdge = 3}), 3);
}

TEST(ColourTextures, HaveRoomForEveryFace) {
    for (const auto& [faces, side] :
         std::map<int, int>{{1, 32}, {256, 32}, {257, 64}, {1025, 96}}) {
        Object3D object;
        for (int i = 0; i < 3 * faces; i++) {
            SetVertexColour(
                object.vertices.emplace_back(),
                {static_cast<float>(i % 3) / 2, static_cast<float>(i / 3 % 256) / 255, 0, 1});
        }
        for (int i = 0; i < faces; i++) {
            SetFaceIndices(object.faces.emplace_back(), 3 * i, 3 * i + 1, 3 * i + 2);
        }
        const ImageBuffer picture = BakeVertexColours(object, 5);
        EXPECT_EQ(picture.width, side);
        for (int i = 0; i < faces; i++) {
            const ObjectFace& face = object.faces[i];
            EXPECT_EQ(face.nt, 5);
            const ObjectVertex& last = object.vertices[face.n2];
            const int x = static_cast<int>(last.u * static_cast<float>(side));
            const int y = static_cast<int>(last.v * static_cast<float>(side));
            const uint8_t* texel = &picture.pixels[4 * (static_cast<size_t>(y) * side + x)];
            EXPECT_EQ(texel[0], 255);
            EXPECT_NEAR(texel[1], i % 256, 1);
        }
    }
}

// Two triangles side by side, and a third whose corner lies close to one of theirs.
TEST(VertexSnapping, JoinsWhatSharesACell) {
    Object3D object;
    for (const Vec3& place :
         {Vec3{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {1, 0, 1}, {1.0001f, 0, 1}, {2, 0, 0}}) {
        SetPosition(object.vertices.emplace_back(), place);
    }
    SetFaceIndices(object.faces.emplace_back(), 0, 1, 2);
    SetFaceIndices(object.faces.emplace_back(), 1, 3, 2);
    SetFaceIndices(object.faces.emplace_back(), 1, 5, 4);
    object.keys.push_back({"KEY", std::vector<KeyVertex>(object.vertices.size())});
    ImageBuffer red;
    ASSERT_TRUE(CreateImage(red, 2, 2));
    for (size_t i = 0; i < red.pixels.size(); i += 4) {
        red.pixels[i] = 255;
    }
    const ImageBuffer picture = TopologizeObject(
        object, [&](int) { return &red; }, 9);
    EXPECT_EQ(picture.width, 32);
    EXPECT_EQ(picture.pixels[0], 255);
    EXPECT_EQ(picture.pixels[1], 0);
    ASSERT_EQ(FaceCount(object), 3);
    EXPECT_EQ(object.faces[2].nt, 9);
    EXPECT_EQ(Position(object.vertices[object.faces[2].n2]), (Vec3{1, 0, 1}));
    EXPECT_EQ(object.keys[0].vertices.size(), object.vertices.size());
}
