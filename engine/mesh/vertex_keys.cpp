#include "engine/mesh/vertex_keys.h"

#include <cassert>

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
    object.changed = true;
}
