#include "engine/scene/drawing/scene_view.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/scene/tests/scene_fixture.h"

// Steps are 5 radii long from afar and half a radius beside the object, of which a notch goes a
// quarter.
TEST(SceneView, ZoomsBySizeOfTheCurrentObject) {
    SceneRecord scene;
    AddNumberedObjects(scene, 2, 2);
    scene.worldObjects[1]->radius = 2;
    scene.selectedObjectIndex[0] = 1;
    struct Case {
        float distance, notches, result;
    };
    for (const Case& c : {Case{100, 1, 97.5f}, Case{8, 1, 7.75f}, Case{8, -2, 8.5f},
                          Case{0.6f, 4, 0.5f}, Case{NAN, 0, 15}}) {
        scene.orbitAngles.distance = c.distance;
        ZoomScene(scene, c.notches);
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
