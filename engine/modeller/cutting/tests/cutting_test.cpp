#include <gtest/gtest.h>

#include <cmath>

#include "engine/geometry/surface.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/cutting/capped_cuts.h"
#include "engine/modeller/cutting/local_cuts.h"
#include "engine/modeller/cutting/object_cutters.h"
#include "engine/modeller/cutting/texture_patches.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

std::unique_ptr<Object3D> Box(float x, float y, float z) {
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, x, y, z);
    ComputeVertexNormals(*box);
    return box;
}

double Area(const Object3D& mesh) {
    double area = 0;
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        area += Vec3Length(Cross(b - a, c - a)) / 2;
    }
    return area;
}

double Volume(const Object3D& mesh) {
    const Surface surface = MakeSurface(mesh);
    return surface.isClosed ? EnclosedVolume(surface) : 0;
}

} // namespace

TEST(ObjectCutters, APlaneLeavesWhatLiesBehindIt) {
    const auto box = Box(1, 1, 1);
    box->x = 5;
    const auto half = ClipObjectByPlane(*box, {0, 2, 0}, 0);
    ASSERT_NE(half, nullptr);
    EXPECT_NEAR(Area(*half), 3, 1e-4);
    EXPECT_NEAR(VertexBounds(*half).max.y, 0, 1e-5);
    EXPECT_EQ(half->x, 5);
    EXPECT_EQ(ClipObjectByPlane(*box, {0, 1, 0}, 1), nullptr);
}

// Seen from above, the square covers a quarter of the box.
TEST(ObjectCutters, FacesTakeWhatLiesOverThem) {
    const auto box = Box(4, 4, 4);
    Object3D square;
    AllocateVerticesAndFaces(square, 4, 2);
    constexpr Vec3 corners[] = {{0, 9, 0}, {2, 9, 0}, {2, 9, 2}, {0, 9, 2}};
    for (int i = 0; i < 4; i++) {
        SetPosition(square.vertices[i], corners[i]);
    }
    SetFaceIndices(square.faces[0], 0, 1, 2);
    SetFaceIndices(square.faces[1], 0, 2, 3);
    square.faces[0].tag = square.faces[1].tag = 1;
    const auto byFaces = CutObjectByTaggedFaces(*box, square);
    const auto byRegion = CutObjectByTaggedRegion(*box, square);
    ASSERT_TRUE(byFaces != nullptr && byRegion != nullptr);
    EXPECT_NEAR(Area(*byFaces), 2 * 4 + 2 * 8, 1e-3);
    EXPECT_NEAR(Area(*byRegion), 2 * 4 + 2 * 8, 1e-3);
    EXPECT_LE(FaceCount(*byRegion), FaceCount(*byFaces));
}

TEST(ObjectCutters, NineTilesMakeTheObject) {
    const auto box = Box(6, 1, 3);
    double area = 0;
    for (const auto& piece : CutObject3x3(*box, {.dimensionX = 6, .dimensionZ = 3})) {
        ASSERT_NE(piece, nullptr);
        EXPECT_NEAR(ObjectExtentAlongAxis(*piece, 0), 2, 1e-4);
        EXPECT_NEAR(ObjectExtentAlongAxis(*piece, 2), 1, 1e-4);
        area += Area(*piece);
    }
    EXPECT_NEAR(area, Area(*box), 1e-3);
    area = 0;
    for (const auto& piece : CutObject3x3(*box, {.borderX = -20, .borderZ = -20})) {
        area += piece != nullptr ? Area(*piece) : 0;
    }
    EXPECT_NEAR(area, Area(*box), 1e-3);
}

// Faces in the plane of a cut belong to the part behind it, and to no other.
TEST(ObjectCutters, FacesInThePlaneAreKeptOnce) {
    EXPECT_NEAR(Area(*ClipObjectByPlane(*Box(1, 1, 1), {0, 1, 0}, -0.5f)), 6, 1e-4);
    const auto box = Box(6, 1, 3), inner = Box(2, 1, 1); // whose sides lie in the cuts
    MergeObjectInto(*box, inner.get());
    double area = 0;
    for (const auto& piece : CutObject3x3(*box, {.dimensionX = 6, .dimensionZ = 3})) {
        area += Area(*piece);
    }
    EXPECT_NEAR(area, Area(*box), 1e-3);
}

TEST(CappedCuts, BothPartsAreClosed) {
    for (const bool isInward : {false, true}) {
        const auto box = Box(2, 4, 6);
        if (isInward) {
            InvertFaceOrientationAndNormals(*box);
        }
        box->x = 10;
        box->ry = 90; // it is six wide now
        const double sign = isInward ? -1 : 1;
        const CutPieces split = SplitObjectAtPoint(*box, {11, 0, 0}, {1, 0, 0}, 1);
        ASSERT_TRUE(split[0] && split[1]);
        EXPECT_NEAR(Volume(*split[0]) * sign, 4 * 8, 1e-2);
        EXPECT_NEAR(Volume(*split[1]) * sign, 2 * 8, 1e-2);
        EXPECT_NEAR(split[0]->x + VertexBounds(*split[0]).max.x, 11, 1e-3);

        const CutPieces slices = SliceObjectAtPoint(*box, {11, 0, 0}, {1, 0, 0}, 1);
        ASSERT_TRUE(slices[0] && slices[1]);
        EXPECT_NEAR(VertexBounds(*slices[1]).max.x, 13, 1e-3);

        const CutPieces broken = BreakObjectAtFace(*box, {.face = 0, .raises = true});
        ASSERT_TRUE(broken[0] && broken[1]);
        EXPECT_NEAR((Volume(*broken[0]) + Volume(*broken[1])) * sign, 48, 1e-2);
    }
    const CutPieces missed = SplitObjectAtPoint(*Box(1, 1, 1), {5, 0, 0}, {1, 0, 0}, 1);
    EXPECT_TRUE(missed[0] != nullptr && missed[1] == nullptr);
}

