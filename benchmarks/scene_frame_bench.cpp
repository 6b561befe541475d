// What a frame of a full scene costs before anything is drawn: which objects and clones are seen,
// where they stand, their rooms and their lights. One thread does it.

#include <benchmark/benchmark.h>

#include "engine/mesh/transforms.h"
#include "engine/render/device_matrices.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_frame.h"
#include "engine/scene/light_lists.h"
#include "engine/scene/light_selection.h"
#include "engine/scene/light_shadows.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_settings.h"
#include "engine/shapes/primitives.h"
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
    int frameCount = 0; // in which something moved

    explicit FullScene(bool isBaked) {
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
        if (isBaked) {
            BuildWorldBspForScene(scene);
        }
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

enum Moving { nothingMoves, clonesMove, clonesAndObjectsMove };

// To and fro, so that all stay over the ground however many frames there are.
void Move(SceneRecord& scene, int64_t moving, int frame) {
    const float step = frame % 200 < 100 ? 0.05f : -0.05f;
    for (Clone& clone : scene.clones) {
        clone.position.x += step;
        clone.rotation.y += 20 * step;
    }
    if (moving == clonesAndObjectsMove) {
        for (const std::unique_ptr<Object3D>& object : scene.addedObjects) {
            object->x += step;
            object->ry += 20 * step;
        }
    }
}

// As the editor's view and DrawScene do it, and the marks that carried lamps need.
void PlaceFrames(benchmark::State& state, FullScene& full) {
    SceneRecord& scene = full.scene;
    scene.zfar = static_cast<float>(state.range(0));
    for (auto _ : state) {
        if (state.range(1) != nothingMoves) {
            Move(scene, state.range(1), full.frameCount++);
        }
        ClearConnectedMarks(scene);
        MarkConnectedWorldObjects(scene, FindWorldObjectInsider(scene, scene.camera), 2);
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            scene.worldStates[i].inView = IsStillWorldObject(scene, i);
        }
        ComputeVisibleLights(scene);
        ScenePass pass(full.drawing, scene);
        PlaceContents(pass, pass.scene);
    }
    state.counters["objects"] = static_cast<double>(
        std::ranges::count_if(scene.addedStates, [](auto& object) { return object.inView; }));
    state.counters["clones"] = static_cast<double>(
        std::ranges::count_if(scene.clones, [](auto& clone) { return clone.visible; }));
}

void PlaceFrame(benchmark::State& state) {
    static FullScene full(false);
    PlaceFrames(state, full);
}

// With baked light, whatever moves in the sun asks whether the world throws a shadow on it.
void PlaceBakedFrame(benchmark::State& state) {
    static FullScene full(true);
    PlaceFrames(state, full);
}

void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    // How far one sees, in units, and what moves.
    benchmark->Unit(benchmark::kMillisecond)
        ->UseRealTime()
        ->ArgNames({"zfar", "moving"})
        ->ArgsProduct({{100, 10000}, {nothingMoves, clonesMove, clonesAndObjectsMove}});
}
BENCHMARK(PlaceFrame)->Name("FrameOfFullScene/Brackfen")->Apply(InMilliseconds);
BENCHMARK(PlaceBakedFrame)->Name("FrameOfFullBakedScene/Brackfen")->Apply(InMilliseconds);

} // namespace
