// Segments against all faces of an object, beside Embree. The object's own rule is the face with
// the lowest number; Embree's natural question, the nearest face, is less work and stands beside
// it.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <utility>
#include <vector>

#include "engine/mesh/face_tree.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/runtime/collisions/mesh_probe.h"

#ifdef HAVE_EMBREE
#include <embree3/rtcore.h>
#endif

namespace {

// A bumpy ring of this many faces.
Object3D MakeRing(int faceCount) {
    const int side = static_cast<int>(std::sqrt(faceCount / 2));
    Object3D ring;
    AllocateVerticesAndFaces(ring, side * side, 2 * side * side);
    for (int i = 0; i < VertexCount(ring); i++) {
        const float across = 6.2831853f * static_cast<float>(i % side) / static_cast<float>(side);
        const float along = 6.2831853f * static_cast<float>(i / side) / static_cast<float>(side);
        const float thickness = 30 + 2 * std::sin(along * 40) * std::sin(across * 25);
        const float distance = 100 + thickness * std::cos(across);
        SetPosition(ring.vertices[i], {distance * std::cos(along), thickness * std::sin(across),
                                       distance * std::sin(along)});
        const int row = i / side * side, nextRow = (row + side) % VertexCount(ring);
        const int column = i % side, nextColumn = (column + 1) % side;
        SetFaceIndices(ring.faces[2 * i], row + column, row + nextColumn, nextRow + column);
        SetFaceIndices(ring.faces[2 * i + 1], row + nextColumn, nextRow + nextColumn,
                       nextRow + column);
    }
    TransformObjectVertices(ring);
    return ring;
}

// From all around the ring through points near it.
const std::vector<std::pair<Vec3, Vec3>>& Segments() {
    static const std::vector<std::pair<Vec3, Vec3>> segments = [] {
        std::mt19937 random(1);
        const auto number = [&] { return static_cast<float>(random() % 20001) / 10000 - 1; };
        std::vector<std::pair<Vec3, Vec3>> result(1 << 14);
        for (auto& [from, to] : result) {
            from = {number(), number(), number()};
            Vec3Normalize(from);
            from *= 200;
            const Vec3 through = {120 * number(), 30 * number(), 120 * number()};
            to = from + (through - from) * 2;
        }
        return result;
    }();
    return segments;
}

const Object3D& SharedRing(int faceCount) {
    static const Object3D small = MakeRing(10000), large = MakeRing(1000000);
    return faceCount == 10000 ? small : large;
}

// Calls test(from, to) with one segment after the other.
template <typename Test>
void TestSegments(benchmark::State& state, Test test) {
    size_t i = 0;
    int hits = 0;
    for (auto _ : state) {
        const auto& [from, to] = Segments()[i++ % Segments().size()];
        hits += test(from, to) ? 1 : 0;
    }
    state.counters["hit"] = static_cast<double>(hits) / static_cast<double>(state.iterations());
}

void RayHits(benchmark::State& state) {
    const auto object = DuplicateObject3D(SharedRing(static_cast<int>(state.range(0))));
    for (int i = 0; i < 100; i++) { // until the object has its tree
        RayHitsObject(*object, {}, {0, 1, 0}, {});
    }
    TestSegments(state, [&](const Vec3& from, const Vec3& to) {
        return RayHitsObject(*object, from, to, from).has_value();
    });
}
BENCHMARK(RayHits)->Name("RayHitsObject/Brackfen")->Arg(10000)->Arg(1000000);

void RayHitsFresh(benchmark::State& state) {
    const auto object = DuplicateObject3D(SharedRing(static_cast<int>(state.range(0))));
    TestSegments(state, [&](const Vec3& from, const Vec3& to) {
        object->rayCache = nullptr;
        return RayHitsObject(*object, from, to, from).has_value();
    });
}
BENCHMARK(RayHitsFresh)->Name("RayHitsFreshObject/Brackfen")->Arg(10000);

void RayHitsFreshPlain(benchmark::State& state) {
    const auto object = DuplicateObject3D(SharedRing(static_cast<int>(state.range(0))));
    TestSegments(state, [&](const Vec3& from, const Vec3& to) {
        for (const ObjectFace& face : object->faces) {
            if (RayHitsFace(*object, from, to, face)) {
                return true;
            }
        }
        return false;
    });
}
BENCHMARK(RayHitsFreshPlain)->Name("RayHitsFreshObject/plain loop")->Arg(10000);

void BuildTree(benchmark::State& state) {
    const Object3D& object = SharedRing(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        benchmark::DoNotOptimize(BuildFaceTree(object));
    }
}
BENCHMARK(BuildTree)
    ->Name("BuildFaceTree/Brackfen")
    ->Arg(1000000)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

// As scripts put things down: calls test(from, to) for 10,000 verticals over the ring.
template <typename Test>
void DropOnGround(benchmark::State& state, Test test) {
    for (auto _ : state) {
        for (int i = 0; i < 10000; i++) {
            const float x = 2.6f * static_cast<float>(i % 100) - 130,
                        z = 2.6f * static_cast<float>(i / 100) - 130;
            benchmark::DoNotOptimize(test(Vec3{x, -50, z}, Vec3{x, 50, z}));
        }
    }
}

void GroundDrops(benchmark::State& state) {
    static const Object3D ground = MakeRing(100000);
    DropOnGround(state, [](const Vec3& from, const Vec3& to) {
        return RayHitsObject(ground, from, to, from).has_value();
    });
}
BENCHMARK(GroundDrops)->Name("10000 ground drops/Brackfen");

// What collideWorld asks: of all faces that turn to the probe and are near its point, the last one.
void Collisions(benchmark::State& state) {
    static const Object3D ring = [] {
        Object3D made = MakeRing(100000);
        ComputeVertexNormals(made);
        return made;
    }();
    const ProbedMesh mesh = {&ring, Mat4(), {}, {}};
    for (int i = 0; i < 100; i++) { // until the object has its tree
        FindProbeHits(mesh, {}, {0, 1, 0});
    }
    TestSegments(state, [&](const Vec3& from, const Vec3& to) {
        FaceRules rules = {.direction = to - from, .facing = -1}; // the ring is inside out
        rules.nearPoint = from;
        rules.margin = 1000;
        const std::vector<RayHit> hits = FindProbeHits(mesh, from, to, rules);
        return !hits.empty() && hits.back().face >= 0;
    });
}
BENCHMARK(Collisions)->Name("Collision query, 100000 faces/Brackfen");

void NearestFaces(benchmark::State& state) {
    const FaceTree tree = BuildFaceTree(SharedRing(static_cast<int>(state.range(0))));
    TestSegments(state, [&](const Vec3& from, const Vec3& to) {
        return FindNearestFace(tree, MakeFaceProbe(from, to)).face >= 0;
    });
}
BENCHMARK(NearestFaces)->Name("Nearest face/Brackfen")->Arg(10000)->Arg(1000000);

#ifdef HAVE_EMBREE

struct EmbreeScene {
    RTCDevice device = rtcNewDevice(nullptr);
    RTCScene scene = rtcNewScene(device);

