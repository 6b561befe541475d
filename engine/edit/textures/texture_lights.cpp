#include "engine/edit/textures/texture_lights.h"

#include "engine/edit/textures/slot_edits.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_use.h"

Outcome FinetuneTextures(Edit& edit, const LightColours& light) {
    constexpr int exterior = 2, fixedObject = 2;
    SceneRecord& scene = edit.scene;
    bool isFound = false;
    TextureFlags isLit = {};
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            const Object3D& mesh = ObjectOf(scene, object);
            if (added ? mesh.status2 != fixedObject : mesh.status != exterior) {
                continue;
            }
            isFound = true;
            for (const ObjectFace& face : MeshOf(scene, object).faces) {
                if (IsTextureSlot(face.nt)) {
                    isLit[face.nt] = true;
                }
            }
        }
    }
    if (!isFound) {
        return NothingToDo();
    }
    for (int i = 0; i < textureSlotCount; i++) {
        if (isLit[i]) {
            ChangePicture(scene, {i}, [&](ImageBuffer& picture) {
                TintColours(picture, {light.daylight.x, light.daylight.y, light.daylight.z},
                            {light.ambient.x, light.ambient.y, light.ambient.z});
            });
        }
    }
    scene.ambient = {0.1f, 0.1f, 0.1f, 1};
    scene.lightColor = {1, 1, 0.9f};
    return Done();
}
