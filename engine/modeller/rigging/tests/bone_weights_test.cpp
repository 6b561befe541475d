#include "engine/modeller/rigging/bone_weights.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "engine/modeller/rigging/bone_set.h"
#include "engine/modeller/rigging/face_attribution.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

using testing::ElementsAre;
using testing::FloatNear;

namespace {

Skeleton MakeChain(int count, float length) {
    Skeleton bones;
    for (int i = 0; i < count; i++) {
        Bone& bone = InitBone(bones, i - 1, i);
        bone.pivot = {0, length * static_cast<float>(i), 0};
        bone.children = i + 1 < count ? std::vector{i + 1} : std::vector<int>();
    }
    RebuildBoneParents(bones);
    return bones;
}

Object3D MakePoint(const Vec3& position, int bone) {
    Object3D object;
    AllocateVerticesAndFaces(object, 1, 0);
    SetPosition(object.vertices[0], position);
    BindVertexToBone(object.vertices[0], bone);
    return object;
}

// A column from y 0 to 4, bound to the nearest bone of the chain.
Object3D MakeColumn(const Skeleton& bones) {
    Object3D column;
    CreateSphereMeshClosed(column, 1, 24);
    for (ObjectVertex& vertex : column.vertices) {
        SetPosition(vertex, {vertex.x * 0.3f, vertex.y * 2 + 2, vertex.z * 0.3f});
    }
    BindVerticesToNearestNodes(column, bones);
    return column;
}

} // namespace

TEST(BoneWeights, JointsBlend) {
    const Skeleton bones = MakeChain(3, 2);
    Object3D point = MakePoint({0, 2.5f, 0}, 1);
    BlendJointWeights(point, bones, WeightScope::All);
    EXPECT_THAT(point.vertices[0].bones, ElementsAre(1, 0, 0, 0));
    EXPECT_THAT(point.vertices[0].weights, ElementsAre(0.90625f, 0.09375f, 0, 0));

    struct Case {
        float y;
        float own;
    };
    for (const Case& c : {Case{0.5f, 1}, Case{1, 2 / 3.0f}, Case{2, 0}}) {
        Object3D along = MakePoint({0, 2 + c.y, 0}, 1);
        BlendAlongBones(along, bones);
        EXPECT_NEAR(along.vertices[0].weights[0], c.own, 1e-5f) << c.y;
        EXPECT_NEAR(along.vertices[0].weights[1], 1 - c.own, 1e-5f) << c.y;
    }
}

TEST(BoneWeights, StrongestTwoStay) {
    Object3D point = MakePoint({}, 0);
    point.vertices[0].bones = {1, 2, 3, 4};
    point.vertices[0].weights = {0.1f, 0.6f, 0.2f, 0.1f};
    KeepTwoStrongestBones(point);
    EXPECT_THAT(point.vertices[0].bones, ElementsAre(2, 3, 0, 0));
    EXPECT_THAT(point.vertices[0].weights,
                ElementsAre(FloatNear(0.6f, 1e-6f), FloatNear(0.4f, 1e-6f), 0, 0));
}

