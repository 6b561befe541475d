// What the processor does for a frame of a full scene, until the GPU has its draws: 1,000 objects
// under 16 lamps with shadows, a village at night, 16,384 clones in the sun, as many of glass, and
// full tables under 100 lamps. Each as it stands still and while it moves, by shading method. The
// GPU's work is not counted.

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/drawing/scene_frame.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/scene_textures.h"
#include "engine/shapes/primitives.h"
#include "platform/files/program_folders.h"

namespace {

constexpr int roomsPerSide = 4, objectsPerRoom = 63;
constexpr float roomSize = 10;
constexpr int16_t whiteSlot = 0, glassSlot = 1;

struct BenchScene {
    RenderDevice device;
    DrawingState state;
    SceneRecord scene;
    SceneFrame frame;

    BenchScene() {
        const ProgramFolders folders = FindProgramFolders();
        device.options.programFolder = folders.program;
        device.options.cacheFolder = folders.cache;
        device.options.gpu.softwareDriver = true;
        device.renderTargetsEnabled = true;
        if (!CreateOrResizeDevice(device, 16, 16)) {
            std::fprintf(stderr, "There is nothing to draw with. %s\n", device.error.c_str());
            std::exit(1);
        }
        scene.device = &device;
        scene.sceneLoaded = scene.superRender = true;
        scene.shadowMapPrecision = 2;
        ConnectSceneTextures(scene);
        const std::vector<uint8_t> white(16, 255), glass(16, 99);
        (void)SetTextureSlotPixels(scene, whiteSlot, white, 2, 2);
        (void)SetTextureSlotPixels(scene, glassSlot, glass, 2, 2);
        ShowChangedSlots(scene);
    }

    // World objects have their normals turned inward.
    void AddGround(const Vec3& place, float size, int status) {
        auto ground = std::make_unique<Object3D>();
        CreateBoxMesh(*ground, size, 4, size);
        if (status == 0) {
            std::erase_if(ground->faces, [&](const ObjectFace& face) { // its ceiling
                return Position(ground->vertices[face.n0]).y < 0 &&
                       Position(ground->vertices[face.n1]).y < 0 &&
                       Position(ground->vertices[face.n2]).y < 0;
            });
        }
        InvertFaceOrientationAndNormals(*ground);
        ground->x = place.x;
        ground->y = place.y;
        ground->z = place.z;
        ground->status = status;
        AddWorldObject(scene, std::move(ground));
    }

    int AddCone(const Vec3& place, int16_t texture = whiteSlot) {
        auto cone = std::make_unique<Object3D>();
        CreateConeMesh(*cone, 0.6f, 0.2f, 6);
        for (ObjectFace& face : cone->faces) {
            face.nt = texture;
            face.ref = texture == glassSlot ? 1 : 0;
        }
        cone->x = place.x;
        cone->y = place.y;
        cone->z = place.z;
        return AddAddedObject(scene, std::move(cone));
    }

    // After all objects are there.
    void LookFrom(const Vec3& eye) {
        CreateEffectSet(device, scene.effectSet, {.shadingMethod = 0});
        if (std::optional<BakedWorld> baked = BakeWorld(scene)) {
            ShowBakedWorld(scene, *baked);
        }
        BeginFrame(device);
        SetSceneCamera(scene, eye, {});
        SetProjectionFov(device, 90);
        SetViewMatrix(device, scene.viewMatrix);
        frame = {.eye = eye, .width = 16, .height = 16};
    }

    void Draw() {
        for (WorldObjectState& world : scene.worldStates) {
            world.inView = true;
        }
        DrawScene(state, scene, frame);
    }

