#include <gtest/gtest.h>

#include <cmath>

#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/dressing/face_pyramid.h"
#include "engine/modeller/dressing/face_templates.h"
#include "engine/modeller/dressing/relief_mesh.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

// Its six sides share no vertices.
Object3D Box(float x, float y, float z) {
    Object3D box;
    CreateBoxMesh(box, x, y, z);
    ComputeVertexNormals(box);
    for (ObjectFace& face : box.faces) {
        face.mark = 0;
    }
    return box;
}

// Marks the side whose outer normal is this one.
void MarkSide(Object3D& mesh, const Vec3& normal) {
    for (ObjectFace& face : mesh.faces) {
        if (Vec3Dot(face.normal, normal) > 0.9f) {
            face.mark = 1;
        }
    }
}

// The small box at the end of the mesh, as copies come last.
Object3D LastFaces(const Object3D& mesh, int count) {
    Object3D part;
    part.vertices = mesh.vertices;
    part.faces.assign(mesh.faces.end() - count, mesh.faces.end());
    return part;
}

} // namespace

// Whatever stands on a side of a box looks outwards with all its faces, also in a mesh that is
// stored inside out.
TEST(FaceTemplates, QuadsCarryTheTemplateOutside) {
    for (const bool isInward : {false, true}) {
        for (const Vec3& side : {Vec3{0, -1, 0}, Vec3{1, 0, 0}, Vec3{0, 0, -1}}) {
            SCOPED_TRACE(testing::Message() << isInward << " " << side.x << side.y << side.z);
            Object3D target = Box(10, 10, 10), shape = Box(2, 1, 2);
            for (ObjectVertex& vertex : shape.vertices) {
                vertex.y -= 0.5f; // it stands on its origin
            }
            MarkSide(target, side);
            if (isInward) {
                InvertFaceOrientationAndNormals(target);
                InvertFaceOrientationAndNormals(shape);
            }
            const auto result = ReplaceQuadsWithTemplate(target, shape, {.isInward = isInward});
            ASSERT_NE(result, nullptr);
            EXPECT_EQ(FaceCount(*result), 10 + 12);
            const Object3D copy = LastFaces(*result, 12);
            EXPECT_NEAR(EnclosedVolume(copy), isInward ? -100 : 100, 0.1f); // 10 x 10, and 1 high
            const ObjectBounds all = VertexBounds(*result);
            EXPECT_NEAR(std::max(Vec3Dot(all.max, side), Vec3Dot(all.min, side)), 6, 0.01f);
        }
    }
}

// They share all three edges, so there is no quad.
TEST(FaceTemplates, BothSidesOfATriangleStay) {
    Object3D target = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}}, {{0, 1, 2}, {0, 2, 1}});
    for (ObjectFace& face : target.faces) {
        face.mark = 1;
    }
    EXPECT_EQ(ReplaceQuadsWithTemplate(target, Box(1, 1, 1), {}), nullptr);
}

TEST(FaceTemplates, EachGroupGetsItsCopy) {
    Object3D target = Box(10, 10, 10);
    const Object3D shape = Box(1, 2, 1);
    EXPECT_EQ(ReplaceFaceGroupsWithTemplate(target, shape, GroupFit::Box), nullptr);
    MarkSide(target, {0, -1, 0});
    MarkSide(target, {0, 1, 0});
    for (const GroupFit fit : {GroupFit::Box, GroupFit::MapStrip}) {
        const auto result = ReplaceFaceGroupsWithTemplate(target, shape, fit);
        ASSERT_NE(result, nullptr);
        EXPECT_EQ(FaceCount(*result), 8 + 2 * 12);
        EXPECT_NEAR(EnclosedVolume(LastFaces(*result, 24)), 4, 0.01f); // unscaled
        EXPECT_EQ(result->faces.back().mark, 1);
        EXPECT_EQ(result->faces.front().mark, 0);
    }
    const auto single = ReplaceSelectionOnOrientedBox(target, shape);
    ASSERT_NE(single, nullptr);
    EXPECT_EQ(FaceCount(*single), 8 + 12);
}

TEST(FaceTemplates, FillsPartsAtTheirSize) {
    Object3D target = Box(10, 4, 10);
    const Object3D shape = Box(1, 0.5f, 1);
    RandomCursor random;
    const auto all = FillFaceGroupsWithTemplate(target, shape, {}, random);
    ASSERT_NE(all, nullptr);
    EXPECT_EQ(FaceCount(*all), 12); // nothing is selected: the whole box is one part
    EXPECT_NEAR(Vec3Length(VertexBounds(*all).max - VertexBounds(*all).min), 14.7f, 5);

    MarkSide(target, {0, -1, 0});
    MarkSide(target, {0, 1, 0});
    for (const FillOptions& options :
         {FillOptions{}, FillOptions{.randomSize = true}, FillOptions{.upright = true}}) {
        const auto result = FillFaceGroupsWithTemplate(target, shape, options, random);
        ASSERT_NE(result, nullptr);
        EXPECT_EQ(FaceCount(*result), 8 + 2 * 12);
        EXPECT_GT(EnclosedVolume(LastFaces(*result, 24)), 1);
    }
    // Squares lie on the sides and look outwards.
    const auto squares = FillFaceGroupsWithQuads(target, {}, random);
    ASSERT_NE(squares, nullptr);
    EXPECT_EQ(FaceCount(*squares), 8 + 4);
    for (const ObjectFace& face : LastFaces(*squares, 4).faces) {
        EXPECT_GT(Vec3Dot(face.normal, Position(squares->vertices[face.n0])), 1.9f);
    }
}

