#include <gtest/gtest.h>

#include <limits>

#include "engine/geometry/close_faces.h"
#include "engine/geometry/surface.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/joining/border_bands.h"
#include "engine/modeller/joining/fusion.h"
#include "engine/shapes/primitives.h"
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

Object3D Merged(const std::vector<const Object3D*>& meshes) {
    Object3D all;
    for (const Object3D* mesh : meshes) {
        const auto copy = DuplicateObject3D(*mesh);
        BakeObjectTransform(*copy);
        MergeObjectInto(all, copy.get());
    }
    return all;
}

Surface Together(const std::vector<const Object3D*>& meshes) {
    return MakeSurface(Merged(meshes));
}

} // namespace

TEST(Fusion, TwoBallsBecomeOneSurface) {
    struct Case {
        float size;
        bool refines = false;
        float radius = 1.5f; // of the second one
        double volume = 45;
    };
    for (const auto& [size, refines, radius, volume] :
         {Case{1}, Case{1, true}, Case{0.01f}, Case{0.001f, false, 0.7f, 34}}) {
        SCOPED_TRACE(testing::Message() << size << " " << refines);
        const auto a = InwardBall(2 * size, 24, {}),
                   b = InwardBall(radius * size, 24, Vec3{2.5f, 0.3f, 0.2f} * size);
        const Fusion fusion = FuseObjects(*a, *b, refines);
        ASSERT_EQ(fusion.failure, FusionFailure::None);
        const Surface surface =
            Together({fusion.first.get(), fusion.second.get(), fusion.junction.get()});
        EXPECT_TRUE(surface.isClosed);
        EXPECT_NEAR(EnclosedVolume(surface) / std::pow(size, 3), -volume, 1);
    }
}

// The longest edges of one are divided to fit the shortest ones of the other: refining takes back
// what isn't on the border.
TEST(Fusion, RefinedPartsKeepTheirBorders) {
    const auto a = InwardBall(2, 16, {}), b = InwardBall(2, 16, {2, 0, 0});
    const Fusion plain = FuseObjects(*a, *b, false), refined = FuseObjects(*a, *b, true);
    ASSERT_EQ(refined.failure, FusionFailure::None);
    EXPECT_TRUE(
        IsClosed(Merged({refined.first.get(), refined.second.get(), refined.junction.get()})));
    EXPECT_LT(FaceCount(*refined.second), FaceCount(*plain.second) / 2);
    EXPECT_LT(VertexCount(*refined.second), VertexCount(*plain.second));
}

TEST(Fusion, RefusesWhatLiesInside) {
    EXPECT_EQ(FuseObjects(*InwardBall(3, 16, {}), *InwardBall(1, 12, {}), false).failure,
              FusionFailure::Insufficient);
}

// A box without its top and bottom, whose vertices are all selected.
std::unique_ptr<Object3D> Tube(float side, float height, const Vec3& middle, float openSides) {
    auto tube = std::make_unique<Object3D>();
    CreateBoxMeshShared(*tube, side, height, side);
    std::erase_if(tube->faces, [&](const ObjectFace& face) {
        const auto corners = FaceCorners(*tube, face);
        return corners[0].y == corners[1].y && corners[1].y == corners[2].y &&
               (openSides == 0 || corners[0].y * openSides > 0);
    });
    for (ObjectVertex& vertex : tube->vertices) {
        vertex.keyFlag = 1;
    }
    tube->x = middle.x;
    tube->y = middle.y;
    tube->z = middle.z;
    return tube;
}

TEST(CloseFaces, PlacesMayBeNoNumbers) {
    Object3D grid = MakeGrid(4);
    grid.vertices[0].x = std::numeric_limits<float>::infinity();
    const Surface surface = MakeSurface(grid);
    EXPECT_FALSE(FindClosePairs(surface, surface, 0.1f).empty());
}

TEST(BorderBands, CloseAHole) {
    for (const bool isInward : {false, true}) {
        auto tube = Tube(2, 3, {}, 1);
        if (isInward) {
            InvertFaceOrientationAndNormals(*tube);
        }
        ASSERT_EQ(CloseSelectedHole(*tube, false), HoleResult::Closed);
        const Surface surface = MakeSurface(*tube);
        EXPECT_TRUE(surface.isClosed);
        EXPECT_NEAR(EnclosedVolume(surface), isInward ? -12 : 12, 1e-3);
        EXPECT_EQ(std::ranges::count(tube->faces, 1, &ObjectFace::mark), 2);
        EXPECT_EQ(CloseSelectedHole(*tube, false), HoleResult::NotClosed);
    }
    EXPECT_EQ(CloseSelectedHole(*Tube(2, 3, {}, 0), false), HoleResult::NotClosed);
}

TEST(BorderBands, BridgeTwoHolesOfOneObject) {
    auto tubes = Tube(2, 3, {}, 1);
    const auto other = Tube(1, 3, {0, 8, 0}, -1);
    BakeObjectTransform(*other);
    MergeObjectInto(*tubes, other.get());
    for (ObjectVertex& vertex : tubes->vertices) {
        vertex.keyFlag = 1;
    }
    const auto band = BridgeSelectedBorderLoops(*tubes);
    ASSERT_NE(band, nullptr);
    EXPECT_EQ(FaceCount(*band), 8);
    const Surface surface = Together({tubes.get(), band.get()});
    EXPECT_TRUE(surface.isClosed);
    EXPECT_GT(EnclosedVolume(surface), 12 + 3 + 5);
    EXPECT_EQ(BridgeSelectedBorderLoops(*Tube(2, 3, {}, 1)), nullptr);
}

// The region is the top of a box, and the other object stands above it or lies in its plane.
TEST(BorderBands, LeadFromAHoleToAnotherObject) {
    for (const float gap : {2.0f, 0.0f}) {
        const auto box = Tube(2, 3, {}, -1), cap = Tube(1, 1, {0, -2 - gap, 0}, 1);
        Object3D region;
        CreateBoxMeshShared(region, 2, 3, 2);
        std::erase_if(region.faces, [&](const ObjectFace& face) {
            return std::ranges::any_of(FaceCorners(region, face),
                                       [](const Vec3& corner) { return corner.y > 0; });
        });
        const auto band = BuildJunctionMesh(region, *cap);
        ASSERT_NE(band, nullptr);
        const Surface surface = Together({box.get(), cap.get(), band.get()});
        EXPECT_TRUE(surface.isClosed);
        EXPECT_GT(EnclosedVolume(surface), 12);
    }
}