// Whatever weights a mesh, its vertices stay whole and name bones that exist.
TEST(BoneWeights, SumToOne) {
    Skeleton bones = MakeChain(3, 2);
    struct Case {
        const char* name;
        void (*weight)(Object3D&, Skeleton&);
    };
    for (const Case& c :
         {Case{"nearest", [](Object3D&, Skeleton&) {}},
          Case{"distance",
               [](Object3D&o, Skeleton&b) {
                   WeightVerticesByDistance(o, b);
                   // A vertex beside the middle of a bone follows it alone.
                   for (const ObjectVertex& vertex : o.vertices) {
                       if (std::abs(vertex.y - 1) < 0.2f) {
                           EXPECT_EQ(vertex.bones[0], 0);
                           EXPECT_GT(vertex.weights[0], 0.9f);
                       }
                   }
               }},
          Case{"smooth", [](Object3D&o, Skeleton&) { SmoothBoneWeights(o); }},
          Case{"smooth twice",
               [](Object3D&o, Skeleton&) {
                   SmoothBoneWeights(o);
                   SmoothBoneWeights(o);
               }},
          Case{"posed",
               [](Object3D&o, Skeleton&b) {
                   b.bones[1].euler = {0, 0, 60};
                   BlendPosedJointWeights(o, b, WeightScope::All);
               }},
          Case{"more",
               [](Object3D&o, Skeleton&b) { WeightVerticesBySkeleton(o, b, WeightScope::All); }},
          Case{"from faces", [](Object3D&o, Skeleton&b) {
                   o.faces[0].mark = 1;
                   AttributeFacesToBones(o, b);
               }}}) {
        SCOPED_TRACE(c.name);
        Object3D column = MakeColumn(bones);
        Skeleton posed = bones;
        c.weight(column, posed);
        int shared = 0;
        for (const ObjectVertex& vertex : column.vertices) {
            EXPECT_NEAR(std::accumulate(vertex.weights.begin(), vertex.weights.end(), 0.0f), 1,
                        1e-5f);
            EXPECT_LT(*std::ranges::max_element(vertex.bones), 3);
            EXPECT_GE(*std::ranges::min_element(vertex.weights), 0);
            shared += vertex.weights[0] < 1;
        }
        EXPECT_TRUE(shared > 0 || std::string_view(c.name) == "from faces");
    }
}

// Other tools leave tags on the faces.
TEST(BoneWeights, MapIslandsIgnoreTags) {
    Object3D object;
    AllocateVerticesAndFaces(object, 6, 2);
    for (int i = 0; i < 6; i++) {
        SetPosition(object.vertices[i], {static_cast<float>(i), static_cast<float>(i % 3), 0});
    }
    object.faces[0].n1 = 1;
    object.faces[0].n2 = 2;
    object.faces[1].n0 = 3;
    object.faces[1].n1 = 4;
    object.faces[1].n2 = 5;
    BindAllVertices(object, 0);
    object.faces[0].mark = 1;
    object.faces[0].tag = object.faces[1].tag = 1;
    BindTaggedFacesToBone(object, 7);
    for (int i = 0; i < 6; i++) {
        EXPECT_EQ(object.vertices[i].bones[0], i < 3 ? 7 : 0);
    }
}

// Though its sides lie nearest to several.
TEST(BoneWeights, AnAttachedBoxFollowsOneBone) {
    const Skeleton bones = MakeChain(3, 2);
    Object3D column = MakeColumn(bones), box;
    CreateBoxMesh(box, 0.5f, 1.5f, 0.5f);
    box.y = 3;
    box.z = 0.4f;
    const int before = VertexCount(column);
    ASSERT_TRUE(AttachSpouseToBonesObject(column, bones, box));
    for (int i = before; i < VertexCount(column); i++) {
        EXPECT_EQ(column.vertices[i].bones[0], column.vertices[before].bones[0]) << i;
    }
}

TEST(BoneWeights, AddedPartsFollowTheSurface) {
    const Skeleton bones = MakeChain(3, 2);
    Object3D column = MakeColumn(bones), button;
    CreateBoxMesh(button, 0.1f, 0.1f, 0.1f);
    column.x = 5;
    button.x = 5;
    button.y = 4;
    button.z = 0.3f;
    const int before = VertexCount(column);
    const std::vector<ObjectVertex> own = column.vertices;
    ASSERT_TRUE(AttachSpouseToBonesObject(column, bones, button));
    ASSERT_EQ(VertexCount(column), before + VertexCount(button));
    for (int i = before; i < VertexCount(column); i++) {
        EXPECT_NEAR(column.vertices[i].x, 0, 0.1f);
        EXPECT_EQ(column.vertices[i].bones[0], 2);
    }
    for (int i = 0; i < before; i++) {
        EXPECT_EQ(column.vertices[i].bones, own[i].bones);
    }
}
