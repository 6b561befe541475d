#include "engine/shapes/spheres.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"

// A pole or a seam whose faces have no sure direction would show as a dark spot.
TEST(Spheres, NormalsPointToTheCentreOrAway) {
    struct Case {
        const char* name;
        void (*build)(Object3D&, float, int);
        float sign;
    };
    for (const Case& c : {Case{"plain", CreateSphereMesh, -1},
                          {"triangles", CreateSphereTriangleMesh, -1},
                          {"closed", CreateSphereMeshClosed, 1},
                          {"mapped", CreateSphereMeshDefault, -1},
                          {"surroundings", CreateEnviroMesh, -1}}) {
        for (const int n : {15, 32}) {
            Object3D sphere;
            c.build(sphere, 500, n);
            for (const ObjectVertex& vertex : sphere.vertices) {
                EXPECT_GT(c.sign * Vec3Dot(vertex.normal, Position(vertex)), 0.97f * 500) << c.name;
            }
        }
    }
}

TEST(Spheres, PicturesRunRoundOrBack) {
    for (const auto build : {CreateSphereMeshMapped, CreateEnviroMeshMapped}) {
        Object3D round, back;
        build(round, 1, 32, 0);
        build(back, 1, 32, 1);
        const int ring = VertexCount(round) % 33 + 33; // poles come first
        EXPECT_EQ(round.vertices[ring + 16].u, 0.5f);
        EXPECT_EQ(round.vertices[ring + 32].u, 1);
        EXPECT_EQ(back.vertices[ring].u, 0);
        EXPECT_EQ(back.vertices[ring + 16].u, 1);
        EXPECT_EQ(back.vertices[ring + 32].u, 0);
    }
}
