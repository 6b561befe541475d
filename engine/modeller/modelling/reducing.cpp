#include "engine/modeller/modelling/reducing.h"

#include <algorithm>
#include <atomic>

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/mesh_simplifier.h"

namespace {

void ClearSelection(Object3D& object) {
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            object.faces[i].tag = object.faces[i].mark = 0;
        }
    });
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            object.vertices[i].keyFlag = 0;
        }
    });
}

std::unique_ptr<Object3D> Reduce(const Object3D& source, bool onlySelected, int percent,
                                 ReduceProfile profile, WeldedMaps maps) {
    const std::unique_ptr<Object3D> welded = MergeVerticesByPlace(source, WeldDistance(source));
    if (welded == nullptr) {
        return nullptr;
    }
    const ObjectBasics basics = *welded;
    static_cast<ObjectHeader&>(*welded) = ObjectHeader();
    static_cast<ObjectBasics&>(*welded) = basics;
    std::atomic<int> chosen = 0;
    ParallelFor(FaceCount(*welded), parallelGrain, [&](int begin, int end) {
        int chosenHere = 0;
        for (int i = begin; i < end; i++) {
            int16_t& mark = welded->faces[i].mark;
            mark = onlySelected && mark != 0 ? 1 : 0;
            chosenHere += mark;
        }
        chosen += chosenHere;
    });
    const int64_t total = FaceCount(*welded), part = chosen > 0 ? chosen.load() : total;
    const auto target = static_cast<int>(total - part + part * std::clamp(percent, 0, 100) / 100);

    const bool isRough =
        profile == ReduceProfile::Aggressive || profile == ReduceProfile::WithBorders;
    constexpr float usual = 7, aggressive = 10;
    MeshSimplifier simplifier;
    LoadSimplifier(simplifier, *welded, profile != ReduceProfile::WithBorders);
    if (profile == ReduceProfile::KeepShape) {
        KeepShapeOfParts(simplifier);
    }
    SimplifyMesh(simplifier, target, isRough ? aggressive : usual);
    if (simplifier.triangles.empty()) {
        return nullptr;
    }
    std::unique_ptr<Object3D> result = BuildObjectFromSimplifier(simplifier);
    std::ranges::stable_partition(result->faces,
                                  [](const ObjectFace& face) { return face.mark == 0; });
    ClearSelection(*result);
    RebuildAddedObjectMesh(*result, maps);
    return result;
}

} // namespace

std::unique_ptr<Object3D> ReduceFaces(const Object3D& source, int percent, ReduceProfile profile,
                                      WeldedMaps maps) {
    return Reduce(source, false, percent, profile, maps);
}

std::unique_ptr<Object3D> ReduceFacesInSelection(const Object3D& source, int percent,
                                                 ReduceProfile profile, WeldedMaps maps) {
    return Reduce(source, true, percent, profile, maps);
}

void RebuildAddedObjectMesh(Object3D& object, WeldedMaps maps) {
    const float mapDistance = maps == WeldedMaps::Near ? COARSE_EPSILON * 4 : SMALL_EPSILON / 2;
    const std::unique_ptr<Object3D> welded =
        MergeCloseVertices(object, WeldDistance(object), mapDistance, true);
    if (welded != nullptr) {
        TakeGeometry(object, std::move(*welded));
    }
}
