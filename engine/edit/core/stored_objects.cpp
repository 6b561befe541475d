#include "engine/edit/core/stored_objects.h"

#include "engine/edit/core/workbench.h"
#include "engine/mesh/object3d.h"

std::vector<Object3D*> StoredObjects(const ObjectBanks& banks) {
    std::vector<Object3D*> objects = {banks.replicateObject.get()};
    for (const auto& object : banks.bankObjects) {
        objects.push_back(object.get());
    }
    for (const auto& object : banks.replicateHistory) {
        objects.push_back(object.get());
    }
    std::erase(objects, nullptr);
    return objects;
}

void MarkStoredTextures(const ObjectBanks& banks, TextureFlags& shown) {
    for (const Object3D* object : StoredObjects(banks)) {
        MarkTexturesOfMesh(*object, shown);
    }
}
