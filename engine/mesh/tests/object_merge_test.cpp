#include "engine/mesh/object_merge.h"

#include <gtest/gtest.h>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/primitives.h"

namespace {

Object3D MakeBox(float size) {
    Object3D box;
    CreateBoxMeshShared(box, size, size, size);
    return box;
}

// A key in which every vertex stands twice as far out.
void AddWideKey(Object3D& object) {
    VertexKey& key = object.keys.emplace_back();
    for (const ObjectVertex& vertex : object.vertices) {
        key.vertices.push_back({Position(vertex) * 2, {}});
    }
}

// All numbers in the faces exist, and each key has all vertices.
void ExpectWhole(const Object3D& object) {
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            EXPECT_LT(Corner(face, corner), VertexCount(object));
        }
        EXPECT_NEAR(Vec3Length(face.normal), 1, 1e-5);
    }
    for (const VertexKey& key : object.keys) {
        EXPECT_EQ(key.vertices.size(), object.vertices.size());
    }
}

} // namespace

TEST(ObjectMerge, MergedObjectsKeepTheirShapesInEveryKey) {
    for (const bool otherHasKey : {false, true}) {
        Object3D object = MakeBox(2);
        Object3D other = MakeBox(6);
        AddWideKey(otherHasKey ? other : object);
        MergeObjectInto(object, &other);
        ExpectWhole(object);
        ASSERT_EQ(FaceCount(object), 24);
        EXPECT_EQ(object.vertices[8].x, other.vertices[0].x);
        EXPECT_EQ(object.faces[12].n1, other.faces[0].n1 + 8);
        ASSERT_EQ(KeyCount(object), 1);
        const float scales[] = {otherHasKey ? 1.0f : 2.0f, otherHasKey ? 2.0f : 1.0f};
        for (int i = 0; i < 16; i++) {
            EXPECT_EQ(object.keys[0].vertices[i].position,
                      Position(object.vertices[i]) * scales[i / 8]);
        }
        MergeObjectInto(object, nullptr);
        MergeObjectInto(object, &object);
        ExpectWhole(object);
        EXPECT_EQ(FaceCount(object), 48);
    }
}

// Scaled placements stretch and tilt normals when they are baked.
TEST(ObjectMerge, NormalsOfScaledObjectsAreMadeAnew) {
    for (const bool isOtherScaled : {false, true}) {
        Object3D object = MakeBox(2), other = MakeBox(6);
        object.vertices[0].normal = other.vertices[0].normal = {0, 1, 0}; // their own
        Object3D& scaled = isOtherScaled ? other : object;
        Mat4 scale;
        Mat4Scale(scale, 0.5f, 1, 4);
        BakeMatricesIntoObject(scaled, scale, scale);
        const std::unique_ptr<Object3D> expected = DuplicateObject3D(scaled);
        ComputeVertexNormals(*expected);
        MergeObjectInto(object, &other);
        ExpectWhole(object);
        for (int i = 0; i < 8; i++) {
            EXPECT_LT(Vec3Length(object.vertices[isOtherScaled ? 8 + i : i].normal -
                                 expected->vertices[i].normal),
                      1e-5f);
        }
        EXPECT_EQ(object.vertices[isOtherScaled ? 0 : 8].normal, (Vec3{0, 1, 0}));
    }
}

// All sides but one of a skinned box are replaced by a box of the same size.
TEST(ObjectMerge, ReplacedFacesHandOverTheirBones) {
    for (const float size : {0.02f, 2.0f, 400.0f}) {
        Object3D object = MakeBox(size);
        AddWideKey(object);
        for (int i = 0; i < 8; i++) {
            object.vertices[i].bones[0] = static_cast<uint16_t>(10 + i);
            object.vertices[i].weights[0] = 1;
        }
        for (ObjectFace& face : object.faces) {
            const auto [p0, p1, p2] = FaceCorners(object, face);
            face.tag = (p0 + p1 + p2).x > size ? 0 : 1;
        }
        const Object3D other = MakeBox(size);
        ReplaceFacesByObject(object, other, 0);
        ExpectWhole(object);
        ASSERT_EQ(FaceCount(object), 14);
        ASSERT_EQ(VertexCount(object), 12);
        for (int i = 0; i < 8; i++) {
            const ObjectVertex& vertex = object.vertices[4 + i];
            EXPECT_EQ(vertex.bones[0], 10 + i) << size;
            EXPECT_EQ(vertex.weights[0], 1);
        }
    }

    Object3D object = MakeBox(1);
    ReplaceFacesByObject(object, MakeBox(3), 5);
    EXPECT_EQ(FaceCount(object), 12);
    EXPECT_EQ(VertexCount(object), 8);
}

TEST(ObjectMerge, AppendedFaceHasItsNormal) {
    Object3D box = MakeBox(2);
    box.faces.pop_back();
    const ObjectFace last = MakeBox(2).faces.back();
    AppendFace(box, last.n0, last.n1, last.n2);
    EXPECT_EQ(FaceCount(box), 12);
    EXPECT_EQ(box.faces.back().normal, last.normal);
}

TEST(ObjectMerge, SphereKeepsTheFarthestVertex) {
    Object3D object;
    object.vertices.resize(3);
    object.vertices[0].x = 1;
    object.vertices[1].y = 2;
    AddWideKey(object);
    const auto sphere = ProjectVerticesOnSphere(object);
    EXPECT_EQ(Position(sphere->vertices[0]), (Vec3{2, 0, 0}));
    EXPECT_EQ(Position(sphere->vertices[1]), (Vec3{0, 2, 0}));
    EXPECT_EQ(Position(sphere->vertices[2]), (Vec3{0, 0, 0}));
    EXPECT_EQ(sphere->keys[0].vertices[0].position, (Vec3{2, 0, 0}));
}

TEST(ObjectMerge, SeparatedFacesHaveHardBorders) {
    Object3D object;
    CreateGridMesh(object, 2, 2, 2);
    for (ObjectVertex& vertex : object.vertices) {
        vertex.y = vertex.x * vertex.x; // a fold along the middle
    }
    for (ObjectFace& face : object.faces) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        face.tag = (p0 + p1 + p2).x < 0 ? 1 : 0;
    }
    AddWideKey(object);
    object.status = 2;
    SeparateTaggedFaces(object);
    ExpectWhole(object);
    EXPECT_EQ(VertexCount(object), 12);
    EXPECT_EQ(object.status, 2);
    for (int i = 0; i < 8; i++) {
        const ObjectFace& face = object.faces[i];
        EXPECT_EQ(face.mark, i < 4 ? 0 : 1);
        EXPECT_NEAR(Vec3Dot(object.vertices[face.n0].normal, face.normal), 1, 1e-5);
    }

    for (ObjectFace& face : object.faces) {
        face.tag = 1;
    }
    SeparateTaggedFaces(object);
    EXPECT_EQ(FaceCount(object), 8);
    EXPECT_EQ(object.faces[0].mark, 1);
}
