#include "engine/mesh/transforms.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <utility>

#include "engine/mesh/measures.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

// A triangle with a vertex key that holds it a little higher.
Object3D MakeKeyedTriangle() {
    Object3D object = MakeMesh({{0, 0, 0}, {2, 4, 6}, {1, 3, 0}}, {{0, 1, 2}});
    object.keys.resize(1);
    for (const ObjectVertex& vertex : object.vertices) {
        object.keys[0].vertices.push_back({Position(vertex) + Vec3{0, 1, 0}, {}});
    }
    return object;
}

} // namespace

TEST(Transforms, PositionAndRotationGiveTheWorld) {
    Object3D object = MakeMesh({{1, 0, 0}, {0, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    object.vertices[0].normal = object.faces[0].normal = {1, 0, 0};
    object.x = 1;
    object.y = 2;
    object.z = 3;
    object.rz = 90;
    TransformObjectVertices(object);
    ExpectNear(object.vertices[0].calcPosition, {1, 1, 3});
    ExpectNear(object.vertices[0].calcNormal, {0, -1, 0});
    ExpectNear(object.faces[0].calcNormal, {0, -1, 0});
    ComputeFaceCentres(object);
    ExpectNear(object.faces[0].centre, {1.3333333f, 1.6666666f, 3});

    // Baked in, the same place needs no position and rotation any more.
    const Vec3 world = object.vertices[2].calcPosition;
    BakeObjectTransform(object);
    ExpectNear(Position(object.vertices[2]), world);
    ExpectNear(object.vertices[0].normal, {0, -1, 0});
}

// Scripts can leave a position that is no number: the mesh must survive it.
TEST(Transforms, PositionThatIsNoNumberIsNotBakedIn) {
    Object3D object = MakeKeyedTriangle();
    object.changed = false;
    object.x = std::numeric_limits<float>::quiet_NaN();
    BakeObjectTransform(object);
    EXPECT_TRUE(object.changed);
    EXPECT_EQ(Position(object.vertices[1]), (Vec3{2, 4, 6}));
}

TEST(Transforms, RecentringMovesVerticesAndKeysAlike) {
    using Move = Vec3 (*)(Object3D&);
    const std::pair<Move, Vec3> cases[] = {
        {[](Object3D& object) {
             Vec3 out;
             return CenterObjectOnBounds(object, out);
         },
         {1, 2, 3}},
        {[](Object3D& object) {
             Vec3 out;
             return CenterObjectOnCentroid(object, out);
         },
         {1, 2.3333333f, 2}},
        {[](Object3D& object) { return RecenterToGroundOrTop(object, true); }, {1, 0, 2}},
        {[](Object3D& object) { return RecenterToGroundOrTop(object, false); }, {1, 4, 2}},
    };
    for (const auto& [move, offset] : cases) {
        Object3D object = MakeKeyedTriangle();
        ExpectNear(move(object), offset);
        ExpectNear(Position(object.vertices[1]), Vec3{2, 4, 6} - offset);
        ExpectNear(object.keys[0].vertices[1].position, Vec3{2, 5, 6} - offset);

        Object3D empty;
        ExpectNear(move(empty), {0, 0, 0});
    }
}

TEST(Measures, OfAnObjectAndOfNone) {
    Object3D object = MakeMesh({{0, 0, 0}, {3, 1, 4}, {3, 0, 0}}, {{0, 1, 2}});
    EXPECT_FLOAT_EQ(HorizontalRadius(object), 5);
    EXPECT_FLOAT_EQ(ObjectRadius(object), std::sqrt(26.0f));
    EXPECT_FLOAT_EQ(BoundingBoxVolume(object), 12);
    EXPECT_FLOAT_EQ(ComputeBoxCentreAndHalfDiagonal(object), std::sqrt(26.0f) / 2);
    EXPECT_FLOAT_EQ(LongestEdgeLength(object), std::sqrt(26.0f));
    EXPECT_FLOAT_EQ(MeanEdgeLength(object), (std::sqrt(26.0f) + std::sqrt(17.0f) + 3) / 3);
    const float sphereRadius = ComputeBoundingSphere(object);
    ExpectNear(object.sphereCentre, {2, 0.33333333f, 1.3333333f});
    EXPECT_FLOAT_EQ(sphereRadius, Vec3Length(Vec3{3, 1, 4} - object.sphereCentre));

    Object3D empty;
    EXPECT_EQ(ObjectRadius(empty), 0);
    EXPECT_EQ(ComputeBoundingSphere(empty), 0);
    EXPECT_EQ(MeanEdgeLength(empty), 0);
    EXPECT_EQ(MaxVertexY(empty), -1000000);
    EXPECT_EQ(BoundingBoxVolume(empty), -8e21f);
}

// Ray tests answer from a copy until then.
TEST(Transforms, TurningVerticesIsAChange) {
    Object3D object;
    object.changed = false;
    RotateVertexPositions(object, 0, 90, 0);
    EXPECT_TRUE(object.changed);
}

// Physics leaves objects in any turn, and scripts scale them.
TEST(Transforms, CopiesStandWhereAMatrixHasPutTheObject) {
    for (const Vec3& turn : {Vec3{10, 20, 30}, {0, 89.5f, 0}, {40, 90, 25}, {-170, -89.99f, 60}}) {
        for (const float scale : {1.0f, 2.0f}) {
            SCOPED_TRACE(testing::Message() << turn.x << " " << turn.y << " by " << scale);
            Object3D object = MakeMesh({{1, 0, 0}, {0, 2, 0}, {0, 0, 3}}, {{0, 1, 2}});
            object.x = 50; // where it began
            object.placedByMatrix = true;
            object.placementMatrix = {};
            Mat4ScaleVec(object.placementMatrix, {scale, scale, scale});
            Mat4RotateEulerDegreesVec(object.placementMatrix, turn);
            Mat4TranslateVec(object.placementMatrix, {4, 5, 6});
            Object3D copy = std::move(*DuplicateObject3D(object));
            EXPECT_FALSE(copy.placedByMatrix); // its position can be changed
            if (scale != 1) {
                PutObjectWhere(copy, object);
            }
            TransformObjectVertices(object);
            TransformObjectVertices(copy);
            for (int i = 0; i < 3; i++) {
                ExpectNear(copy.vertices[i].calcPosition, object.vertices[i].calcPosition, 1e-4f);
            }
        }
    }
}
