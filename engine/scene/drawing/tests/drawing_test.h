#pragma once

// What tests of scene drawing share: a scene on a device of 64 x 64 pixels, with the effects of a
// shading method, and simple objects for it. Textures 0 and 1023 are white.

#include "engine/render/tests/device_test.h"
#include "engine/scene/drawing/scene_pass.h"

class DrawingTest : public DeviceTest {
protected:
    void SetUp() override;

    // Effects take a while to compile: choose the lowest that a test needs.
    void UseMethod(int method);
    // Sets the scene's camera and the device's view, 90 degrees wide.
    void LookAt(const Vec3& eye, const Vec3& target);

    // Cubes. World objects are lit by effects; their status is one of object_visibility.h.
    int AddWorldCube(int status, const Vec3& centre, float size);
    int AddAddedCube(const Vec3& centre, float size);
    // Also stored as the first free light of all world objects.
    int AddLamp(const Vec3& position, const Vec3& color, float attenuation, float range);

    // After all objects are there: boxes, rooms, and what a frame begins with.
    void PrepareFrame();

    DrawingState state;
    SceneRecord scene;
};
