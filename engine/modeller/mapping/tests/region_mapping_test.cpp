#include "engine/modeller/mapping/region_mapping.h"

#include <gtest/gtest.h>

#include <set>

#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

Vec2 MapOf(const ObjectVertex& vertex) {
    return {vertex.u, vertex.v};
}

// A flat star with its faces around the middle: no edge of it has all points on one side.
Object3D MakeStar(int tips) {
    std::vector<Vec3> positions = {{0, 0, 0}};
    std::vector<std::array<int, 3>> faces;
    for (int i = 0; i < 2 * tips; i++) {
        const float angle =
            static_cast<float>(i) * 180 * degreesToRadians / static_cast<float>(tips);
        const float radius = i % 2 == 0 ? 3.0f : 1.0f;
        positions.push_back({radius * std::cos(angle), radius * std::sin(angle), 0});
        faces.push_back({0, 1 + i, 1 + (i + 1) % (2 * tips)});
    }
    return MakeMesh(positions, faces);
}

void ExpectUnitSquare(const Object3D& object) {
    Vec2 low = MapOf(object.vertices[0]), high = low;
    for (const ObjectVertex& vertex : object.vertices) {
        low = {std::min(low.x, vertex.u), std::min(low.y, vertex.v)};
        high = {std::max(high.x, vertex.u), std::max(high.y, vertex.v)};
    }
    EXPECT_NEAR(low.x, 0, 1e-5f);
    EXPECT_NEAR(low.y, 0, 1e-5f);
    EXPECT_NEAR(high.x, 1, 1e-5f);
    EXPECT_NEAR(high.y, 1, 1e-5f);
}

int LargestTag(const Object3D& object) {
    int largest = 0;
    for (const ObjectFace& face : object.faces) {
        largest = std::max(largest, face.tag);
    }
    return largest;
}

} // namespace

TEST(RegionMapping, FlatRegionsFillTheMap) {
    Object3D plate = MakeMesh({{0, 5, 0}, {2, 5, 0}, {2, 5, 1}, {0, 5, 1}}, {{0, 1, 2}, {0, 2, 3}});
    MapPlanar(plate);
    std::set<std::pair<int, int>> corners;
    for (const ObjectVertex& vertex : plate.vertices) {
        corners.insert({std::lround(vertex.u * 1000), std::lround(vertex.v * 1000)});
    }
    EXPECT_EQ(corners, (std::set<std::pair<int, int>>{{0, 0}, {0, 1000}, {1000, 0}, {1000, 1000}}));

    Object3D grid = MakeGrid(9); // more corners than are compared one by one
    MapPlanar(grid);
    ExpectUnitSquare(grid);

    Object3D star = MakeStar(5);
    MapPlanar(star);
    ExpectUnitSquare(star);

    for (const auto create : {CreateBoxMesh, CreateBoxMeshShared}) {
        Object3D box;
        create(box, 1, 2, 3);
        MapPlanar(box);
        for (const ObjectFace& face : box.faces) {
            const Vec2 a = MapOf(box.vertices[face.n0]), b = MapOf(box.vertices[face.n1]) - a,
                       c = MapOf(box.vertices[face.n2]) - a;
            EXPECT_NEAR(std::fabs(b.x * c.y - b.y * c.x), 1, 1e-5f);
        }
    }
}

// Far from the origin, the points along a side are not quite in line.
TEST(RegionMapping, TurnedPlatesFarAway) {
    for (int i = 0; i < 360; i++) {
        Object3D grid = MakeGrid(2);
        grid.x = 3000;
        grid.ry = 0.25f * static_cast<float>(i);
        BakeObjectTransform(grid);
        MapPlanar(grid);
        for (const int corner : {0, 2, 6, 8}) {
            EXPECT_NEAR(std::fabs(grid.vertices[corner].u - 0.5f), 0.5f, 1e-3f) << i;
            EXPECT_NEAR(std::fabs(grid.vertices[corner].v - 0.5f), 0.5f, 1e-3f) << i;
        }
    }
}