TEST(LocalCuts, WhatLiesInTheOtherBoxGoes) {
    const auto a = Box(4, 4, 4), b = Box(4, 4, 4);
    b->x = b->y = b->z = 2;
    EXPECT_NEAR(Area(*CutObjectLocally(*a, *b)), 84, 1e-2);
    JobControl control;
    control.cancelled = true;
    EXPECT_EQ(CutObjectLocally(*a, *b, &control), nullptr);
    b->x = 9;
    EXPECT_EQ(FaceCount(*CutObjectLocally(*a, *b)), FaceCount(*a));
}

// A rough cutter crosses each face with many of its own.
TEST(LocalCuts, RoughCuttersMakeFewPieces) {
    const auto box = Box(4, 4, 4);
    Object3D ball;
    CreateSphereMeshClosed(ball, 2, 40);
    for (ObjectVertex& vertex : ball.vertices) {
        SetPosition(vertex,
                    Position(vertex) * (1 + 0.1f * std::sin(97 * vertex.x + 31 * vertex.z)));
    }
    ComputeVertexNormals(ball);
    ball.y = -2;
    const auto cut = CutObjectLocally(*box, ball);
    ASSERT_NE(cut, nullptr);
    EXPECT_LT(FaceCount(*cut), FaceCount(ball) / 4);
}

TEST(LocalCuts, OfCrossedFacesTheFirstStays) {
    const auto box = Box(4, 4, 4);
    EXPECT_EQ(FaceCount(*RemoveCrossedFaces(*box)), FaceCount(*box));
    Object3D crossed;
    AllocateVerticesAndFaces(crossed, 6, 2);
    constexpr Vec3 corners[] = {{-2, 0, -2}, {2, 0, -2}, {0, 0, 2},
                                {0, -1, 0},  {0, 1, 0},  {0, 0, 9}};
    for (int i = 0; i < 6; i++) {
        SetPosition(crossed.vertices[i], corners[i]);
    }
    SetFaceIndices(crossed.faces[0], 0, 1, 2);
    SetFaceIndices(crossed.faces[1], 3, 4, 5);
    const auto rest = RemoveCrossedFaces(crossed);
    ASSERT_EQ(FaceCount(*rest), 1);
    EXPECT_FLOAT_EQ(Position(rest->vertices[0]).x, -2);
}

// A square that stands over the edge of a side ends there, however its diagonal lies.
TEST(TexturePatches, SquaresEndWithTheirPart) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    const std::vector<int> parts = LabelSurfaceParts(box);
    for (int face = 0; face < FaceCount(box); face++) {
        const Vec3 normal = box.faces[face].normal;
        const Vec3 across = {normal.y, normal.z, normal.x};
        for (const float away : {0.0f, 0.5f, -0.5f}) {
            const auto patch = MakeFlatPatch(box, {face, normal + across * away}, {},
                                             {.parts = parts, .eye = normal * 5});
            ASSERT_NE(patch, nullptr);
            float area = 0;
            for (const ObjectFace& part : patch->faces) {
                const std::array<Vec3, 3> ends = FaceCorners(*patch, part);
                area += Vec3Length(Cross(ends[1] - ends[0], ends[2] - ends[0])) / 2;
                EXPECT_GT(Vec3Dot(part.normal, normal), 0.99f);
            }
            EXPECT_NEAR(area, away == 0 ? 4 : 3, 0.01f) << face << " " << away;
        }
    }
}

TEST(TexturePatches, SquaresOnRoundSurfacesHaveNoGaps) {
    Object3D ball;
    CreateSphereMesh(ball, 5, 24);
    const std::vector<int> parts = LabelSurfaceParts(ball);
    const int face = FaceCount(ball) / 2;
    const auto [a, b, c] = FaceCorners(ball, ball.faces[face]);
    const Vec3 middle = (a + b + c) * (1 / 3.0f);
    const auto patch = MakeFlatPatch(ball, {face, middle}, {}, {.parts = parts, .eye = middle * 3});
    ASSERT_NE(patch, nullptr);
    float area = 0;
    for (const ObjectFace& part : patch->faces) {
        const std::array<Vec3, 3> ends = FaceCorners(*patch, part);
        area += Vec3Length(Cross(ends[1] - ends[0], ends[2] - ends[0])) / 2;
    }
    EXPECT_NEAR(area, 4, 0.001f);
}

// Near the edge of a box it goes on round the corner, as far as the eye sees it.
TEST(TexturePatches, SquaresContinueOnOtherParts) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    const std::vector<int> parts = LabelSurfaceParts(box);
    const auto face = std::ranges::find_if(
        box.faces, [](const ObjectFace& side) { return side.normal.z > 0.9f; });
    const PatchSpot spot = {static_cast<int>(face - box.faces.begin()), {0.7f, 0, 1}};
    for (const float eyeX : {5.0f, -5.0f}) {
        const auto patch =
            MakeFlatPatch(box, spot, {}, {.parts = parts, .continues = true, .eye = {eyeX, 0, 5}});
        float front = 0, round = 0;
        for (const ObjectFace& part : patch->faces) {
            const std::array<Vec3, 3> ends = FaceCorners(*patch, part);
            const float area = Vec3Length(Cross(ends[1] - ends[0], ends[2] - ends[0])) / 2;
            (part.normal.z > 0.9f ? front : round) += area;
            EXPECT_TRUE(part.normal.z > 0.9f || part.normal.x > 0.9f);
        }
        EXPECT_NEAR(front, 2.6f, 0.01f);
        EXPECT_EQ(round > 0.1f, eyeX > 0);
    }
}
