#include "engine/modeller/modelling/reducing.h"

#include <cmath>
#include <numbers>

#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/shapes/primitives.h"
#include "platform/jobs/one_thread.h"

namespace {

// Closed, with a map that has a seam both ways round.
Object3D MakeTorus(int steps, float size) {
    Object3D torus = MakeGrid(steps);
    for (ObjectVertex& vertex : torus.vertices) {
        const float angle = 2 * std::numbers::pi_v<float>;
        const float ring = 3 + std::cos(vertex.v * angle);
        SetPosition(vertex, Vec3{ring * std::cos(vertex.u * angle), std::sin(vertex.v * angle),
                                 ring * std::sin(vertex.u * angle)} *
                                size);
    }
    ComputeVertexNormals(torus);
    return torus;
}

} // namespace

TEST(Reducing, ClosedMeshesStayClosedAtAnySize) {
    for (const float size : {0.0001f, 1.0f, 10000.0f}) {
        for (const int percent : {100, 85, 50, 10}) {
            SCOPED_TRACE(testing::Message() << size << ", " << percent << " %");
            const Object3D torus = MakeTorus(32, size);
            const auto reduced = ReduceFaces(torus, percent, ReduceProfile::KeepBorders);
            ASSERT_NE(reduced, nullptr);
            EXPECT_NEAR(FaceCount(*reduced), 2048 * percent / 100, 2);
            ScaleVertexPositions(*reduced, 1 / size);
            EXPECT_TRUE(IsClosed(*reduced));
            const double volume = 2 * std::numbers::pi * std::numbers::pi * 3;
            EXPECT_NEAR(std::abs(EnclosedVolume(*reduced)), volume, volume * 0.06);
            for (const ObjectVertex& vertex : reduced->vertices) {
                EXPECT_GE(std::min(vertex.u, vertex.v), -0.02f);
                EXPECT_LE(std::max(vertex.u, vertex.v), 1.02f);
            }
            EXPECT_LT(VertexCount(*reduced), FaceCount(*reduced) * 0.5 + 160);
        }
    }
}

TEST(Reducing, ABodyKeepsAnInside) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    for (const int percent : {5, 15, 35}) {
        const auto reduced = ReduceFaces(box, percent, ReduceProfile::WithBorders);
        ASSERT_NE(reduced, nullptr);
        EXPECT_TRUE(IsClosed(*reduced));
        EXPECT_GT(std::abs(EnclosedVolume(*reduced)), 0.1) << percent;
    }
}

// Only what divides their sides can go, however few faces are wanted.
TEST(Reducing, BoardsAndBeamsKeepTheirShape) {
    Object3D building;
    for (int i = 0; i < 20; i++) {
        Object3D part;
        CreateBoxMesh(part, i % 2 == 0 ? 3 : 0.4f, 4, 0.4f);
        for (ObjectVertex& vertex : part.vertices) {
            vertex.x += static_cast<float>(5 * i);
        }
        MergeObjectInto(building, &part);
    }
    const auto divided = Tesselate(building);
    for (const int percent : {50, 5}) {
        const auto reduced = ReduceFaces(*divided, percent, ReduceProfile::KeepShape);
        ASSERT_NE(reduced, nullptr);
        EXPECT_EQ(FaceCount(*reduced), percent == 50 ? 480 : 240);
        EXPECT_TRUE(IsClosed(*reduced));
        EXPECT_NEAR(EnclosedVolume(*reduced), EnclosedVolume(building), 1e-3);
    }
    // Stored lines rely on getting the number that they ask for.
    EXPECT_EQ(FaceCount(*ReduceFaces(building, 50, ReduceProfile::KeepBorders)), 120);
}

