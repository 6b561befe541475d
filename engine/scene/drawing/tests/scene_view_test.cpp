#include "engine/scene/drawing/scene_view.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "engine/scene/tests/scene_fixture.h"

// Steps are 5 radii long from afar and half a radius beside the object, of which a notch goes a
// twentieth in its first frame.
TEST(SceneView, ZoomsBySizeOfTheCurrentObject) {
    SceneRecord scene;
    AddNumberedObjects(scene, 2, 2);
    scene.worldObjects[1]->radius = 2;
    scene.selectedObjectIndex[0] = 1;
    struct Case {
        float distance, notches, result;
    };
    for (const Case& c : {Case{100, -1, 99.5f}, Case{8, -1, 7.95f}, Case{8, 2, 8.1f},
                          Case{0.6f, -4, 0.5f}, Case{NAN, 0, 15}}) {
        scene.orbitAngles.distance = c.distance;
        float speed = 0;
        GlideZoom(scene, speed, c.notches, 1);
        EXPECT_FLOAT_EQ(scene.orbitAngles.distance, c.result);
    }
}

// As after an import, which is seen from 10 units away.
TEST(SceneView, EditorsReachSmallObjectsByTheWheel) {
    SceneRecord scene;
    AddNumberedObjects(scene, 1, 0);
    scene.worldObjects[0]->radius = 0.01f;
    scene.selectedObjectIndex[0] = 0;
    scene.orbitAngles.distance = 10;
    float speed = 0;
    for (int notch = 0; notch < 100; notch++) {
        GlideZoom(scene, speed, -1, 100, NearestEyeOfEditor(scene));
    }
    EXPECT_FLOAT_EQ(scene.orbitAngles.distance, 0.02f);
    // An edit changes it, and nobody has measured it since.
    scene.worldObjects[0]->vertices.resize(1);
    scene.worldObjects[0]->vertices[0].x = 0.01f;
    scene.worldObjects[0]->radius = -1;
    GlideZoom(scene, speed, 0, 1, NearestEyeOfEditor(scene));
    EXPECT_FLOAT_EQ(scene.orbitAngles.distance, 0.02f);
    GlideZoom(scene, speed, 0, 1); // a game
    EXPECT_EQ(scene.orbitAngles.distance, 0.5f);
    // Scaled to almost nothing: from as near, everything else would flicker.
    scene.worldObjects[0]->vertices[0].x = 1e-7f;
    EXPECT_EQ(NearestEyeOfEditor(scene), 1e-4f);
}

// Also from where only scripts, typed lines and older projects put the eye.
TEST(SceneView, DragsTurnThePictureLittleByLittle) {
    struct Case {
        const char* name;
        OrbitAngles start;
        int dx, dy;
        float height; // of the eye at the end, by its distance; up is -y
    };
    for (const Case& c : {Case{"to straight down", {700, -331, 1}, 0, -1, -1},
                          Case{"to straight up", {700, 0, 1}, 0, 1, 1},
                          Case{"from straight down", {0, -1024, 1}, 0, 1, 1},
                          Case{"from straight up", {300, 1024, 1}, 0, -1, -1},
                          Case{"round while looking down", {700, -1022, 1}, 1, 0, -1},
                          Case{"from beyond the top", {700, -1500, 1}, 0, -1, -1},
                          Case{"from a turn too far", {-5000, 3200, 1}, 0, 1, 1}}) {
        SCOPED_TRACE(c.name);
        SceneRecord scene;
        scene.orbitAngles = c.start;
        PutCameraOnOrbit(scene);
        float largestStep = 0;
        for (int pixel = 0; pixel < 600; pixel++) {
            const Mat4 before = scene.viewMatrix;
            OrbitScene(scene, c.dx, c.dy);
            PutCameraOnOrbit(scene);
            for (int i = 0; i < 16; i++) {
                largestStep = std::max(largestStep, std::abs(scene.viewMatrix[i] - before[i]));
            }
        }
        EXPECT_LT(largestStep, 0.02f);
        EXPECT_NEAR(scene.camera.y, c.height, 0.001f);
    }
}

TEST(SceneView, LooksAtTheCurrentObject) {
    SceneRecord scene;
    EXPECT_EQ(SceneViewTarget(scene).x, 0);
    AddNumberedObjects(scene, 3, 3);
    scene.selectedObjectIndex[0] = 2;
    EXPECT_EQ(SceneViewTarget(scene).x, 2);
    scene.editTargetAdded = true;
    scene.selectedObjectIndex[0] = 1;
    EXPECT_EQ(SceneViewTarget(scene).x, 1);
    scene.selectedObjectIndex[0] = 3;
    EXPECT_EQ(SceneViewTarget(scene).x, 0);
}