TEST(RegionMapping, OnlyMarkedFacesChange) {
    Object3D box;
    CreateBoxMesh(box, 1, 2, 3);
    for (ObjectVertex& vertex : box.vertices) {
        vertex.u = vertex.v = 7;
    }
    box.faces[2].mark = 5;
    box.faces[3].mark = 6;
    MapPlanar(box);
    for (int i = 0; i < FaceCount(box); i++) {
        const bool isMarked = i == 2 || i == 3;
        EXPECT_EQ(box.faces[i].mark, isMarked ? 1 : 0);
        EXPECT_EQ(box.vertices[box.faces[i].n0].u == 7, !isMarked);
    }
}

TEST(RegionMapping, ConnectedParts) {
    // A roof is one part, but two flat regions.
    Object3D roof = MakeMesh({{0, 1, 0}, {4, 1, 0}, {0, 0, 1}, {4, 0, 1}, {0, 1, 2}, {4, 1, 2}},
                             {{0, 1, 2}, {1, 3, 2}, {2, 3, 4}, {3, 5, 4}});
    MapPlanarConnected(roof);
    ExpectUnitSquare(roof);
    EXPECT_NE(MapOf(roof.vertices[0]), MapOf(roof.vertices[4]));

    // A closed one has no outline to lay out.
    Object3D closed;
    CreateBoxMeshShared(closed, 1, 1, 1);
    const Vec2 before = MapOf(closed.vertices[3]);
    MapPlanarConnected(closed);
    EXPECT_EQ(MapOf(closed.vertices[3]), before);
}

// Panels lie around the y axis; v has to grow outward on each.
TEST(RegionMapping, RadialMapsPointOutward) {
    for (void (*const map)(Object3D&) : {MapPlanarRadial, MapPlanarConnectedRadial}) {
        std::vector<Vec3> positions;
        std::vector<std::array<int, 3>> faces;
        for (int i = 0; i < 8; i++) {
            Mat4 turn;
            Mat4RotateEulerDegrees(turn, 0, 45.0f * static_cast<float>(i) + 10, 0);
            for (const Vec3& corner : {Vec3{3, 0, -1}, {5, 0, -1}, {5, 0, 1}, {3, 0, 1}}) {
                TransformPointByMatrix(positions.emplace_back(), corner, turn);
            }
            const int first = 4 * i;
            faces.push_back({first, first + 1, first + 2});
            faces.push_back({first, first + 2, first + 3});
        }
        Object3D panels = MakeMesh(positions, faces);
        map(panels);
        for (int i = 0; i < VertexCount(panels); i++) {
            EXPECT_NEAR(panels.vertices[i].v, i % 4 == 1 || i % 4 == 2 ? 1 : 0, 1e-4f);
            EXPECT_NEAR(std::fabs(panels.vertices[i].u - 0.5f), 0.5f, 1e-4f);
        }
    }
}

TEST(RegionMapping, FramesOfABox) {
    for (RegionFrames (*const build)(Object3D&) :
         {BuildPlanarRegionFrames, BuildSmoothRegionFrames}) {
        Object3D box;
        CreateBoxMeshShared(box, 1, 2, 3);
        for (ObjectVertex& vertex : box.vertices) {
            vertex.bones = {1, 2, 3, 4};
        }
        box.keys.resize(1);
        for (const ObjectVertex& vertex : box.vertices) {
            box.keys[0].vertices.push_back({Position(vertex) * 2, {}});
        }
        const RegionFrames regions = build(box);
        EXPECT_EQ(regions.frames.size(), 7u);
        EXPECT_EQ(LargestTag(box), 6);

        // Each side has corners of its own, which keep what they had.
        ASSERT_EQ(VertexCount(box), 24);
        ASSERT_EQ(regions.coordinates.size(), 24u);
        for (const ObjectFace& face : box.faces) {
            const RegionFrame& frame = regions.frames[face.tag];
            ExpectNear(frame.normal, face.normal);
            for (int corner = 0; corner < 3; corner++) {
                const int i = Corner(face, corner);
                const Vec2 place = regions.coordinates[i];
                ExpectNear(Position(box.vertices[i]), frame.origin +
                                                          (frame.uEnd - frame.origin) * place.x +
                                                          (frame.vEnd - frame.origin) * place.y);
                EXPECT_EQ(box.vertices[i].bones[3], 4);
                ExpectNear(box.keys[0].vertices[i].position, Position(box.vertices[i]) * 2);
            }
        }
    }
}