// The surface stays closed, and as large as the height field says.
TEST(ReliefMesh, CarvesTilesWithoutHoles) {
    const Object3D target = Box(10, 10, 10);
    Object3D relief = Box(4, 1, 4); // level: each tile rises but for its margin
    for (const int scale : {500, 550, 450}) {
        SCOPED_TRACE(scale);
        const auto made = AddBankDetails(target, relief, {.scale = scale, .grid = 20});
        ASSERT_EQ(made.index(), 0u);
        const Object3D& result = *std::get<0>(made);
        EXPECT_GT(FaceCount(result), 3000);
        float area = 0;
        for (const ObjectFace& face : result.faces) {
            const auto [a, b, c] = FaceCorners(result, face);
            area += Vec3Length(Cross(b - a, c - a)) / 2;
        }
        if (scale == 500) {
            EXPECT_NEAR(area, 600, 0.1f);
            EXPECT_NEAR(EnclosedVolume(result), 1000, 0.5f);
        } else {
            EXPECT_EQ(EnclosedVolume(result) > 1000, scale > 500);
        }
    }
    const auto refused = AddBankDetails(target, Box(40, 1, 40), {.grid = 0});
    ASSERT_EQ(refused.index(), 1u);
    EXPECT_EQ(std::get<1>(refused), ReliefProblem::TooFineGrid);
}

TEST(ReliefMesh, NewVerticesFollowBonesAndKeys) {
    Object3D target = Box(10, 10, 10);
    VertexKey& key = target.keys.emplace_back();
    for (ObjectVertex& vertex : target.vertices) {
        vertex.bones = {3, 4, 0, 0};
        vertex.weights = {0.5f + vertex.x * 0.1f, 0.5f - vertex.x * 0.1f, 0, 0};
        key.vertices.push_back({Position(vertex) * 2, {}});
    }
    const auto made = AddBankDetails(target, Box(4, 1, 4), {.scale = 500, .grid = 20});
    ASSERT_EQ(made.index(), 0u);
    const Object3D& result = *std::get<0>(made);
    EXPECT_GT(VertexCount(result), 1000);
    ASSERT_EQ(result.keys.size(), 1u);
    ASSERT_EQ(result.keys[0].vertices.size(), result.vertices.size());
    for (size_t i = 0; i < result.vertices.size(); i++) {
        const ObjectVertex& vertex = result.vertices[i];
        ASSERT_EQ(vertex.bones[0], 3);
        ASSERT_NEAR(vertex.weights[0], 0.5f + vertex.x * 0.1f, 1e-4f);
        ASSERT_LT(Vec3Length(result.keys[0].vertices[i].position - Position(vertex) * 2), 1e-3f);
    }
}

TEST(ReliefMesh, BendsBetweenTwoBones) {
    Object3D target = Box(10, 10, 10);
    for (ObjectVertex& vertex : target.vertices) {
        vertex.bones = {static_cast<uint16_t>(vertex.x < 0 ? 3 : 5), 0, 0, 0};
        vertex.weights = {1, 0, 0, 0};
    }
    const auto made = AddBankDetails(target, Box(4, 1, 4), {.scale = 500, .grid = 20});
    ASSERT_EQ(made.index(), 0u);
    for (const ObjectVertex& vertex : std::get<0>(made)->vertices) {
        const float share = vertex.bones[0] == 5 ? vertex.weights[0] : 1 - vertex.weights[0];
        ASSERT_NEAR(share, 0.5f + vertex.x * 0.1f, 1e-4f);
    }
}

// Only four have room.
TEST(ReliefMesh, BonesLeaveNoWeightBehind) {
    Object3D target = Box(10, 10, 10);
    for (ObjectVertex& vertex : target.vertices) {
        const uint16_t first = vertex.x < 0 ? 3 : 13;
        vertex.bones = {first, static_cast<uint16_t>(first + 1), static_cast<uint16_t>(first + 2)};
        vertex.weights = {0.6f, 0.3f, 0.1f};
    }
    const auto made = AddBankDetails(target, Box(4, 1, 4), {.scale = 500, .grid = 20});
    ASSERT_EQ(made.index(), 0u);
    for (const ObjectVertex& vertex : std::get<0>(made)->vertices) {
        const auto& weights = vertex.weights;
        ASSERT_NEAR(weights[0] + weights[1] + weights[2] + weights[3], 1, 1e-4f);
    }
}

TEST(FacePyramid, KeepsTheMeshClosed) {
    for (const float height : {1.0f, -1.0f}) {
        Object3D mesh = Box(10, 10, 10);
        const auto [a, b, c] = FaceCorners(mesh, mesh.faces[0]);
        SplitFaceIntoPyramid(mesh, {.point = (a + b + c) * (1 / 3.0f), .height = height});
        EXPECT_EQ(FaceCount(mesh), 12 + 8);
        EXPECT_EQ(EnclosedVolume(mesh) > 1000, height > 0);
        EXPECT_NEAR(EnclosedVolume(mesh), 1000, 2);
    }
}
