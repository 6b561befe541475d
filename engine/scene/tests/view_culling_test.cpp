#include "engine/scene/view_culling.h"

#include <gtest/gtest.h>

#include "engine/geometry/tests/random_places.h"
#include "engine/mesh/object3d.h"
#include "engine/render/render_device.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

// An eye at the origin looks along +z at 90 degrees: what is seen at depth z lies within z of the
// axis, vertically.
struct ViewCulling : ::testing::Test {
    RenderDevice device;
    SceneRecord scene;

    void SetUp() override {
        device.projectionDistance = 450;
        scene.device = &device;
        scene.target = {0, 0, 1};
        SetProjectionForSize(device, 900, 900);
        SetViewMatrix(device, Mat4());
    }
};

// Corner by corner: not all of them are beyond the same edge.
bool IsCubeSeenPlainly(const SceneRecord& scene, const Vec3& centre, float size) {
    const Mat4& m = scene.device->projectionMatrix;
    const float edge = scene.clipping;
    int shared = ~0;
    for (int i = 0; i < 8; i++) {
        const Vec3 corner = {i & 1 ? size : -size, i & 2 ? size : -size, i & 4 ? size : -size};
        const Vec3 seen = Transformed(centre + corner, scene.device->viewMatrix);
        const float w = seen.x * m[3] + seen.y * m[7] + seen.z * m[11] + m[15];
        const float x = Transformed(seen, m).x / w, y = Transformed(seen, m).y / w;
        const int sides =
            (x >= -edge ? 0 : 1) + (x > edge ? 2 : 0) + (y >= -edge ? 0 : 4) + (y > edge ? 8 : 0);
        shared &= (seen.z < 0 ? 16 : sides) | (seen.z > scene.zfarShadows ? 32 : 0);
    }
    return shared == 0;
}

} // namespace

TEST_F(ViewCulling, Cubes) {
    scene.zfar = 100;
    scene.zfarShadows = 50;
    struct Case {
        Vec3 centre;
        float size;
        bool seen, seenWithoutFar, shadow;
    };
    for (const Case& c : {
             Case{{0, 0, 20}, 1, true, true, true},
             Case{{0, 0, 80}, 1, true, true, false},
             Case{{0, 0, 100.5f}, 1, true, true, false}, // across the far distance
             Case{{0, 0, 200}, 1, false, true, false},
             Case{{0, 0, -20}, 1, false, false, false},
             Case{{0, 0, -20}, 25, true, true, true}, // around the eye
             Case{{12, 0, -1}, 10, true, true, true}, // beside the eye, and reaches into the view
             Case{{24, 0, 20}, 1, false, false, false},
             Case{{24, 0, 20}, 5, true, true, true},
             Case{{0, -24, 20}, 1, false, false, false},
         }) {
        SCOPED_TRACE(testing::Message() << c.centre.x << " " << c.centre.y << " " << c.centre.z);
        EXPECT_EQ(TestSphereOcclusion(scene, c.centre, c.size), c.seen);
        EXPECT_EQ(TestSphereOcclusionNoFar(scene, c.centre, c.size), c.seenWithoutFar);
        EXPECT_EQ(IsBoxInView(scene, c.centre, c.size, c.size), c.seen);
        EXPECT_EQ(IsBoxInViewNoFar(scene, c.centre, c.size, 0), c.seenWithoutFar);
        EXPECT_EQ(IsShadowSphereInView(scene, c.centre, c.size), c.shadow);
    }
    scene.clipping = 2;
    EXPECT_TRUE(TestSphereOcclusion(scene, {24, 0, 20}, 1));
    EXPECT_TRUE(IsBoxInView(scene, {0, 0, -20}, 1, 21)); // the eye is near enough
}

TEST_F(ViewCulling, HeadsetsSeeFartherAtAnyScale) {
    scene.zfar = 100;
    device.eyeFrustum = {1, 1, 1, 1};
    for (const float scale : {0.2f, 1.0f, 5.0f}) {
        Mat4 view;
        Mat4Scale(view, scale, scale, scale);
        SetViewMatrix(device, view);
        EXPECT_TRUE(TestSphereOcclusion(scene, {0, 0, 190}, 1)) << scale;
        EXPECT_FALSE(TestSphereOcclusion(scene, {0, 0, 210}, 1)) << scale;
    }
}

TEST_F(ViewCulling, Objects) {
    SetProjectionForSize(device, 1600, 900);
    AddWorldObject(scene, std::make_unique<Object3D>());
    AddAddedObject(scene, std::make_unique<Object3D>());
    Object3D& added = *scene.addedObjects[0];
    added.boxMin = {-0.1f, 0, 0};
    added.boxMax = {0.1f, 0, 0};
    added.z = 10;
    // The view ends at 17.8 on this side, and added objects are drawn beyond.
    added.boxCentre = {25, 0, 0};
    EXPECT_TRUE(IsAddedObjectInView(scene, 0));
    added.boxCentre = {33, 0, 0};
    EXPECT_FALSE(IsAddedObjectInView(scene, 0));
    added.placedByMatrix = true;
    added.placementMatrix[12] = -33;
    added.placementMatrix[14] = 10;
    EXPECT_TRUE(IsAddedObjectInView(scene, 0));

    scene.worldObjects[0]->boxMin = {20, -1, 9};
    scene.worldObjects[0]->boxMax = {21, 1, 10};
    EXPECT_FALSE(IsWorldObjectInView(scene, 0));
    EXPECT_FALSE(IsWorldObjectInView(scene, 0, true));
    scene.exteriorReflectionOcclusion = 2;
    EXPECT_FALSE(IsWorldObjectInView(scene, 0));
    EXPECT_TRUE(IsWorldObjectInView(scene, 0, true));
}

TEST(ViewCullingHelpers, InsideBounds) {
    Object3D a, b;
    b.calcBox = {0, 1, 0, 1, 0, 1};
    a.x = 1.5f;
    EXPECT_TRUE(IsObjectInsideBounds(a, b, 1));
    a.x = 2;
    EXPECT_FALSE(IsObjectInsideBounds(a, b, 1));
    EXPECT_FALSE(IsObjectInsideBounds(b, b, 1));
}

TEST_F(ViewCulling, AgreesWithSingleCorners) {
    RandomPlaces random;
    scene.camera = scene.target = {0, 1000, 0}; // in no cube
    for (int view = 0; view < 50; view++) {
        scene.zfarShadows = random.Between(5, 60);
        scene.clipping = random.Between(0.5f, 2);
        for (int i = 0; i < 500; i++) {
            const Vec3 centre = random.Place(30);
            const auto size = static_cast<float>(random.Below(5));
            ASSERT_EQ(IsShadowSphereInView(scene, centre, size),
                      IsCubeSeenPlainly(scene, centre, size));
        }
        Mat4LookAlong(device.viewMatrix, random.Place(20), random.Place(20), random.Between(0, 90));
    }
}
