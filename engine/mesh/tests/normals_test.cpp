#include "engine/mesh/normals.h"

#include <gtest/gtest.h>

namespace {

// Two faces at right angles along the edge from 0 to 1: one in the plane z = 0, one in y = 0.
Object3D MakeFold() {
    Object3D object;
    AllocateVerticesAndFaces(object, 4, 2);
    SetPosition(object.vertices[1], {1, 0, 0});
    SetPosition(object.vertices[2], {0, 1, 0});
    SetPosition(object.vertices[3], {0, 0, 1});
    SetFaceIndices(object.faces[0], 0, 1, 2);
    SetFaceIndices(object.faces[1], 1, 0, 3);
    object.faces[1].tag = 7;
    return object;
}

void ExpectNear(const Vec3& a, const Vec3& b) {
    EXPECT_LT(Vec3Length(a - b), 1e-5f) << FormatVec3Plain(a) << " is not " << FormatVec3Plain(b);
}

} // namespace

TEST(VertexNormals, AreMeansOfTheFaces) {
    Object3D fold = MakeFold();
    ComputeVertexNormals(fold);
    ExpectNear(fold.faces[0].normal, {0, 0, -1});
    ExpectNear(fold.faces[1].normal, {0, -1, 0});
    ExpectNear(fold.vertices[0].normal, {0, -0.70710678f, -0.70710678f});
    ExpectNear(fold.vertices[2].normal, {0, 0, -1});
}