// Edges that collapse at the same time give what they give one after the other.
TEST(Reducing, SameOnOneThread) {
    Object3D torus = MakeTorus(150, 1);
    for (ObjectVertex& vertex : torus.vertices) {
        vertex.y += 0.01f * std::sin(90 * vertex.u) * std::sin(70 * vertex.v);
    }
    ComputeVertexNormals(torus);
    const auto placesOf = [](const Object3D& object) {
        std::vector<Vec3> places;
        for (const ObjectFace& face : object.faces) {
            std::ranges::copy(FaceCorners(object, face), std::back_inserter(places));
        }
        return places;
    };
    const auto onAll = ReduceFaces(torus, 30, ReduceProfile::KeepBorders);
    const OneThread alone(true);
    const auto onOne = ReduceFaces(torus, 30, ReduceProfile::KeepBorders);
    EXPECT_EQ(FaceCount(*onOne), 2 * 150 * 150 * 30 / 100);
    EXPECT_TRUE(placesOf(*onAll) == placesOf(*onOne));
}

TEST(Reducing, AFlatSheetKeepsItsOutlineAndMap) {
    const auto reduced = ReduceFaces(MakeGrid(16), 5, ReduceProfile::WithBorders);
    ASSERT_NE(reduced, nullptr);
    EXPECT_LE(FaceCount(*reduced), 26);
    double area = 0;
    for (const ObjectFace& face : reduced->faces) {
        const auto [p0, p1, p2] = FaceCorners(*reduced, face);
        area += Vec3Length(Cross(p1 - p0, p2 - p0)) / 2;
    }
    EXPECT_NEAR(area, 256, 0.01);
    for (const ObjectVertex& vertex : reduced->vertices) {
        EXPECT_NEAR(vertex.u, vertex.x / 16, 1e-4);
        EXPECT_NEAR(vertex.v, vertex.z / 16, 1e-4);
    }
}

TEST(Reducing, OnlyTheSelectionChanges) {
    Object3D torus = MakeTorus(32, 1);
    for (int i = 0; i < 1024; i++) {
        torus.faces[i].mark = 1;
    }
    for (const ReduceProfile profile : {ReduceProfile::KeepBorders, ReduceProfile::WithBorders}) {
        const auto reduced = ReduceFacesInSelection(torus, 50, profile);
        ASSERT_NE(reduced, nullptr);
        EXPECT_NEAR(FaceCount(*reduced), 1536, 2);
        EXPECT_TRUE(IsClosed(*reduced));
    }
}

TEST(Reducing, ObjectsWithoutFacesGiveNothing) {
    EXPECT_EQ(ReduceFaces({}, 50, ReduceProfile::KeepBorders), nullptr);
    const Object3D point = MakeMesh({{0, 0, 0}, {0, 0, 0}, {0, 0, 0}}, {{0, 1, 2}});
    EXPECT_EQ(ReduceFaces(point, 50, ReduceProfile::KeepBorders), nullptr);
}

TEST(Reducing, NothingIsReducedToNoFaces) {
    Object3D triangle = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}}, {{0, 1, 2}});
    ComputeVertexNormals(triangle);
    Object3D quad = MakeGrid(1);
    ComputeVertexNormals(quad);
    for (const Object3D* object : {&triangle, &quad}) {
        for (const int percent : {0, 10, 50}) {
            const auto reduced = ReduceFaces(*object, percent, ReduceProfile::WithBorders);
            EXPECT_TRUE(reduced == nullptr || !reduced->faces.empty()) << percent;
        }
    }
}

TEST(Reducing, NearMapsAreWeldedWhenAskedFor) {
    for (const WeldedMaps maps : {WeldedMaps::Same, WeldedMaps::Near}) {
        Object3D sheet =
            MakeMesh({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 0}, {1, 0, 1}, {0, 0, 1}},
                     {{0, 1, 2}, {3, 4, 5}});
        for (int i = 3; i < 6; i++) {
            sheet.vertices[i].u = 0.03f;
        }
        RebuildAddedObjectMesh(sheet, maps);
        EXPECT_EQ(VertexCount(sheet), maps == WeldedMaps::Near ? 4 : 6);
    }
}
