#pragma once

#include <string>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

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

constexpr int exterior = 2;

// A world object around its position, with calculated vertices.
inline int AddBox(SceneRecord& scene, const Vec3& position, const Vec3& size, int status = 0) {
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, size.x, size.y, size.z);
    box->x = position.x;
    box->y = position.y;
    box->z = position.z;
    box->status = status;
    TransformObjectVertices(*box);
    return AddWorldObject(scene, std::move(box));
}

// The same as the editor makes it, with its normals turned inward.
inline int AddInwardBox(SceneRecord& scene, const Vec3& position, const Vec3& size, int status) {
    const int object = AddBox(scene, position, size, status);
    InvertFaceOrientationAndNormals(*scene.worldObjects[object]);
    TransformObjectVertices(*scene.worldObjects[object]);
    return object;
}
