#include "engine/modeller/deforming/edge_weights.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"

// A square of two faces, and a vertex half the bend distance beyond its edge at x = 2.
TEST(EdgeWeights, VerticesBeyondTheRimFollowItsEdge) {
    Object3D object;
    AllocateVerticesAndFaces(object, 5, 2);
    const Vec3 places[] = {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}, {2.25f, 1, 0}};
    for (int i = 0; i < 5; i++) {
        SetPosition(object.vertices[i], places[i]);
    }
    SetFaceIndices(object.faces[0], 0, 1, 2);
    SetFaceIndices(object.faces[1], 0, 2, 3);
    object.faces[0].normal = {0, 0, -1};
    const std::vector<Mat4> bones = WeightFaceGroupOnEdges(object, 0, 0.5f);
    ASSERT_EQ(bones.size(), 5u);
    EXPECT_EQ(object.vertices[2].weights[0], 1);
    const ObjectVertex& beyond = object.vertices[4];
    EXPECT_FLOAT_EQ(beyond.weights[1], 1.0f / 3);
    const Vec3 folded = Transformed(places[4], bones[beyond.bones[1]]);
    EXPECT_NEAR(Vec3Length(folded - Vec3{2, 1, 0}), 0.25f, 1e-5f);
    EXPECT_LT(folded.x, 2);
}