    explicit EmbreeScene(const Object3D& object) {
        rtcSetSceneFlags(scene, RTC_SCENE_FLAG_CONTEXT_FILTER_FUNCTION);
        RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
        auto* vertices = static_cast<Vec3*>(
            rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3,
                                    sizeof(Vec3), object.vertices.size()));
        for (const ObjectVertex& vertex : object.vertices) {
            *vertices++ = vertex.calcPosition;
        }
        auto* corners = static_cast<unsigned*>(
            rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3,
                                    3 * sizeof(unsigned), object.faces.size()));
        for (const ObjectFace& face : object.faces) {
            for (int corner = 0; corner < 3; corner++) {
                *corners++ = Corner(face, corner);
            }
        }
        rtcCommitGeometry(geometry);
        rtcAttachGeometry(scene, geometry);
        rtcReleaseGeometry(geometry);
        rtcCommitScene(scene);
    }
    ~EmbreeScene() {
        rtcReleaseScene(scene);
        rtcReleaseDevice(device);
    }
    EmbreeScene(const EmbreeScene&) = delete;
    EmbreeScene& operator=(const EmbreeScene&) = delete;
};

RTCRayHit MakeRay(const Vec3& from, const Vec3& to) {
    Vec3 direction = to - from;
    const float length = Vec3NormalizeReturnLength(direction);
    RTCRayHit ray = {};
    ray.ray = {.org_x = from.x, .org_y = from.y, .org_z = from.z};
    ray.ray.dir_x = direction.x;
    ray.ray.dir_y = direction.y;
    ray.ray.dir_z = direction.z;
    ray.ray.tfar = length;
    ray.ray.mask = ~0u;
    ray.hit.geomID = RTC_INVALID_GEOMETRY_ID;
    return ray;
}

