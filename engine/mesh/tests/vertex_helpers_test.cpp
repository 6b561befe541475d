#include "engine/mesh/vertex_helpers.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"

TEST(VertexHelpers, SharedVerticesAreRemappedOnce) {
    Object3D mesh;
    AllocateVerticesAndFaces(mesh, 4, 2);
    SetFaceIndices(mesh.faces[0], 0, 1, 2);
    SetFaceIndices(mesh.faces[1], 0, 2, 3);
    mesh.vertices[0].v = 0.75f;
    RemapVToCroppedTexture(mesh, 0, 32, 64);
    EXPECT_EQ(mesh.vertices[0].v, 0.5f);
}
