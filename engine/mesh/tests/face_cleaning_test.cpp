#include "engine/mesh/face_cleaning.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/mesh/weld.h"
#include "engine/shapes/primitives.h"

namespace {

// A flat grid, looking up, of n * n squares with the side 1.
Object3D MakeFlatGrid(int n) {
    Object3D grid;
    CreateGridMesh(grid, static_cast<float>(n), static_cast<float>(n), n);
    for (ObjectFace& face : grid.faces) {
        face.tag = 0;
    }
    return grid;
}

template <typename Test>
void RemoveFaces(Object3D& object, Test goes) {
    std::erase_if(object.faces, [&](const ObjectFace& face) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        return goes((p0 + p1 + p2) * (1.0f / 3));
    });
    ComputeVertexNormals(object);
}

double Area(const Object3D& object) {
    double area = 0;
    for (const ObjectFace& face : object.faces) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        area += Vec3Length(Cross(p2 - p0, p1 - p0)) / 2;
    }
    return area;
}

} // namespace

TEST(FaceCleaning, FlatShapesKeepTheirOutlines) {
    const struct {
        const char* name;
        bool (*goes)(const Vec3& centre); // which faces of a grid of 6 * 6 are left out
        int faces, vertices;
        double area;
    } cases[] = {
        {"square", [](const Vec3&) { return false; }, 2, 4, 36},
        {"frame", [](const Vec3& c) { return std::fabs(c.x) < 1 && std::fabs(c.z) < 1; }, 8, 8, 32},
        {"two holes that touch at a corner",
         [](const Vec3& c) { return c.x * c.z > 0 && std::fabs(c.x) < 1 && std::fabs(c.z) < 1; },
         12, 11, 34},
        {"hole that touches the outline",
         [](const Vec3& c) { return c.x + c.z > 1 && c.x < 2 && c.z < 2 && c.x > 1 && c.z > 1; }, 8,
         8, 35},
        {"two squares that touch at a corner", [](const Vec3& c) { return c.x * c.z > 0; }, 4, 8,
         18},
        {"nothing", [](const Vec3&) { return true; }, 0, 0, 0},
    };
    for (const auto& c : cases) {
        for (const float scale : {1.0f, 0.001f}) {
            SCOPED_TRACE(testing::Message() << c.name << " at the scale " << scale);
            Object3D grid = MakeFlatGrid(6);
            RemoveFaces(grid, c.goes);
            ScaleVertexPositions(grid, scale);
            for (const auto& result :
                 {MergeCoplanarFaces(grid), CleanFaces(grid), WeldAndCleanFaces(grid)}) {
                EXPECT_EQ(FaceCount(*result), c.faces);
                EXPECT_EQ(VertexCount(*result), c.vertices);
                EXPECT_NEAR(Area(*result) / (scale * scale), c.area, 1e-4);
                for (const ObjectFace& face : result->faces) {
                    EXPECT_NEAR(Vec3Dot(face.normal, grid.faces[0].normal), 1, 1e-5);
                }
            }
        }
    }
}

TEST(FaceCleaning, RegionsShareNoVertices) {
    Object3D box;
    CreateBoxMeshShared(box, 1, 2, 3);
    box.keys.push_back({"wide", std::vector<KeyVertex>(8)});
    for (int i = 0; i < 8; i++) {
        box.keys[0].vertices[i].position = Position(box.vertices[i]) * 2;
    }
    box.name = "crate";
    const auto result = MergeCoplanarFaces(box);
    EXPECT_EQ(FaceCount(*result), 12);
    EXPECT_EQ(result->name, "crate");
    ASSERT_EQ(VertexCount(*result), 24);
    for (int i = 0; i < 24; i++) {
        EXPECT_EQ(result->keys.at(0).vertices.at(i).position, Position(result->vertices[i]) * 2);
    }
}

TEST(FaceCleaning, TagsPartRegions) {
    Object3D grid = MakeFlatGrid(4);
    for (ObjectFace& face : grid.faces) {
        const auto [p0, p1, p2] = FaceCorners(grid, face);
        const float x = (p0 + p1 + p2).x;
        face.tag = x < 0 ? 0 : x < 3 ? 1 : 2;
        face.nt = static_cast<int16_t>(5 + face.tag);
    }
    EXPECT_NEAR(Area(*MergeCoplanarFaces(grid)), 8, 1e-4);
    const auto result = MergeCoplanarFaces(grid, 2);
    ASSERT_EQ(FaceCount(*result), 4);
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(result->faces[i].tag, i / 2);
        EXPECT_EQ(result->faces[i].nt, 5 + i / 2);
    }
}