void CollisionsEmbree(benchmark::State& state) {
    const EmbreeScene embree(MakeRing(100000));
    TestSegments(state, [&](const Vec3& from, const Vec3& to) {
        RTCIntersectContext context;
        rtcInitIntersectContext(&context);
        RTCRayHit ray = MakeRay(from, to);
        rtcIntersect1(embree.scene, &context, &ray);
        return ray.hit.geomID != RTC_INVALID_GEOMETRY_ID;
    });
}
BENCHMARK(CollisionsEmbree)->Name("Collision query, 100000 faces/Embree, nearest face");

// Takes no hit, so that Embree shows all of them, and keeps the lowest face.
struct LowestFace {
    RTCIntersectContext context; // first: Embree hands it back
    unsigned face = RTC_INVALID_GEOMETRY_ID;

    static void Note(const RTCFilterFunctionNArguments* arguments) {
        auto* lowest = reinterpret_cast<LowestFace*>(arguments->context);
        lowest->face = std::min(lowest->face, RTCHitN_primID(arguments->hit, arguments->N, 0));
        arguments->valid[0] = 0;
    }
};

void AllFacesEmbree(benchmark::State& state) {
    const EmbreeScene embree(MakeRing(100000));
    TestSegments(state, [&](const Vec3& from, const Vec3& to) {
        LowestFace lowest;
        rtcInitIntersectContext(&lowest.context);
        lowest.context.filter = LowestFace::Note;
        RTCRayHit ray = MakeRay(from, to);
        rtcIntersect1(embree.scene, &lowest.context, &ray);
        return lowest.face != RTC_INVALID_GEOMETRY_ID;
    });
}
BENCHMARK(AllFacesEmbree)->Name("Collision query, 100000 faces/Embree, all faces");

void RayHitsEmbree(benchmark::State& state) {
    const EmbreeScene embree(SharedRing(static_cast<int>(state.range(0))));
    TestSegments(state, [&](const Vec3& from, const Vec3& to) {
        LowestFace lowest;
        rtcInitIntersectContext(&lowest.context);
        lowest.context.filter = LowestFace::Note;
        RTCRayHit ray = MakeRay(from, to);
        rtcIntersect1(embree.scene, &lowest.context, &ray);
        return lowest.face != RTC_INVALID_GEOMETRY_ID;
    });
}
BENCHMARK(RayHitsEmbree)->Name("RayHitsObject/Embree")->Arg(10000)->Arg(1000000);

void NearestEmbree(benchmark::State& state) {
    const EmbreeScene embree(SharedRing(static_cast<int>(state.range(0))));
    TestSegments(state, [&](const Vec3& from, const Vec3& to) {
        RTCIntersectContext context;
        rtcInitIntersectContext(&context);
        RTCRayHit ray = MakeRay(from, to);
        rtcIntersect1(embree.scene, &context, &ray);
        return ray.hit.geomID != RTC_INVALID_GEOMETRY_ID;
    });
}
BENCHMARK(NearestEmbree)->Name("Nearest face/Embree")->Arg(10000)->Arg(1000000);

void GroundDropsEmbree(benchmark::State& state) {
    const EmbreeScene embree(MakeRing(100000));
    DropOnGround(state, [&](const Vec3& from, const Vec3& to) {
        RTCIntersectContext context;
        rtcInitIntersectContext(&context);
        RTCRayHit ray = MakeRay(from, to);
        rtcIntersect1(embree.scene, &context, &ray);
        return ray.hit.geomID != RTC_INVALID_GEOMETRY_ID;
    });
}
BENCHMARK(GroundDropsEmbree)->Name("10000 ground drops/Embree");

void BuildEmbree(benchmark::State& state) {
    const Object3D& object = SharedRing(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        const EmbreeScene embree(object);
    }
}
BENCHMARK(BuildEmbree)
    ->Name("BuildFaceTree/Embree")
    ->Arg(1000000)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

#endif

} // namespace
