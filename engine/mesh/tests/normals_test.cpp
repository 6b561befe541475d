#include "engine/mesh/normals.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

// Two faces at right angles along the edge from 0 to 1: one in the plane z = 0, one in y = 0.
Object3D MakeFold() {
    Object3D object =
        MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {{0, 1, 2}, {1, 0, 3}});
    object.faces[1].tag = 7;
    return object;
}

void AddKey(Object3D& object, float height) {
    VertexKey& key = object.keys.emplace_back();
    for (const ObjectVertex& vertex : object.vertices) {
        key.vertices.push_back({{vertex.x, vertex.y * height, vertex.z}, {}});
    }
}

// What smooth normals have to be: for every vertex, all faces of the tag with a corner close to it.
// A vertex only takes part when a face of the tag uses it.
Vec3 SmoothNormalByHand(const Object3D& object, int vertex, int tag) {
    Vec3 sum;
    bool takesPart = tag == -1;
    for (const ObjectFace& face : object.faces) {
        if (tag != -1 && face.tag != tag) {
            continue;
        }
        bool touches = false;
        for (int corner = 0; corner < 3; corner++) {
            takesPart |= Corner(face, corner) == vertex;
            touches |= Vec3LengthSquared(Position(object.vertices[Corner(face, corner)]) -
                                         Position(object.vertices[vertex])) < TINY_EPSILON;
        }
        if (touches) {
            const auto [p0, p1, p2] = FaceCorners(object, face);
            Vec3 normal = Cross(p2 - p0, p1 - p0);
            Vec3Normalize(normal);
            sum += normal;
        }
    }
    Vec3Normalize(sum);
    return takesPart ? sum : object.vertices[vertex].normal;
}

} // namespace

TEST(VertexNormals, AreMeansOfTheFaces) {
    Object3D fold = MakeFold();
    fold.faces.push_back(fold.faces[0]); // has no area, and adds nothing
    fold.faces[2].n2 = 1;
    ComputeVertexNormals(fold);
    ExpectNear(fold.faces[0].normal, {0, 0, -1});
    ExpectNear(fold.faces[1].normal, {0, -1, 0});
    EXPECT_EQ(fold.faces[2].normal, Vec3());
    ExpectNear(fold.vertices[0].normal, {0, -0.70710678f, -0.70710678f});
    ExpectNear(fold.vertices[2].normal, {0, 0, -1});
}

TEST(VertexNormals, OfSmallObjectsWithManyFaces) {
    for (const float size : {1.0f, 1e-3f, 1e-5f}) {
        Object3D sphere;
        CreateSphereMeshClosed(sphere, size, 100);
        ComputeVertexNormals(sphere);
        for (const ObjectVertex& vertex : sphere.vertices) {
            ASSERT_NEAR(std::abs(Vec3Dot(vertex.normal, Position(vertex))), size, 1e-2f * size);
        }
    }
}

TEST(VertexNormals, OfOneTag) {
    Object3D fold = MakeFold();
    const Vec3 old = {1, 0, 0};
    fold.vertices[2].normal = old;
    ComputeVertexNormals(fold, 5); // no face has it
    EXPECT_EQ(fold.vertices[2].normal, old);
    EXPECT_EQ(fold.vertices[0].tag, -1);

    ComputeVertexNormals(fold, 7);
    ExpectNear(fold.vertices[0].normal, {0, -1, 0});
    EXPECT_EQ(fold.vertices[2].normal, old);
    EXPECT_EQ(fold.vertices[0].tag, 0);
    EXPECT_EQ(fold.vertices[2].tag, -1);
}

TEST(VertexNormals, OfKeys) {
    Object3D fold = MakeFold();
    AddKey(fold, 1);
    AddKey(fold, -1);
    ComputeVertexNormals(fold);
    ExpectNear(fold.keys[0].vertices[2].normal, {0, 0, -1});
    ExpectNear(fold.keys[1].vertices[2].normal, {0, 0, 1});
    ExpectNear(fold.faces[0].normal, {0, 0, -1});
    EXPECT_EQ(fold.vertices[2].y, 1);

    ComputeSmoothVertexNormals(fold);
    EXPECT_EQ(fold.vertices[2].y, 1);
    ExpectNear(fold.vertices[2].normal, {0, 0, -1});
}

// Selections by direction go by them.
TEST(FaceNormals, AreThoseOfTheShownKey) {
    Object3D fold = MakeFold();
    AddKey(fold, 1);
    AddKey(fold, -1);
    ComputeVertexNormals(fold);
    const Vec3 before = fold.faces[0].normal;
    ApplyAnimationKey(fold, 1);
    ExpectNear(fold.faces[0].normal, before * -1);
}

