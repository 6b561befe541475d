#include "engine/mesh/vertex_helpers.h"

#include <gtest/gtest.h>

TEST(VertexHelpers, CornerOfAPathBelongsToTheNextSegment) {
    const Vec3 square[] = {{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}};
    EXPECT_EQ(ClosedPathSegment(square, 0.25f).start, square[1]);
    EXPECT_EQ(ClosedPathSegment(square, 0.9f).startFraction, 0.75f);
    EXPECT_EQ(ClosedPathSegment(square, 1).end, Vec3());
}

TEST(VertexHelpers, SharedVerticesAreRemappedOnce) {
    Object3D mesh;
    AllocateVerticesAndFaces(mesh, 4, 2);
    SetFaceIndices(mesh.faces[0], 0, 1, 2);
    SetFaceIndices(mesh.faces[1], 0, 2, 3);
    mesh.vertices[0].v = 0.75f;
    RemapVToCroppedTexture(mesh, 0, 32, 64);
    EXPECT_EQ(mesh.vertices[0].v, 0.5f);
}
