#include "engine/mesh/vertex_keys.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"

void ApplyAnimationKey(Object3D& object, int key) {
    const std::vector<KeyVertex>& shape = object.keys[key].vertices;
    assert(shape.size() == object.vertices.size());
    for (size_t i = 0; i < shape.size(); i++) {
        ObjectVertex& vertex = object.vertices[i];
        vertex.x = shape[i].position.x;
        vertex.y = shape[i].position.y;
        vertex.z = shape[i].position.z;
        vertex.normal = shape[i].normal;
    }
    for (ObjectFace& face : object.faces) {
        ComputeFaceNormal(face, object);
    }
    object.changed = true;
}

int FindShownKey(const Object3D& object, int chosen) {
    assert(HasWholeKeys(object));
    const auto isShown = [&](const VertexKey& key) {
        return std::ranges::equal(object.vertices, key.vertices,
                                  [](const ObjectVertex& vertex, const KeyVertex& place) {
                                      return Position(vertex) == place.position;
                                  });
    };
    if (chosen >= 0 && chosen < KeyCount(object) && isShown(object.keys[chosen])) {
        return chosen;
    }
    const auto shown = std::ranges::find_if(object.keys, isShown);
    return shown != object.keys.end() ? static_cast<int>(shown - object.keys.begin()) : -1;
}

void CarryKeysAlong(Object3D& object, int shownKey) {
    assert(HasWholeKeys(object));
    if (shownKey < 0 || shownKey >= KeyCount(object)) {
        return;
    }
    std::vector<KeyVertex>& shown = object.keys[shownKey].vertices;
    bool isMoved = false;
    for (int i = 0; i < VertexCount(object); i++) {
        const Vec3 place = Position(object.vertices[i]);
        const Vec3 move = place - shown[i].position;
        if (move == Vec3()) {
            continue;
        }
        isMoved = true;
        for (VertexKey& key : object.keys) {
            key.vertices[i].position += move;
        }
        shown[i].position = place; // without rounding
    }
    for (int i = 0; isMoved && i < VertexCount(object); i++) {
        shown[i].normal = object.vertices[i].normal;
    }
}