TEST(SmoothNormals, AreSharedAcrossSeams) {
    Object3D cube = MakeSplitCube();
    ComputeVertexNormals(cube);
    for (const ObjectFace& face : cube.faces) {
        ExpectNear(cube.vertices[face.n0].normal, face.normal);
    }

    ComputeSmoothVertexNormals(cube);
    int facesAtCorners = 0;
    for (int i = 0; i < VertexCount(cube); i++) {
        ExpectNear(cube.vertices[i].normal, SmoothNormalByHand(cube, i, -1));
        EXPECT_GT(Vec3Dot(cube.vertices[i].normal, Position(cube.vertices[i])), 0);
        facesAtCorners += cube.vertices[i].tag;
    }
    EXPECT_EQ(facesAtCorners, 3 * 36); // three vertices at each of eight corners
}

// Vertices a little apart share their faces too, but no further: A may match B and B match C while
// A does not match C.
TEST(SmoothNormals, OfVerticesThatLieCloseTogether) {
    Object3D object = MakeRandomMesh(300, 500, 4, 1);
    std::mt19937 random(2);
    for (ObjectVertex& vertex : object.vertices) {
        vertex.x += 0.002f * static_cast<float>(random() % 3);
    }
    object.vertices[0].x = 700; // makes the steps of the grid large enough for all of them
    ComputeSmoothVertexNormals(object);
    for (int i = 0; i < VertexCount(object); i++) {
        ExpectNear(object.vertices[i].normal, SmoothNormalByHand(object, i, -1), 1e-4f);
    }
}

TEST(SmoothNormals, StayWithinTags) {
    Object3D object = MakeRandomMesh(200, 400, 5, 3);
    const std::array<int, 4> tags = {5, 2, -1, 7}; // -1 stands for all faces
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].tag = tags[i < 4 ? i : i * 7 % 4];
    }
    const auto byHand = DuplicateObject3D(object);
    ComputeKeyNormalsAndTagList(object);
    EXPECT_EQ(object.sortWindow, 200);
    for (const int tag : tags) {
        for (int i = 0; i < VertexCount(*byHand); i++) {
            byHand->vertices[i].normal = SmoothNormalByHand(*byHand, i, tag);
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        ExpectNear(object.vertices[i].normal, byHand->vertices[i].normal, 1e-4f);
    }
}

// As one tag after the other would give them, in one pass.
TEST(VertexNormals, OfEachTag) {
    Object3D object = MakeRandomMesh(60, 200, 5, 3);
    const std::array<int, 4> tags = {5, -1, 2, 7};
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].tag = tags[i < 4 ? i : i * 7 % 4];
    }
    const auto oneByOne = DuplicateObject3D(object);
    for (const int tag : tags) {
        ComputeVertexNormals(*oneByOne, tag);
    }
    ComputeKeyNormalsAndTagListPlain(object);
    for (int i = 0; i < VertexCount(object); i++) {
        ExpectNear(object.vertices[i].normal, oneByOne->vertices[i].normal);
    }
    for (int i = 0; i < FaceCount(object); i++) {
        ExpectNear(object.faces[i].normal, oneByOne->faces[i].normal);
    }
}

// Large meshes go through several threads, and every one of their vertices gets its normal.
TEST(SmoothNormals, OfLargeMesh) {
    Object3D grid = MakeGrid(200);
    ComputeSmoothVertexNormals(grid);
    ComputeFaceNormal(grid.faces[0], grid);
    for (const ObjectVertex& vertex : grid.vertices) {
        ASSERT_EQ(vertex.normal, grid.faces[0].normal);
    }
}

TEST(AreaWeightedNormals, FavourLargeFaces) {
    Object3D fold = MakeFold();
    fold.vertices[3].z = 3;
    ComputeAreaWeightedNormals(fold);
    ExpectNear(fold.faces[1].normal, {0, -3, 0});
    ExpectNear(fold.vertices[0].normal, Vec3{0, -3, -1} * (1 / std::sqrt(10.0f)));
}

// Some corners belong to one triangle of a side and others to two.
TEST(AngleWeightedNormals, CornersOfABoxLookAlongItsDiagonals) {
    for (const auto create : {CreateBoxMesh, CreateBoxMeshShared}) {
        Object3D box;
        create(box, 2, 2, 2);
        AddKey(box, 1);
        ComputeAngleWeightedNormals(box);
        for (int i = 0; i < VertexCount(box); i++) {
            const Vec3 outward = Position(box.vertices[i]) * (1 / std::sqrt(3.0f));
            ExpectNear(box.vertices[i].normal, outward, 1e-5f);
            ExpectNear(box.keys[0].vertices[i].normal, outward, 1e-5f);
        }
    }
}

TEST(AngleWeightedNormals, BothSidesOfACardTakeThatOfTheFirst) {
    Object3D card = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {0, 0, 0}, {1, 0, 0}, {0, 0, 1}},
                             {{0, 1, 2}, {3, 5, 4}});
    ComputeFaceNormal(card.faces[0], card);
    ComputeAngleWeightedNormals(card);
    for (const ObjectVertex& vertex : card.vertices) {
        ExpectNear(vertex.normal, card.faces[0].normal);
    }
}
