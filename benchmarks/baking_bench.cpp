// Baking the light of a room: 100,000 texels, 16 lamps of which each object takes up to six, and
// four shadow samples for each texel and lamp. Embree answers the same samples with a ray each;
// neither counts the building of its trees there, which stands below.

#include <benchmark/benchmark.h>

#include <optional>
#include <vector>

#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/baking/lightmap_baking.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/baking/shadow_samples.h"
#include "engine/scene/light_lists.h"
#include "engine/scene/light_shadows.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_bounds.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

#ifdef HAVE_EMBREE
#include <embree3/rtcore.h>
#endif

namespace {

constexpr int pillarsPerSide = 8; // with the room 65 boxes of six patches
constexpr int lampsPerSide = 4;
constexpr float roomSize = 24;
constexpr float sampleOffset = 0.001f; // of rays, from the surface

struct Room {
    RenderDevice device;
    SceneRecord scene;

    Room() {
        scene.device = &device;
        scene.shadowsInLightmaps = true;
        scene.lightmapSizeMode = 2; // whole tiles
        AddBox({0, 0, 0}, {roomSize, 6, roomSize}, 0);
        for (int i = 0; i < pillarsPerSide * pillarsPerSide; i++) {
            const float height = 1 + 0.5f * static_cast<float>(i % 5);
            AddBox(PlaceInRoom(i, pillarsPerSide, 3 - height / 2), {0.8f, height, 0.8f}, 1);
        }
        for (int i = 0; i < lampsPerSide * lampsPerSide; i++) {
            SetLight(device, i, PlaceInRoom(i, lampsPerSide, -2.5f), 0.5f, 0.5f, 0.5f, 0.5f, 30);
            device.lightCount = ++scene.lightCount;
        }
        ComputeObjectBounds(scene);
        ComputeLightLists(scene);
        BuildShadows();
    }

    static Vec3 PlaceInRoom(int i, int perSide, float y) {
        const float step = roomSize / static_cast<float>(perSide);
        return {(static_cast<float>(i % perSide) + 0.5f) * step - roomSize / 2, y,
                (static_cast<float>(i / perSide) + 0.5f) * step - roomSize / 2};
    }

    void AddBox(const Vec3& position, const Vec3& size, int status) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, size.x, size.y, size.z);
        InvertFaceOrientationAndNormals(*box); // as all of a world is stored
        box->x = position.x;
        box->y = position.y;
        box->z = position.z;
        box->status = status;
        TransformObjectVertices(*box);
        scene.worldStates[AddWorldObject(scene, std::move(box))].smoothing = 0;
    }

    void BuildShadows() {
        ParallelFor(scene.lightCount, 1, [&](int light, int) { BuildLightBsp(scene, light); });
    }
};

Room& SharedRoom() {
    static Room room;
    return room;
}

void Timed(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

void BakeRoom(benchmark::State& state) {
    SceneRecord& scene = SharedRoom().scene;
    size_t texels = 0;
    for (auto _ : state) {
        std::vector<LitObject> objects;
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            objects.push_back(DivideIntoPatches(scene, i));
        }
        benchmark::DoNotOptimize(BakeLightmaps(scene, objects));
        texels = 0;
        for (const LitObject& lit : objects) {
            texels += 256 * lit.lightmaps.size();
        }
    }
    state.counters["texels"] = static_cast<double>(texels);
}
BENCHMARK(BakeRoom)->Name("BakeLightmaps/Brackfen")->Apply(Timed);

// Everything that the dialog "Lighting and Shadows" calculates for a level of 200,000 faces: rooms
// in a row with a lamp each, and round things in them whose shadows cut the walls and each other.
struct Level {
    RenderDevice device;
    SceneRecord scene;
    int faceCount = 0;

    Level() {
        constexpr int rooms = 48, thingsInRoom = 3;
        constexpr float size = 8;
        scene.device = &device;
        for (int room = 0; room < rooms; room++) {
            const float x = size * static_cast<float>(room % 8), z = size * (room / 8);
            auto walls = std::make_unique<Object3D>();
            CreateBoxMesh(*walls, size, size / 2, size);
            Add(std::move(walls), {x, 0, z}, 0);
            for (int i = 0; i < thingsInRoom; i++) {
                auto thing = std::make_unique<Object3D>();
                CreateSphereMeshClosed(*thing, 0.7f, 26);
                Add(std::move(thing), {x - 2 + 2.0f * i, 1, z + 1.5f * (i - 1)}, 1);
            }
            SetLight(device, room, {x, -1.5f, z}, 0.7f, 0.7f, 0.7f, 0.5f, 12);
            device.lightCount = ++scene.lightCount;
        }
        ComputeObjectBounds(scene);
        ComputeLightLists(scene);
    }

    void Add(std::unique_ptr<Object3D> object, const Vec3& position, int status) {
        InvertFaceOrientationAndNormals(*object); // as all of a world is stored
        object->x = position.x;
        object->y = position.y;
        object->z = position.z;
        object->status = status;
        faceCount += FaceCount(*object);
        scene.worldStates[AddWorldObject(scene, std::move(object))].smoothing = 0;
    }
};

void BakeLevel(benchmark::State& state) {
    Level level;
    size_t cutFaces = 0;
    for (auto _ : state) {
        const std::optional<BakedWorld> baked = BakeWorld(level.scene);
        cutFaces = 0;
        for (const ShadowedCopies& copies : baked->copies) {
            cutFaces += copies.main->faces.size();
        }
    }
    state.counters["faces"] = level.faceCount;
    state.counters["faces of copies"] = static_cast<double>(cutFaces);
}
BENCHMARK(BakeLevel)->Name("BakeWorld/Brackfen")->Apply(Timed)->Iterations(1);

