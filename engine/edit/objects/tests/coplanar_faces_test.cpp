#include "engine/edit/objects/coplanar_faces.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/spheres.h"

TEST(CoplanarFaces, AgreeWithLookingAtAllFaces) {
    Object3D ball;
    CreateSphereMesh(ball, 3, 24);
    ComputeVertexNormals(ball);
    ball.x = 1;
    ball.ry = 20;
    TransformObjectVertices(ball);
    const CoplanarFaces faces(ball);
    int count = 0;
    for (int i = 0; i < 2000; i++) {
        const auto number = static_cast<float>(i);
        Vec3 normal = {std::sin(number), std::sin(2 * number), std::cos(3 * number)};
        Vec3Normalize(normal);
        const float side = i % 2 == 0 ? 1 : -1; // planes that the ball touches from either one
        const Vec3 point =
            Vec3{1, 0, 0} + normal * (side * (2.5f + std::fmod(number * 0.01f, 1.0f)));
        constexpr float distance = 0.03f;
        const bool expected = std::ranges::any_of(ball.faces, [&](const ObjectFace& face) {
            const Vec3 way = ball.vertices[face.n0].calcPosition - point;
            return Vec3Dot(normal, face.calcNormal) > 0.97f &&
                   std::abs(Vec3Dot(normal, way)) < distance;
        });
        EXPECT_EQ(faces.HasAny(point, normal, distance), expected) << i;
        count += expected ? 1 : 0;
    }
    EXPECT_GT(count, 100);
}