// Textures painted on a layout rely on how its regions lie: along the edge from the corner where
// the two longest sides meet.
TEST(RegionMapping, FramesLieAlongTheFarthestEdge) {
    const std::vector<Vec3> corners = {{0, 0, 0}, {4, 0, 0}, {0, 0, 3}};
    for (const bool isTurned : {false, true}) {
        Object3D triangle =
            MakeMesh(corners, {isTurned ? std::array{0, 2, 1} : std::array{0, 1, 2}});
        const RegionFrame frame = BuildPlanarRegionFrames(triangle).frames[1];
        EXPECT_NEAR(Vec3Length(frame.uEnd - frame.origin), isTurned ? 4 : 5, 1e-5f);
    }
}

// However the rectangle lies, the frame tells where the map's own u and v grow.
TEST(RegionMapping, FramesTellTheWaysOfMaps) {
    for (const auto& [u, v] : {std::pair{Vec3{1, 0, 0}, Vec3{0, 0, 1}},
                               {Vec3{-1, 0, 0}, Vec3{0, 0, 1}},
                               {Vec3{0, 0, 1}, Vec3{1, 0, 0}},
                               {Vec3{0, 0, -1}, Vec3{1, 0, 0}},
                               {Vec3{0.6f, 0, 0.8f}, Vec3{-0.8f, 0, 0.6f}}}) {
        Object3D grid;
        CreateGridMesh(grid, 4, 2, 3);
        for (ObjectVertex& vertex : grid.vertices) {
            vertex.u = Vec3Dot(Position(vertex), u);
            vertex.v = 3 * Vec3Dot(Position(vertex), v);
        }
        const RegionFrame frame = BuildPlanarRegionFrames(grid).frames[1];
        ExpectNear(frame.mapU, u);
        ExpectNear(frame.mapV, v);
    }
}

// Round shapes have no outline, and seen from one side their faces would lie on one another.
TEST(RegionMapping, RoundShapesAreCut) {
    using Make = void (*)(Object3D&);
    for (const Make make : {Make([](Object3D& o) { CreateSphereMeshClosed(o, 1, 24); }),
                            Make([](Object3D& o) { CreateSphereMesh(o, 1, 24); }),
                            Make([](Object3D& o) { CreateTorusMesh(o, 3, 1, 24); })}) {
        Object3D object;
        make(object);
        const RegionFrames regions = BuildSmoothRegionFrames(object);
        EXPECT_GE(regions.frames.size(), 7u);
        EXPECT_LE(regions.frames.size(), 17u);
        std::vector<double> areas(regions.frames.size()); // on the map, with their sign
        std::vector<double> sizes(regions.frames.size());
        for (const ObjectFace& face : object.faces) {
            const Vec2 a = regions.coordinates[face.n0];
            const Vec2 ab = regions.coordinates[face.n1] - a, ac = regions.coordinates[face.n2] - a;
            const double area = ab.x * ac.y - ab.y * ac.x;
            areas[face.tag] += area;
            sizes[face.tag] += std::fabs(area);
        }
        for (size_t region = 1; region < areas.size(); region++) {
            EXPECT_GT(sizes[region], 0.1);
            EXPECT_NEAR(std::fabs(areas[region]), sizes[region], 1e-4);
        }
    }
}

TEST(RegionMapping, FacesWithoutArea) {
    for (int count = 0; count < 3; count++) {
        const std::vector<std::array<int, 3>> faces(count, {0, 1, 1});
        Object3D object = MakeMesh({{0, 0, 0}, {1, 0, 0}}, faces);
        MapPlanar(object);
        MapPlanarConnectedRadial(object);
        for (const RegionFrames& regions :
             {BuildPlanarRegionFrames(object), BuildSmoothRegionFrames(object)}) {
            for (const Vec2& place : regions.coordinates) {
                EXPECT_TRUE(std::isfinite(place.x) && std::isfinite(place.y));
            }
        }
        for (const ObjectVertex& vertex : object.vertices) {
            EXPECT_TRUE(std::isfinite(vertex.u) && std::isfinite(vertex.v));
        }
    }
}