TEST(FaceCleaning, FacesThatLookDifferentStayApart) {
    const struct {
        const char* name;
        void (*change)(ObjectFace& face);
    } cases[] = {{"texture", [](ObjectFace& face) { face.nt = 1; }},
                 {"second texture", [](ObjectFace& face) { face.nt2 = 1; }},
                 {"blending", [](ObjectFace& face) { face.ref = 1; }}};
    for (const auto& c : cases) {
        Object3D grid = MakeFlatGrid(4);
        for (ObjectFace& face : grid.faces) {
            const auto [p0, p1, p2] = FaceCorners(grid, face);
            if ((p0 + p1 + p2).x > 0) {
                c.change(face);
            }
        }
        for (const auto& result :
             {MergeCoplanarFaces(grid), CleanFaces(grid), WeldAndCleanFaces(grid)}) {
            ASSERT_EQ(FaceCount(*result), 4) << c.name;
            for (int i = 0; i < 4; i++) {
                const auto [p0, p1, p2] = FaceCorners(*result, result->faces[i]);
                ObjectFace expected = grid.faces[0];
                if ((p0 + p1 + p2).x > 0) {
                    c.change(expected);
                }
                EXPECT_EQ(result->faces[i].nt, expected.nt) << c.name;
                EXPECT_EQ(result->faces[i].nt2, expected.nt2) << c.name;
                EXPECT_EQ(result->faces[i].ref, expected.ref) << c.name;
            }
        }
    }
}

// One side has two textures, which meet in the middle of its edges. Where `isSplit`, a seam of the
// map parts it from the others.
TEST(FaceCleaning, ClosedBodiesStayClosed) {
    for (const bool isSplit : {false, true}) {
        SCOPED_TRACE(isSplit);
        Object3D box;
        (isSplit ? CreateBoxMesh : CreateBoxMeshShared)(box, 10, 10, 10);
        const auto fine = Tesselate(*Tesselate(box));
        for (ObjectFace& face : fine->faces) {
            const auto [p0, p1, p2] = FaceCorners(*fine, face);
            const Vec3 middle = (p0 + p1 + p2) * (1.0f / 3);
            face.tag = 0;
            face.nt = middle.x > 0 && middle.y > 4.9f ? 1 : 0;
        }
        ComputeVertexNormals(*fine);
        ASSERT_TRUE(IsClosed(*fine));
        for (const auto& result :
             {MergeCoplanarFaces(*fine), MergeCoplanarFacesExactly(*fine, 1), CleanFaces(*fine),
              CleanFaces(*fine, true)}) { // without a border to keep
            EXPECT_TRUE(IsClosed(*result));
            // The seam's ends are corners of two sides beside it.
            EXPECT_EQ(FaceCount(*result), 5 * 2 + 4 + 2);
        }
    }
}

// Of two fields side by side one is parted in the middle of their common edge.
TEST(FaceCleaning, CutFacesTakeNoPointsOfOthers) {
    Object3D grid = MakeFlatGrid(4);
    for (ObjectFace& face : grid.faces) {
        const auto [p0, p1, p2] = FaceCorners(grid, face);
        const Vec3 middle = (p0 + p1 + p2) * (1.0f / 3);
        face.tag = middle.x < 0 ? 0 : middle.z < 0 ? 1 : 2;
    }
    const auto result = MergeCutFaces(grid, 3);
    EXPECT_EQ(FaceCount(*result), 3 * 2);
    EXPECT_NEAR(Area(*result), 16, 1e-4);
}

// The flat top runs around a narrow face that leans, and whose tip looks like a spike of the top.
TEST(FaceCleaning, NarrowFacesInFlatSidesKeepTheirTips) {
    std::vector<std::array<int, 3>> faces;
    for (int i = 0; i < 6; i++) {
        faces.push_back({i, (i + 1) % 6, 6});
        faces.push_back({(i + 1) % 6, i, 7});
    }
    Object3D body = MakeMesh({{0.0005f, 0, 0.4f},
                              {5, 0, 0.4f},
                              {5, 0, -5},
                              {-5, 0, -5},
                              {-5, 0, 0.4f},
                              {-0.0005f, 0.001f, 0.4f},
                              {0, 0, 0},
                              {0, 5, -1}},
                             faces);
    ComputeVertexNormals(body);
    ASSERT_TRUE(IsClosed(body));
    EXPECT_TRUE(IsClosed(*MergeCoplanarFaces(body)));
    EXPECT_TRUE(IsClosed(*CleanFaces(body)));
}

