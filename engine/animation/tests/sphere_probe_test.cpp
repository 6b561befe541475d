#include "engine/animation/sphere_probe.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/animation/tests/limb_fixtures.h"
#include "engine/mesh/face_tags.h"

namespace {

// A closed tube along the y axis from -5 to 5; its ring 1 is the end at -5.
Object3D MakeTube() {
    Object3D tube = MakeLimb({0, -4, 0}, {0, 4, 0}, 1, 40);
    BuildFaceNeighbours(tube);
    SelectFaces(tube, [](const Vec3& p) { return p.y < -4.5f; });
    for (ObjectFace& face : tube.faces) {
        face.tag = face.mark;
    }
    PropagateTagRings(tube);
    return tube;
}

} // namespace

TEST(SphereProbe, IsClosed) {
    for (const int segments : {10, 16, 24}) {
        const SphereProbe probe = MakeSphereProbe(segments);
        EXPECT_EQ(FaceCount(probe.sphere), (2 * segments - 2) * segments);
        for (const ObjectFace& face : probe.sphere.faces) {
            EXPECT_GE(std::ranges::min(face.neighbour), 0);
        }
    }
}

// A sphere that is wider than the tube meets it in two rings; placed beside the axis it moves
// there.
TEST(SphereProbe, FindsBothWaysOutOfATube) {
    const Object3D tube = MakeTube();
    ProbedMesh mesh = MakeProbedMesh(tube);
    SphereProbe probe = MakeSphereProbe(16);
    const Vec3 middle = RecentreSphereProbe({0.3f, 0, 0}, 2, probe, mesh);
    EXPECT_LT(std::abs(middle.x), 0.2f);
    const std::vector<ProbePatch> patches = FindSphereProbePatches(probe, mesh);
    ASSERT_EQ(patches.size(), 2);
    const bool outerFirst = patches[0].centre.y > 0;
    const ProbePatch& outer = patches[outerFirst ? 0 : 1];
    const ProbePatch& inner = patches[outerFirst ? 1 : 0];
    EXPECT_NEAR(outer.centre.y, 1.8f, 0.3f);
    EXPECT_NEAR(inner.centre.y, -1.8f, 0.3f);

    // Floods run away from ring 1 only, and leave no marks.
    for (int pass = 0; pass < 2; pass++) {
        for (const bool spike : {false, true}) {
            const std::vector<int> reached =
                spike ? FloodSpikeFaces(mesh, outer.faces, {0, 1, 0, -outer.centre.y}, 2)
                      : FloodOutwardFaces(mesh, outer.faces);
            float least = 5, most = -5;
            for (const int face : reached) {
                for (const Vec3& corner : FaceCorners(tube, tube.faces[face])) {
                    least = std::min(least, corner.y);
                    most = std::max(most, corner.y);
                }
            }
            EXPECT_GT(least, 1);
            EXPECT_NEAR(most, 5, 0.01f);
        }
    }
}

TEST(SphereProbe, MeetsNothing) {
    Object3D tube = MakeTube();
    SphereProbe probe = MakeSphereProbe(10);
    ProbedMesh mesh = MakeProbedMesh(tube);
    EXPECT_EQ(RecentreSphereProbe({50, 0, 0}, 2, probe, mesh), Vec3(50, 0, 0));
    EXPECT_TRUE(FindSphereProbePatches(probe, mesh).empty());

    // Surfaces that no selected face is connected to.
    for (ObjectFace& face : tube.faces) {
        face.tag = 0;
    }
    mesh = MakeProbedMesh(tube);
    EXPECT_EQ(RecentreSphereProbe({}, 2, probe, mesh), Vec3());
    EXPECT_TRUE(FindSphereProbePatches(probe, mesh).empty());
}
