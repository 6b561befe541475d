#pragma once

#include <gtest/gtest.h>

#include "engine/mesh/normals.h"
#include "engine/render/render_device.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/tests/scene_fixture.h"
#include "platform/gpu/recording_gpu.h"

// A scene with a device that draws nothing.
struct BakingTest : ::testing::Test {
    BakingTest() {
        device.gpu = std::make_unique<RecordingGpuDevice>();
        CreateLightProjection(device);
        scene.device = &device;
        ResetDefaultLightmaps(scene);
    }

    // A square on the ground that is lit from above, with its first corner at the origin. Its map
    // runs from 0 to 1.
    int AddFloor(float side, int status) {
        auto floor = std::make_unique<Object3D>();
        AllocateVerticesAndFaces(*floor, 4, 2);
        const std::array<Vec2, 4> corners = {Vec2{0, 0}, {1, 0}, {1, 1}, {0, 1}};
        for (int i = 0; i < 4; i++) {
            SetPosition(floor->vertices[i], {side * corners[i].x, 0, side * corners[i].y});
            floor->vertices[i].u = corners[i].x;
            floor->vertices[i].v = corners[i].y;
        }
        SetFaceIndices(floor->faces[0], 0, 2, 1);
        SetFaceIndices(floor->faces[1], 0, 3, 2);
        floor->status = status;
        if (status != 0) {
            InvertFaceOrientation(*floor, false);
        }
        ComputeVertexNormals(*floor);
        TransformObjectVertices(*floor);
        const int object = AddWorldObject(scene, std::move(floor));
        scene.worldStates[object].smoothing = 0;
        return object;
    }

    void AddLamp(const Vec3& position, float brightness, float attenuation) {
        SetLight(device, scene.lightCount, position, brightness, brightness, brightness,
                 attenuation, 20);
        device.lightCount = ++scene.lightCount;
    }

    RenderDevice device;
    SceneRecord scene;
};

inline Vec3 MiddleOfFace(const Object3D& object, const ObjectFace& face) {
    const auto [a, b, c] = FaceCorners(object, face);
    return (a + b + c) * (1 / 3.0f);
}
