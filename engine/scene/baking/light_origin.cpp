#include "engine/scene/baking/light_origin.h"

#include <bit>
#include <map>

#include "engine/image/glass_pictures.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/shape_hash.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/baking/patch_light.h"
#include "engine/scene/light_shadows.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/vegetation_object.h"
#include "platform/basics/hash.h"
#include "platform/jobs/jobs.h"

namespace {

uint64_t HashOf(const Vec3& value) {
    return HashNumbers(std::bit_cast<uint32_t>(value.x), std::bit_cast<uint32_t>(value.y),
                       std::bit_cast<uint32_t>(value.z));
}

// How light passes a texture: not at all, unchanged, or in its colours.
uint64_t HashOfClearness(const SceneTextures& textures, int texture) {
    const CopyOnWrite<ImageBuffer> picture = TexturePixels(textures, texture);
    return IsEmitTexture(textures, texture) ? HashBytes(picture->pixels)
                                            : IsPictureOfGlass(picture->pixels);
}

uint64_t HashOfObject(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.worldObjects[object];
    const LightOnObject light = FindLightOnObject(scene, mesh);
    uint64_t hash =
        HashNumbers(HashShape(mesh), HashOf(StandingPosition(mesh)), HashOf(StandingRotation(mesh)),
                    mesh.status, scene.worldStates[object].smoothing, HashOf(light.ambient),
                    HashOf(light.daylight));
    std::map<int, uint64_t> clearness; // by texture
    for (const ObjectFace& face : mesh.faces) {
        hash = HashNumbers(hash, face.nt, face.ref);
        if (face.ref != 0 || IsEmitTexture(scene, face.nt)) {
            const auto [known, isNew] = clearness.try_emplace(face.nt);
            if (isNew) {
                known->second = HashOfClearness(scene, face.nt);
            }
            hash = HashNumbers(hash, known->second);
        }
    }
    return hash;
}

uint64_t HashOfLamp(const DeviceLight& lamp) {
    return HashNumbers(HashOf(lamp.position), HashOf(lamp.color),
                       std::bit_cast<uint32_t>(lamp.attenuation),
                       std::bit_cast<uint32_t>(lamp.range));
}

uint64_t HashOfPlant(const VegetationObject& plant) {
    uint64_t hash = HashNumbers(HashOf(plant.position), plant.drawLastLevelOnly);
    for (const uint32_t part : ShapeOf(plant.params)) {
        hash = HashNumbers(hash, part);
    }
    return hash;
}

} // namespace

uint64_t HashLightOrigin(const SceneRecord& scene) {
    std::vector<uint64_t> objects(scene.worldObjects.size());
    ParallelFor(WorldObjectCount(scene), 1, [&](int i, int) {
        objects[i] = IsStillWorldObject(scene, i) ? HashOfObject(scene, i) : 0;
    });
    uint64_t hash = HashNumbers(
        HashOf(scene.lightDirection), std::bit_cast<uint32_t>(scene.lightFalloffDistance),
        std::bit_cast<uint32_t>(scene.lightAttenuationScale), scene.singleLightSlot);
    for (const uint64_t object : objects) {
        hash = HashNumbers(hash, object);
    }
    for (int i = 0; i < scene.lightCount; i++) {
        hash = HashNumbers(hash, HashOfLamp(scene.lights[i].fixed));
    }
    for (const Vegetal& plant : scene.vegetals) {
        hash = HashNumbers(hash, plant.displayed != nullptr ? HashOfPlant(*plant.displayed) : 0);
    }
    return hash;
}