// As cuts leave them in models that run through themselves: an outline that turns back on a line,
// and layers in one plane that have no vertices in common with the sides around them.
TEST(FaceCleaning, BodiesWithLayersStayClosed) {
    struct {
        const char* name;
        Object3D body;
    } cases[] = {
        {"line", MakeMesh({{-4, 0, 0}, {1, 0, 0}, {-1, 0, 0}, {4, 0, 0}, {0, 0, 5}, {0, 5, 1}},
                          {{0, 2, 4},
                           {2, 1, 4},
                           {1, 3, 4},
                           {1, 2, 0},
                           {1, 2, 3},
                           {1, 0, 5},
                           {2, 1, 5},
                           {3, 2, 5},
                           {4, 3, 5},
                           {0, 4, 5}})},
        {"layers", MakeMesh({{1, 0, 1},
                             {1, 1, 1},
                             {2, 2, 0},
                             {0, 0, 0},
                             {2, 0, 0},
                             {2, 0, 1},
                             {1, 2, 1},
                             {2, 0, 1},
                             {1, 1, 1},
                             {1, 2, 1},
                             {1, 0, 1},
                             {1, 0, 0},
                             {2, 1, 0}},
                            {{0, 1, 2},
                             {0, 2, 3},
                             {0, 3, 1},
                             {1, 3, 2},
                             {4, 5, 6},
                             {4, 6, 1},
                             {4, 1, 5},
                             {7, 8, 9},
                             {0, 5, 4},
                             {0, 4, 1},
                             {10, 8, 7},
                             {5, 1, 4},
                             {11, 1, 12},
                             {11, 12, 6},
                             {11, 6, 1},
                             {1, 6, 12}})},
    };
    for (auto& [name, body] : cases) {
        SCOPED_TRACE(name);
        ComputeVertexNormals(body);
        ASSERT_TRUE(IsClosed(body));
        EXPECT_TRUE(IsClosed(*MergeCoplanarFaces(body)));
        EXPECT_TRUE(IsClosed(*CleanFaces(body)));
    }
}

// A slight bend is flat enough for the cleaner only.
TEST(FaceCleaning, BendsAndFacesWithoutArea) {
    Object3D grid = MakeFlatGrid(2);
    for (ObjectVertex& vertex : grid.vertices) {
        vertex.y = vertex.x > 0.5f ? 0.02f : 0;
    }
    grid.faces.push_back(grid.faces[0]);
    grid.faces.back().n2 = grid.faces.back().n1;
    ComputeVertexNormals(grid);
    EXPECT_EQ(VertexCount(*MergeCoplanarFaces(grid)), 8);
    EXPECT_EQ(VertexCount(*CleanFaces(grid)), 6);
}

// Two layers of faces at one place have no outline that could be filled.
TEST(FaceCleaning, RegionsThatCannotBeRebuiltStay) {
    Object3D grid = MakeFlatGrid(3);
    const std::vector<ObjectFace> layer(grid.faces.begin(), grid.faces.begin() + 7);
    grid.faces.insert(grid.faces.end(), layer.begin(), layer.end());
    const double area = Area(grid);
    EXPECT_NEAR(Area(*MergeCoplanarFaces(grid)), area, 1e-4);
    EXPECT_NEAR(Area(*CleanFaces(grid)), area, 1e-4);
}

// A cloth that lies flat at first, and a limb with a joint.
TEST(FaceCleaning, WhatKeysOrBonesBendKeepsItsFaces) {
    Object3D cloth = MakeFlatGrid(4);
    cloth.keys = {{"flat", std::vector<KeyVertex>(cloth.vertices.size())},
                  {"hung over a bar", std::vector<KeyVertex>(cloth.vertices.size())}};
    for (int i = 0; i < VertexCount(cloth); i++) {
        const Vec3 place = Position(cloth.vertices[i]);
        cloth.keys[0].vertices[i].position = place;
        cloth.keys[1].vertices[i].position = place + Vec3{0, std::fabs(place.x), 0};
    }
    Object3D limb = MakeFlatGrid(4);
    for (ObjectVertex& vertex : limb.vertices) {
        vertex.bones[0] = vertex.x > 0.5f ? 1 : 0;
        vertex.weights = {1, 0, 0, 0};
    }
    for (const bool merges : {true, false}) {
        const auto clean = [merges](const Object3D& object) {
            return merges ? MergeCoplanarFaces(object) : WeldAndCleanFaces(object);
        };
        const auto cleanCloth = clean(cloth);
        EXPECT_EQ(FaceCount(*cleanCloth), 4);
        ApplyAnimationKey(*cleanCloth, 1);
        EXPECT_NEAR(Area(*cleanCloth), 16 * std::sqrt(2), 1e-3);

        // Two stiff parts, and the eight faces between them, whose corners both have.
        const auto cleanLimb = clean(limb);
        EXPECT_EQ(FaceCount(*cleanLimb), 5 + 8 + 5);
        EXPECT_NEAR(Area(*cleanLimb), 16, 1e-4);
    }
}
