#include "engine/scene/drawing/tests/drawing_test.h"

#include "engine/mesh/transforms.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/light_selection.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/scene_textures.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr int effectLitFlags = 0x20008D;
constexpr int addedObjectFlags = 0xA1008D;
constexpr int allLights = 7; // of draw ranges: the lights of three slots

std::unique_ptr<Object3D> MakeCube(const Vec3& centre, float size) {
    auto cube = std::make_unique<Object3D>();
    CreateBoxMesh(*cube, size, size, size);
    cube->x = centre.x;
    cube->y = centre.y;
    cube->z = centre.z;
    for (ObjectFace& face : cube->faces) {
        face.nt = 0;
        face.nt2 = noTexture;
    }
    return cube;
}

std::shared_ptr<VertexBuffer> MakeBuffer(RenderDevice& device, const Object3D& object, int flags) {
    const std::shared_ptr<VertexBuffer> buffer =
        CreateVertexBufferFromObject(device, object, flags);
    for (DrawRange& range : buffer->drawRanges) {
        range.hookValue = allLights;
    }
    return buffer;
}

} // namespace

void DrawingTest::SetUp() {
    DeviceTest::SetUp();
    scene.device = &device;
    scene.sceneLoaded = true;
    MakeTexture(0, {255, 255, 255, 255});
    MakeTexture(noTexture, {255, 255, 255, 255});
    ConnectSceneTextures(scene);
}

void DrawingTest::UseMethod(int method) {
    scene.shadersMethod = {method, method, method};
    CreateEffectSet(device, scene.effectSet, {.shadingMethod = method});
}

void DrawingTest::LookAt(const Vec3& eye, const Vec3& target) {
    SetSceneCamera(scene, eye, target);
    SetProjectionFov(device, 90);
    SetViewMatrix(device, scene.viewMatrix);
}

int DrawingTest::AddWorldCube(int status, const Vec3& centre, float size) {
    // Faces of the world point inwards; buffers of solid masses are turned round.
    const std::unique_ptr<Object3D> cube = MakeCube(centre, size);
    std::unique_ptr<Object3D> turned = DuplicateObjectFlipped(*cube);
    turned->status = status;
    const Object3D& drawn = status == roomStatus ? *turned : *cube;
    const std::shared_ptr<VertexBuffer> buffer = MakeBuffer(device, drawn, effectLitFlags);
    const int object = AddWorldObject(scene, std::move(turned));
    scene.worldStates[object].buffer = buffer;
    return object;
}

int DrawingTest::AddAddedCube(const Vec3& centre, float size) {
    const int object = AddAddedObject(scene, MakeCube(centre, size));
    scene.addedStates[object].buffer =
        MakeBuffer(device, *scene.addedObjects[object], addedObjectFlags);
    return object;
}

int DrawingTest::AddLamp(const Vec3& position, const Vec3& color, float attenuation, float range) {
    const int light = scene.lightCount++;
    device.lightCount = scene.lightCount;
    SetLight(device, light, position, color.x, color.y, color.z, attenuation, range);
    for (const auto& object : scene.worldObjects) {
        *std::ranges::find(object->lightSlots, -1) = light;
    }
    return light;
}

void DrawingTest::PrepareFrame() {
    for (const auto& object : scene.worldObjects) {
        TransformObjectVertices(*object);
    }
    ComputeObjectBounds(scene);
    ComputeAddedObjectBounds(scene);
    for (WorldObjectState& world : scene.worldStates) {
        world.inView = true;
    }
    ComputeVisibleLights(scene);
    UpdateObjectVisibility(scene);
}
