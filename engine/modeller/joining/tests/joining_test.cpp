#include <gtest/gtest.h>

#include "engine/geometry/surface.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/joining/fusion.h"
#include "engine/shapes/spheres.h"

namespace {

std::unique_ptr<Object3D> InwardBall(float radius, int segments, const Vec3& middle) {
    auto ball = std::make_unique<Object3D>();
    CreateSphereMesh(*ball, radius, segments);
    ComputeVertexNormals(*ball);
    const Surface surface = MakeSurface(*ball);
    if (EnclosedVolume(surface) > 0) {
        InvertFaceOrientationAndNormals(*ball);
    }
    ball->status = 2;
    ball->x = middle.x;
    ball->y = middle.y;
    ball->z = middle.z;
    return ball;
}

Surface Together(const std::vector<const Object3D*>& meshes) {
    Object3D all;
    for (const Object3D* mesh : meshes) {
        const auto copy = DuplicateObject3D(*mesh);
        BakeObjectTransform(*copy);
        MergeObjectInto(all, copy.get());
    }
    return MakeSurface(all);
}

} // namespace

TEST(Fusion, TwoBallsBecomeOneSurface) {
    for (const bool refines : {false, true}) {
        SCOPED_TRACE(refines);
        const auto a = InwardBall(2, 16, {}), b = InwardBall(1.5f, 12, {2.5f, 0.3f, 0.2f});
        const Fusion fusion = FuseObjects(*a, *b, refines);
        ASSERT_EQ(fusion.failure, FusionFailure::None);
        const Surface surface =
            Together({fusion.first.get(), fusion.second.get(), fusion.junction.get()});
        EXPECT_TRUE(surface.isClosed);
        EXPECT_NEAR(EnclosedVolume(surface), -43, 4);
    }
}

TEST(Fusion, RefusesWhatLiesInside) {
    EXPECT_EQ(FuseObjects(*InwardBall(3, 16, {}), *InwardBall(1, 12, {}), false).failure,
              FusionFailure::Insufficient);
}
