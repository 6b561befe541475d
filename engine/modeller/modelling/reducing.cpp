#include "engine/modeller/modelling/reducing.h"

#include <algorithm>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/mesh_simplifier.h"

namespace {

constexpr float anyMapDistance = 100;

void ClearSelection(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = face.mark = 0;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.keyFlag = 0;
    }
}

// The selection is that of the faces' tags.
std::unique_ptr<Object3D> Reduce(Object3D& copy, int percent, ReduceProfile profile,
                                 WeldedMaps maps) {
    for (ObjectFace& face : copy.faces) {
        face.mark = 0; // a weld would leave the others apart
    }
    CopyVertexMapsToFaces(copy);
    const std::unique_ptr<Object3D> welded =
        MergeCloseVertices(copy, WeldDistance(copy), anyMapDistance, true);
    if (welded == nullptr) {
        return nullptr;
    }
    int chosen = 0;
    for (ObjectFace& face : welded->faces) {
        face.mark = face.tag != 0 ? 1 : 0;
        chosen += face.mark;
    }
    const int64_t total = FaceCount(*welded), part = chosen > 0 ? chosen : total;
    const auto target = static_cast<int>(total - part + part * std::clamp(percent, 0, 100) / 100);

    constexpr float usual = 7, aggressive = 10;
    MeshSimplifier simplifier;
    LoadSimplifier(simplifier, *welded, profile != ReduceProfile::WithBorders);
    SimplifyMesh(simplifier, target, profile == ReduceProfile::KeepBorders ? usual : aggressive);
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
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(source);
    ClearSelection(*copy);
    return Reduce(*copy, percent, profile, maps);
}

std::unique_ptr<Object3D> ReduceFacesInSelection(const Object3D& source, int percent,
                                                 ReduceProfile profile, WeldedMaps maps) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(source);
    for (ObjectFace& face : copy->faces) {
        face.tag = face.mark;
    }
    return Reduce(*copy, percent, profile, maps);
}

void RebuildAddedObjectMesh(Object3D& object, WeldedMaps maps) {
    const float mapDistance = maps == WeldedMaps::Near ? COARSE_EPSILON * 4 : SMALL_EPSILON / 2;
    const std::unique_ptr<Object3D> welded =
        MergeCloseVertices(object, WeldDistance(object), mapDistance, true);
    if (welded != nullptr) {
        TakeGeometry(object, std::move(*welded));
    }
}

float WeldDistance(const Object3D& object) {
    constexpr float rounding = 2e-7f, least = 1e-12f;
    const ObjectBounds bounds = VertexBounds(object);
    const float size = Vec3Length(bounds.max - bounds.min);
    return std::max({std::min(TINY_EPSILON, size * TINY_EPSILON), size * rounding, least});
}
