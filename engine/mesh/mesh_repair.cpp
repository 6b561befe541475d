#include "engine/mesh/mesh_repair.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"

namespace {

bool HasInvalidPosition(const ObjectVertex& vertex) {
    return std::isnan(vertex.x) || std::isnan(vertex.y) || std::isnan(vertex.z);
}

bool HasInvalidPlace(const Object3D& object) {
    return std::ranges::any_of(
        std::array{object.x, object.y, object.z, object.rx, object.ry, object.rz},
        [](float value) { return std::isnan(value); });
}

void ZeroIfInvalid(float& value) {
    value = std::isnan(value) ? 0 : value;
}

void KeepFlaggedVertices(Object3D& object, const std::vector<char>& stays) {
    std::vector<int> kept;
    for (int i = 0; i < VertexCount(object); i++) {
        if (stays[i]) {
            kept.push_back(i);
        }
    }
    KeepVertices(object, kept);
}

void KeepUsedVertices(Object3D& object) {
    std::vector<char> isUsed(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        isUsed[face.n0] = isUsed[face.n1] = isUsed[face.n2] = 1;
    }
    KeepFlaggedVertices(object, isUsed);
}

float WrapMapCoordinate(float value) {
    if (!std::isfinite(value)) {
        return 0;
    }
    return value >= 0 && value <= 1 ? value : value - std::trunc(value) + (value < 0 ? 1.0f : 0.0f);
}

} // namespace

void KeepVertices(Object3D& object, const std::vector<int>& kept) {
    assert(AreDifferentAndBelow(kept, VertexCount(object)) && HasWholeKeys(object));
    std::vector<int> newNumbers(object.vertices.size(), -1);
    for (size_t i = 0; i < kept.size(); i++) {
        newNumbers[kept[i]] = static_cast<int>(i);
    }
    Object3D rest;
    CopyVertices(rest, object, kept);
    object.vertices = std::move(rest.vertices);
    object.keys = std::move(rest.keys);

    const size_t lost = std::erase_if(object.faces, [&](const ObjectFace& face) {
        return newNumbers[face.n0] < 0 || newNumbers[face.n1] < 0 || newNumbers[face.n2] < 0;
    });
    if (lost > 0) {
        object.booleanSource = nullptr; // it still has them
    }
    for (ObjectFace& face : object.faces) {
        SetFaceIndices(face, newNumbers[face.n0], newNumbers[face.n1], newNumbers[face.n2]);
        face.neighbour.fill(-1);
    }
    object.hasNeighbours = false;
    object.edgeList.clear();
    object.sortWindow = -1;
    object.changed = true;
}

bool AllCornersExist(const Object3D& object) {
    const auto count = static_cast<unsigned>(VertexCount(object));
    return std::ranges::all_of(object.faces, [count](const ObjectFace& face) {
        return static_cast<unsigned>(face.n0) < count && static_cast<unsigned>(face.n1) < count &&
               static_cast<unsigned>(face.n2) < count;
    });
}

bool HasInvalidGeometry(const Object3D& object) {
    return HasInvalidPlace(object) ||
           std::ranges::any_of(object.vertices, [](const ObjectVertex& vertex) {
               return HasInvalidPosition(vertex) || std::isnan(vertex.u) || std::isnan(vertex.v);
           });
}

bool RemoveInvalidGeometry(Object3D& object) {
    if (!HasInvalidGeometry(object)) {
        return false;
    }
    for (float* value : {&object.x, &object.y, &object.z, &object.rx, &object.ry, &object.rz}) {
        ZeroIfInvalid(*value);
    }
    std::vector<char> isValid;
    for (ObjectVertex& vertex : object.vertices) {
        ZeroIfInvalid(vertex.u);
        ZeroIfInvalid(vertex.v);
        isValid.push_back(!HasInvalidPosition(vertex));
    }
    KeepFlaggedVertices(object, isValid);
    return true;
}

bool RepairInvalidObject(Object3D& object) {
    return HasInvalidPlace(object) && RemoveInvalidGeometry(object);
}

void RemoveFacesWithMissingVertices(Object3D& object) {
    std::erase_if(object.faces,
                  [](const ObjectFace& face) { return face.n0 < 0 || face.n1 < 0 || face.n2 < 0; });
    object.hasNeighbours = false;
    RemoveUnusedVertices(object);
    object.changed = true;
    assert(IsSoundMesh(object));
}

void RemoveUnusedVertices(Object3D& object) {
    if (!object.faces.empty()) {
        KeepUsedVertices(object);
    }
}

void ClampMappingCoordinates(Object3D& object) {
    for (ObjectVertex& vertex : object.vertices) {
        vertex.u = WrapMapCoordinate(vertex.u);
        vertex.v = WrapMapCoordinate(vertex.v);
    }
    object.changed = true;
}
