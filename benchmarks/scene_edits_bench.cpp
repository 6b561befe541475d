// What the editor does around each edit, beside 1.6 million faces or with them: keeping seams
// smooth, bringing the scene up to date, and undo by comparison. The argument is the number of
// objects that the faces are spread over.

#include <benchmark/benchmark.h>

#include <cmath>

#include "engine/edit/core/edit.h"
#include "engine/edit/core/workbench.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/render/render_device.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/snapshots/scene_snapshot.h"
#include "engine/scene/updating/scene_update.h"

namespace {

constexpr int faceCount = 1600000;

std::unique_ptr<Object3D> MakeHills(int faces) {
    const int side = static_cast<int>(std::ceil(std::sqrt(faces / 2.0)));
    auto hills = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*hills, (side + 1) * (side + 1), 2 * side * side);
    for (int i = 0; i < VertexCount(*hills); i++) {
        const auto x = static_cast<float>(i % (side + 1)), z = static_cast<float>(i / (side + 1));
        SetPosition(hills->vertices[i], {x, std::sin(x) * std::cos(z), z});
    }
    for (int i = 0; i < side * side; i++) {
        const int corner = i / side * (side + 1) + i % side;
        SetFaceIndices(hills->faces[2 * i], corner, corner + 1, corner + side + 1);
        SetFaceIndices(hills->faces[2 * i + 1], corner + 1, corner + side + 2, corner + side + 1);
    }
    hills->status = exteriorStatus;
    ComputeVertexNormals(*hills);
    return hills;
}

// The hills, of which every other one is an added object, and a small object to edit.
struct LargeScene {
    explicit LargeScene(const benchmark::State& state) {
        scene.device = &device;
        const int count = static_cast<int>(state.range(0));
        for (int i = 0; i < count; i++) {
            std::unique_ptr<Object3D> hills = MakeHills(faceCount / count);
            hills->x = static_cast<float>(i % 128 * 20);
            hills->z = static_cast<float>(i / 128 * 20);
            i % 2 == 0 ? AddWorldObject(scene, std::move(hills))
                       : AddAddedObject(scene, std::move(hills));
        }
        small = scene.worldObjects[AddWorldObject(scene, MakeHills(1000))].get();
        small->y = -50;
        UpdateScene(scene);
    }

    RenderDevice device;
    SceneRecord scene;
    Object3D* small = nullptr;
};

void OfBothScenes(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(1)->Arg(16000)->Unit(benchmark::kMillisecond)->UseRealTime();
}

// The map of a scan: after each 31 squares it begins anew, with vertices of its own.
void CutMapIntoStrips(Object3D& hills) {
    constexpr int stripWidth = 32;
    const auto columnOf = [&](int vertex) { return static_cast<int>(hills.vertices[vertex].x); };
    std::erase_if(hills.faces, [&](const ObjectFace& face) {
        return columnOf(face.n0) / stripWidth != columnOf(face.n1) / stripWidth ||
               columnOf(face.n0) / stripWidth != columnOf(face.n2) / stripWidth;
    });
    for (int i = 0; i < VertexCount(hills); i++) {
        ObjectVertex& vertex = hills.vertices[i];
        vertex.x -= static_cast<float>(columnOf(i) / stripWidth);
        vertex.y = std::sin(vertex.x) * std::cos(vertex.z);
    }
    ComputeSmoothVertexNormals(hills);
}

struct EditedScene : LargeScene {
    EditedScene(const benchmark::State& state, bool hasStrips) : LargeScene(state) {
        if (hasStrips) {
            CutMapIntoStrips(*scene.worldObjects[0]);
        }
    }

    Workbench bench;
    Edit edit = {scene, bench};
};

Outcome MoveAllVertices(Edit& edit) {
    return ChangeMeshes(edit, {{false, 0}}, [](Object3D& mesh) {
        for (ObjectVertex& vertex : mesh.vertices) {
            vertex.y *= 0.999f;
        }
        ComputeVertexNormals(mesh);
    });
}

void OfOneObject(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(1)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

template <bool hasStrips>
void RunCommand(benchmark::State& state) {
    EditedScene large(state, hasStrips);
    for (auto _ : state) {
        benchmark::DoNotOptimize(MoveAllVertices(large.edit));
    }
}
BENCHMARK(RunCommand<false>)->Name("MoveAllVertices/Brackfen")->Apply(OfOneObject);
BENCHMARK(RunCommand<true>)->Name("MoveAllVerticesOfScan/Brackfen")->Apply(OfOneObject);

// The same as users wait for it: with the undo step, and what is drawn.
template <bool hasStrips>
void MakeEdit(benchmark::State& state) {
    EditedScene large(state, hasStrips);
    SceneSnapshot last = TakeSnapshot(large.scene, {});
    for (auto _ : state) {
        const SceneSnapshot before = TakeSnapshot(large.scene, last);
        benchmark::DoNotOptimize(MoveAllVertices(large.edit));
        last = TakeSnapshot(large.scene, before);
        MarkChangedMeshes(large.scene, CompareSnapshots(before, last));
        UpdateScene(large.scene);
    }
}
BENCHMARK(MakeEdit<false>)->Name("EditOfAllVertices/Brackfen")->Apply(OfOneObject);
BENCHMARK(MakeEdit<true>)->Name("EditOfAllVerticesOfScan/Brackfen")->Apply(OfOneObject);

void UpdateUnchanged(benchmark::State& state) {
    LargeScene large(state);
    for (auto _ : state) {
        benchmark::DoNotOptimize(UpdateScene(large.scene));
    }
}
BENCHMARK(UpdateUnchanged)->Name("UpdateUnchangedScene/Brackfen")->Apply(OfBothScenes);

void UpdateMoved(benchmark::State& state) {
    LargeScene large(state);
    for (auto _ : state) {
        large.scene.worldObjects[0]->y += 0.01f;
        benchmark::DoNotOptimize(UpdateScene(large.scene));
    }
}
BENCHMARK(UpdateMoved)->Name("UpdateSceneAfterMove/Brackfen")->Apply(OfBothScenes);

// A snapshot before the edit and one after it.
void SmallEdit(benchmark::State& state) {
    LargeScene large(state);
    SceneSnapshot last = TakeSnapshot(large.scene, {});
    for (auto _ : state) {
        const SceneSnapshot before = TakeSnapshot(large.scene, last);
        large.small->vertices[0].y += 1;
        last = TakeSnapshot(large.scene, before);
        MarkChangedMeshes(large.scene, CompareSnapshots(before, last));
        UpdateScene(large.scene);
    }
}
BENCHMARK(SmallEdit)->Name("SnapshotsOfSmallEdit/Brackfen")->Apply(OfBothScenes);

void UndoSmallEdit(benchmark::State& state) {
    LargeScene large(state);
    const SceneSnapshot before = TakeSnapshot(large.scene, {});
    for (auto _ : state) {
        large.small->vertices[0].y += 1;
        RestoreSnapshot(large.scene, before);
        UpdateScene(large.scene);
    }
}
BENCHMARK(UndoSmallEdit)->Name("RestoreSnapshotOfSmallEdit/Brackfen")->Apply(OfBothScenes);

} // namespace
