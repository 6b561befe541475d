#pragma once

#include <string>

#include "engine/scene/object_tables.h"

// Objects along the x axis, at their number.
inline void AddNumberedObjects(SceneRecord& scene, int worldCount, int addedCount) {
    const auto makeObject = [](int number, const char* name) {
        auto object = std::make_unique<Object3D>();
        object->name = name + std::to_string(number);
        object->x = static_cast<float>(number);
        return object;
    };
    for (int i = 0; i < worldCount; i++) {
        AddWorldObject(scene, makeObject(i, "world"));
    }
    for (int i = 0; i < addedCount; i++) {
        AddAddedObject(scene, makeObject(i, "added"));
    }
}