    // Draws frames; move(step) changes the scene before each.
    template <typename Move>
    void Run(benchmark::State& bench, Move move) {
        SetShadersMethod(scene, static_cast<int>(bench.range(0)));
        for (int i = 0; i < 3; i++) {
            Draw(); // uploads, compiles, fills the shadow maps and the buffers of what rests
        }
        int step = 0;
        for (auto _ : bench) {
            bench.PauseTiming();
            PresentFrame(device);
            BeginFrame(device);
            ClearTarget(device, 0, 0, 0, 1);
            move(static_cast<float>(++step));
            bench.ResumeTiming();
            Draw();
        }
        bench.counters["draws"] = device.statistics.draws;
    }
};

struct LitObjects : BenchScene {
    LitObjects() {
        for (int room = 0; room < roomsPerSide * roomsPerSide; room++) {
            const auto column = static_cast<float>(room % roomsPerSide);
            const auto row = static_cast<float>(room / roomsPerSide);
            const Vec3 middle = {(column - 1.5f) * (roomSize + 0.2f), -2,
                                 (row - 1.5f) * (roomSize + 0.2f)};
            AddGround(middle, roomSize, 0);
            SetLight(device, room, middle - Vec3{0, 1, 0}, 1, 1, 1, 0.5f, 12);
            device.lightCount = ++scene.lightCount;
            for (int i = 0; i < objectsPerRoom; i++) {
                AddCone(middle + Vec3{1.1f * static_cast<float>(i % 8 - 4) + 0.5f, 1.5f,
                                      1.1f * static_cast<float>(i / 8 - 4) + 0.5f});
            }
        }
        LookFrom({0, -20, -25});
    }
};

struct Clones : BenchScene {
    explicit Clones(int16_t texture) {
        AddGround({0, 2, 0}, 80, 2);
        const int source = AddCone({0, 50, 0}, texture);
        scene.addedObjects[source]->status2 = 2; // the sun shines on it
        for (int i = 0; i < maximumClones; i++) {
            Clone& clone = scene.clones.emplace_back();
            clone.kind = CloneKind::AddedObject;
            clone.source = source;
            clone.position = {0.5f * static_cast<float>(i % 128 - 64), -0.3f,
                              0.5f * static_cast<float>(i / 128 - 64)};
        }
        LookFrom({0, -20, -35});
    }
};

// Each lamp lights a few of very many things.
struct ManyLamps : BenchScene {
    ManyLamps() {
        constexpr int side = 90;
        for (int room = 0; room < side * side; room++) {
            const int column = room % side - side / 2, row = room / side - side / 2;
            const Vec3 middle = {static_cast<float>(column) * (roomSize + 0.2f), -2,
                                 static_cast<float>(row) * (roomSize + 0.2f)};
            AddGround(middle, roomSize, 0);
            const int cone = AddCone(middle + Vec3{0, 1.5f, 2});
            for (const float x : {-2.0f, 2.0f}) {
                scene.clones.push_back({.source = cone,
                                        .kind = CloneKind::AddedObject,
                                        .position = middle + Vec3{x, 1.5f, 0}});
            }
            if (column >= -5 && column < 5 && row >= 0 && row < 10) {
                SetLight(device, scene.lightCount, middle - Vec3{0, 1, 0}, 1, 1, 1, 0.5f, 6);
                device.lightCount = ++scene.lightCount;
            }
        }
        LookFrom({0, -30, -60});
    }
};

// A village at night: houses on one ground, each with a lamp before it, and things that stand
// around.
struct Village : BenchScene {
    static constexpr int housesPerRow = 5, houses = 20, thingsOfHouse = 25;

    Village() {
        AddGround({0, 2, 0}, 100, exteriorStatus);
        for (int house = 0; house < houses; house++) {
            const Vec3 middle = {14 * static_cast<float>(house % housesPerRow - 2), 0,
                                 14 * static_cast<float>(house / housesPerRow) - 21};
            AddGround(middle - Vec3{0, 2, 0}, 4, exteriorStatus);
            SetLight(device, house, middle + Vec3{4, -3, 0}, 1, 0.8f, 0.6f, 0.5f, 12);
            device.lightCount = ++scene.lightCount;
            for (int i = 0; i < thingsOfHouse; i++) {
                AddCone(middle + Vec3{3.2f + static_cast<float>(i % 5), -0.3f,
                                      static_cast<float>(i / 5 - 2)});
            }
        }
        LookFrom({0, -20, -45});
    }
};

void DrawLitObjects(benchmark::State& bench) {
    static LitObjects full;
    full.Run(bench, [&](float step) {
        for (const auto& object : full.scene.addedObjects) {
            object->ry += bench.range(1) != 0 ? step : 0;
        }
    });
}

template <int16_t texture>
void DrawClones(benchmark::State& bench) {
    static Clones full(texture);
    full.Run(bench, [&](float step) {
        for (Clone& clone : full.scene.clones) {
            clone.position.x += bench.range(1) != 0 ? 0.1f * std::sin(step) : 0;
        }
    });
}

void DrawManyLamps(benchmark::State& bench) {
    static ManyLamps full;
    full.Run(bench, [&](float step) {
        for (const auto& object : full.scene.addedObjects) {
            object->ry += bench.range(1) != 0 ? step : 0;
        }
    });
}

void DrawVillage(benchmark::State& bench) {
    static Village full;
    full.Run(bench, [&](float step) {
        for (const auto& object : full.scene.addedObjects) {
            object->ry += bench.range(1) != 0 ? step : 0;
        }
    });
}

void ByMethod(benchmark::internal::Benchmark* bench) {
    bench->Unit(benchmark::kMillisecond)->ArgNames({"method", "moving"});
    bench->Iterations(5)->ArgsProduct({{0, 1, 2, 3}, {0, 1}});
}
BENCHMARK(DrawLitObjects)->Name("Frame of 1000 objects, 16 lamps/Brackfen")->Apply(ByMethod);
BENCHMARK(DrawVillage)->Name("Frame of a village, 20 lamps/Brackfen")->Apply(ByMethod);
BENCHMARK(DrawClones<whiteSlot>)->Name("Frame of 16384 clones/Brackfen")->Apply(ByMethod);
BENCHMARK(DrawClones<glassSlot>)->Name("Frame of 16384 clones of glass/Brackfen")->Apply(ByMethod);
BENCHMARK(DrawManyLamps)->Name("Frame of full tables, 100 lamps/Brackfen")->Apply(ByMethod);

} // namespace
