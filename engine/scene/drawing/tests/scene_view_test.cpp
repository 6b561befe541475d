#include "engine/scene/drawing/scene_view.h"

#include <gtest/gtest.h>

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
