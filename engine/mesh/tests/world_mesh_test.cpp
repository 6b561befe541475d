#include "engine/mesh/world_mesh.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/primitives.h"

namespace {

TEST(WorldMesh, PlacesFacesAndKeys) {
    Object3D box;
    CreateBoxMeshShared(box, 2, 4, 6);
    box.x = 10;
    box.ry = 90;
    WorldMesh mesh;
    PlaceWorldMesh(mesh, box, StandingPlacement(box));
    EXPECT_NEAR(mesh.boxMin.x, 7, 1e-5f);
    EXPECT_NEAR(mesh.boxMax.z, 1, 1e-5f);
    for (const WorldFace& face : mesh.faces) {
        EXPECT_NEAR(Vec3Length(face.normal), 1, 1e-5f);
        EXPECT_LT(FaceDistance(face, {10, 0, 0}), 0); // outward
        EXPECT_TRUE(FaceHolds(face, face.centre, 0));
        EXPECT_FALSE(FaceHolds(face, face.corners[0] * 2 - face.centre, 0));
    }
    EXPECT_FALSE(FaceHolds(WorldFace(), {}, 0)); // without area

    // Half way between the box and a point.
    VertexKey full, flat;
    for (const ObjectVertex& vertex : box.vertices) {
        full.vertices.push_back({Position(vertex), {}});
        flat.vertices.push_back({});
    }
    box.keys = {full, flat};
    box.physicsKey1 = 0;
    box.physicsKey2 = 7; // beyond the last
    box.physicsKeyBlend = 0.5f;
    PlaceWorldMesh(mesh, box, Mat4{}, true);
    EXPECT_FLOAT_EQ(mesh.boxMax.z, 1.5f);
}

} // namespace
