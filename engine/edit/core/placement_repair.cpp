#include "engine/edit/core/placement_repair.h"

#include "engine/edit/core/targets.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

int RepairNanPlacements(SceneRecord& scene) {
    int repaired = 0;
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const std::unique_ptr<Object3D>& mesh : *table) {
            repaired += RepairInvalidObject(*mesh) ? 1 : 0;
        }
    }
    return repaired;
}

bool DeleteEmptyObjects(SceneRecord& scene) {
    std::vector<ObjectRef> empty;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            const Object3D& mesh = ObjectOf(scene, object);
            if (mesh.vertices.empty() && !mesh.swapped) {
                empty.push_back(object);
            }
        }
    }
    DeleteObjects(scene, empty);
    return !empty.empty();
}