// ---- The shadow samples alone

struct SampledPatch {
    int light;
    SampleGrid grid;
    Vec3 normal;
};

// Every patch with each lamp that it faces.
const std::vector<SampledPatch>& SampledPatches() {
    static const std::vector<SampledPatch> patches = [] {
        std::vector<SampledPatch> found;
        const SceneRecord& scene = SharedRoom().scene;
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            const LitObject lit = DivideIntoPatches(scene, i);
            const Mat4 place = StandingPlacement(*lit.mesh);
            for (size_t patch = 1; patch < lit.patches.size(); patch++) {
                const RegionFrame& frame = lit.patches[patch];
                const Vec3 u = (frame.uEnd - frame.origin) * (1 / 32.0f);
                const Vec3 v = (frame.vEnd - frame.origin) * (1 / 32.0f);
                const Vec3 origin = Transformed(frame.origin + (u + v) * 0.5f, place);
                const Vec3 normal = lit.mesh->status != 0 ? -frame.normal : frame.normal;
                for (int slot = 0; slot < 6; slot++) {
                    const int light = lit.mesh->lightSlots[slot];
                    if (light >= 0 &&
                        Vec3Dot(scene.device->lights[light].position - origin, normal) > 0) {
                        found.push_back({light, {origin, u, v, 32, 32}, normal});
                    }
                }
            }
        }
        return found;
    }();
    return patches;
}

// Calls sample(patch), which returns the number of samples that are lit, for all patches.
template <typename Sample>
void SampleRoom(benchmark::State& state, Sample sample) {
    const std::vector<SampledPatch>& patches = SampledPatches();
    std::atomic<int> lit = 0;
    for (auto _ : state) {
        lit = 0;
        ParallelFor(static_cast<int>(patches.size()), 4, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                lit += sample(patches[i]);
            }
        });
    }
    const double count = 1024.0 * static_cast<double>(patches.size());
    state.counters["samples"] = count;
    state.counters["lit"] = lit / count;
}

void SampleShadows(benchmark::State& state) {
    const SceneRecord& scene = SharedRoom().scene;
    SampleRoom(state, [&](const SampledPatch& patch) {
        thread_local std::vector<uint8_t> lit;
        FindLitSamples(*scene.lights[patch.light].shadowVolumes, patch.grid, lit);
        return static_cast<int>(std::ranges::count(lit, 1));
    });
}
BENCHMARK(SampleShadows)->Name("ShadowSamples/Brackfen")->Apply(Timed);

void BuildVolumes(benchmark::State& state) {
    Room& room = SharedRoom();
    for (auto _ : state) {
        room.BuildShadows();
    }
}
BENCHMARK(BuildVolumes)->Name("ShadowTrees/Brackfen")->Apply(Timed);

#ifdef HAVE_EMBREE

struct EmbreeRoom {
    RTCDevice device = rtcNewDevice(nullptr);
    RTCScene scene = rtcNewScene(device);

    EmbreeRoom() {
        for (const auto& object : SharedRoom().scene.worldObjects) {
            RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
            auto* vertices = static_cast<Vec3*>(
                rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3,
                                        sizeof(Vec3), object->vertices.size()));
            for (const ObjectVertex& vertex : object->vertices) {
                *vertices++ = vertex.calcPosition;
            }
            auto* corners = static_cast<unsigned*>(
                rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3,
                                        3 * sizeof(unsigned), object->faces.size()));
            for (const ObjectFace& face : object->faces) {
                for (int corner = 0; corner < 3; corner++) {
                    *corners++ = Corner(face, corner);
                }
            }
            rtcCommitGeometry(geometry);
            rtcAttachGeometry(scene, geometry);
            rtcReleaseGeometry(geometry);
        }
        rtcCommitScene(scene);
    }
    ~EmbreeRoom() {
        rtcReleaseScene(scene);
        rtcReleaseDevice(device);
    }
    EmbreeRoom(const EmbreeRoom&) = delete;
    EmbreeRoom& operator=(const EmbreeRoom&) = delete;
};

void SampleEmbree(benchmark::State& state) {
    const EmbreeRoom embree;
    const RenderDevice& device = SharedRoom().device;
    SampleRoom(state, [&](const SampledPatch& patch) {
        std::array<RTCRay, 1024> rays;
        const Vec3 lamp = device.lights[patch.light].position;
        for (int i = 0; i < 1024; i++) {
            const Vec3 from = patch.grid.PointAt(i % 32, i / 32) + patch.normal * sampleOffset;
            const Vec3 way = lamp - from;
            rays[i] = {.org_x = from.x, .org_y = from.y, .org_z = from.z};
            rays[i].dir_x = way.x;
            rays[i].dir_y = way.y;
            rays[i].dir_z = way.z;
            rays[i].tfar = 1;
            rays[i].mask = ~0u;
        }
        RTCIntersectContext context;
        rtcInitIntersectContext(&context);
        context.flags = RTC_INTERSECT_CONTEXT_FLAG_COHERENT;
        rtcOccluded1M(embree.scene, &context, rays.data(), 1024, sizeof(RTCRay));
        return static_cast<int>(
            std::ranges::count_if(rays, [](const RTCRay& ray) { return ray.tfar > 0; }));
    });
}
BENCHMARK(SampleEmbree)->Name("ShadowSamples/Embree")->Apply(Timed);

void BuildEmbree(benchmark::State& state) {
    for (auto _ : state) {
        const EmbreeRoom embree;
    }
}
BENCHMARK(BuildEmbree)->Name("ShadowTrees/Embree")->Apply(Timed);

#endif

} // namespace
