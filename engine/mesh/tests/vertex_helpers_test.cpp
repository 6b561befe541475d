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

// The lower end of the picture isn't the upper end of its next copy.
TEST(VertexHelpers, ACroppedTextureStaysWhereItWas) {
    for (const float copy : {0.0f, 3.0f, -2.0f}) {
        Object3D mesh;
        AllocateVerticesAndFaces(mesh, 3, 1);
        SetFaceIndices(mesh.faces[0], 0, 1, 2);
        mesh.vertices[0].v = copy + 0.5f;
        mesh.vertices[1].v = copy + 1;
        mesh.vertices[2].v = copy;
        RemapVToCroppedTexture(mesh, 0, 16, 64);
        EXPECT_FLOAT_EQ(mesh.vertices[0].v, 1 / 3.0f) << copy;
        EXPECT_EQ(mesh.vertices[1].v, 1) << copy;
        EXPECT_EQ(mesh.vertices[2].v, 0) << copy; // that part of the picture is gone
    }
}
