#include "engine/modeller/clouds/view_frustum.h"

#include <gtest/gtest.h>

#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

// A square across z, from -1 to 1, whose normal points along z.
Object3D Square() {
    Object3D square;
    AllocateVerticesAndFaces(square, 4, 2);
    SetPosition(square.vertices[0], {-1, -1, 0});
    SetPosition(square.vertices[1], {1, -1, 0});
    SetPosition(square.vertices[2], {1, 1, 0});
    SetPosition(square.vertices[3], {-1, 1, 0});
    SetFaceIndices(square.faces[0], 0, 2, 1);
    SetFaceIndices(square.faces[1], 0, 3, 2);
    ComputeVertexNormals(square);
    return square;
}

} // namespace

TEST(ObjectViewFrustum, LooksAtTheObjectAgainstItsNormal) {
    Object3D square = Square();
    square.x = 10;
    const float radius = std::sqrt(2.0f), side = square.faces[0].normal.z;
    std::array<Vec3, 5> frustum = ObjectViewFrustum(square);
    ExpectNear(frustum[0], {10, 0, side * radius}, 1e-4f);
    Vec3 base;
    for (int corner = 1; corner < 5; corner++) {
        base += frustum[corner] * 0.25f;
        EXPECT_NEAR(std::abs(frustum[corner].x - 10), 1, 1e-4f);
        EXPECT_NEAR(std::abs(frustum[corner].y), 1, 1e-4f);
    }
    ExpectNear(base, {10, 0, -0.3f * side * radius}, 1e-4f);
    square.status = 2; // stored inside out
    ExpectNear(ObjectViewFrustum(square)[0], {10, 0, -side * radius}, 1e-4f);

    EXPECT_TRUE(IsFaceInFrustum({{{10, 0, 0}, {30, 0, 0}, {30, 1, 0}}}, frustum)); // one inside
    EXPECT_FALSE(IsFaceInFrustum({{{20, 0, 0}, {30, 0, 0}, {30, 1, 0}}}, frustum));
    EXPECT_FALSE(IsFaceInFrustum({{{10, -9, 0}, {10, -8, 0}, {11, -8, 0}}}, frustum));
}
