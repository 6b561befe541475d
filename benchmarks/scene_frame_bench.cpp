// What a frame of a full scene costs before anything is drawn: which objects and clones are seen,
// where they stand, their rooms and their lights. One thread does it.

#include <benchmark/benchmark.h>

#include "engine/mesh/primitives.h"
#include "engine/mesh/transforms.h"
#include "engine/render/device_matrices.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_frame.h"
#include "engine/scene/light_lists.h"
#include "engine/scene/light_selection.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_settings.h"
#include "platform/basics/random.h"

namespace {

constexpr int tilesPerRow = 64; // of the ground, with a hut on each
constexpr float tileSize = 10;
constexpr float worldSize = tilesPerRow * tileSize;
constexpr int lampCount = 256;

struct FullScene {
    RenderDevice device;
    SceneRecord scene;
    DrawingState drawing;
    RandomGenerator random;

    FullScene() {
        scene.device = &device;
        SetProjectionForSize(device, 1920, 1080);
        for (int i = 0; i < maximumSceneObjects / 2; i++) {
            const Vec3 place = {(static_cast<float>(i % tilesPerRow) + 0.5f) * tileSize, 0,
                                (static_cast<float>(i / tilesPerRow) + 0.5f) * tileSize};
            AddWorldBox(place, {tileSize, 0.5f, tileSize}, exteriorStatus);
            AddWorldBox(place - Vec3{0, 1.5f, 0}, {3, 2.5f, 3}, roomStatus);
        }
        for (int i = 0; i < maximumSceneObjects; i++) {
            auto box = std::make_unique<Object3D>();
            CreateBoxMesh(*box, 1, 1, 1);
            const Vec3 place = AnyPlace();
            box->x = place.x;
            box->y = place.y;
            box->z = place.z;
            box->status2 = i % 2 == 0 ? 2 : 0;
            AddAddedObject(scene, std::move(box));
        }
        for (int i = 0; i < lampCount; i++) {
            SetLight(device, i, AnyPlace(), 1, 1, 1, 0.5f, 12);
            device.lightCount = ++scene.lightCount;
        }
        scene.clones.resize(maximumClones);
        for (int i = 0; i < maximumClones; i++) {
            scene.clones[i].kind = CloneKind::AddedObject;
            scene.clones[i].source = i % maximumSceneObjects;
            scene.clones[i].position = AnyPlace();
        }
        ComputeObjectBounds(scene);
        ComputeAddedObjectBounds(scene);
        ComputeLightLists(scene);
        const Vec3 eye = {worldSize / 2, -3, worldSize / 2};
        SetSceneCamera(scene, eye, eye + Vec3{1, 0.1f, 0.3f});
        device.viewMatrix = scene.viewMatrix;
    }

    Vec3 AnyPlace() {
        const auto along = [&] {
            return worldSize * static_cast<float>(NextRandom(random)) / 32768;
        };
        const float x = along();
        return {x, NextRandom(random) % 2 == 0 ? -1.0f : -8.0f, along()}; // half of them fly
    }

    void AddWorldBox(const Vec3& place, const Vec3& size, int status) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, size.x, size.y, size.z);
        box->x = place.x;
        box->y = place.y;
        box->z = place.z;
        box->status = status;
        TransformObjectVertices(*box);
        AddWorldObject(scene, std::move(box));
    }
};

FullScene& SharedScene() {
    static FullScene full;
    return full;
}

void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    // How far one sees, in units, and whether the clones move.
    benchmark->Unit(benchmark::kMillisecond)
        ->ArgNames({"zfar", "moving"})
        ->ArgsProduct({{100, 10000}, {0, 1}});
}

void PlaceFrame(benchmark::State& state) {
    FullScene& full = SharedScene();
    full.scene.zfar = static_cast<float>(state.range(0));
    for (auto _ : state) {
        ClearConnectedMarks(full.scene);
        MarkConnectedWorldObjects(full.scene, FindWorldObjectInsider(full.scene, full.scene.camera),
                                  2);
        for (WorldObjectState& object : full.scene.worldStates) {
            object.inView = true;
        }
        if (state.range(1) != 0) {
            for (Clone& clone : full.scene.clones) {
                clone.position.x += 0.05f;
                clone.rotation.y += 1;
            }
        }
        ComputeVisibleLights(full.scene);
        ScenePass pass(full.drawing, full.scene);
        PlaceContents(pass);
    }
    state.counters["objects"] = static_cast<double>(
        std::ranges::count_if(full.scene.addedStates, [](auto& object) { return object.inView; }));
    state.counters["clones"] = static_cast<double>(
        std::ranges::count_if(full.scene.clones, [](auto& clone) { return clone.visible; }));
}
BENCHMARK(PlaceFrame)->Name("FrameOfFullScene/Brackfen")->Apply(InMilliseconds);

} // namespace
