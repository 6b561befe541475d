#include "engine/scene/baking/light_origin.h"

#include <bit>
#include <set>
#include <vector>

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

uint64_t HashOfObject(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.worldObjects[object];
    const LightOnObject light = FindLightOnObject(scene, mesh);
    uint64_t hash =
        HashNumbers(HashShape(mesh), HashOf(StandingPosition(mesh)), HashOf(StandingRotation(mesh)),
                    mesh.status, scene.worldStates[object].smoothing, HashOf(light.ambient),
                    HashOf(light.daylight));
    for (const ObjectFace& face : mesh.faces) {
        hash = HashNumbers(hash, face.nt, face.ref);
    }
    return hash;
}

// Of the faces that light may pass.
std::vector<int> FindClearTextures(const SceneRecord& scene) {
    std::set<int> textures;
    for (const std::unique_ptr<Object3D>& object : scene.worldObjects) {
        for (const ObjectFace& face : object->faces) {
            if (face.ref != 0 || IsEmitTexture(scene, face.nt)) {
                textures.insert(face.nt);
            }
        }
    }
    return {textures.begin(), textures.end()};
}

// How light passes a texture: not at all, unchanged, or in its colours.
uint64_t HashOfClearness(const SceneTextures& textures, int texture) {
    const CopyOnWrite<ImageBuffer> picture = TexturePixels(textures, texture);
    return IsEmitTexture(textures, texture) ? HashBytes(picture->pixels)
                                            : IsPictureOfGlass(picture->pixels);
}

uint64_t HashOfLamp(const DeviceLight& lamp) {
    return HashNumbers(HashOf(lamp.position), HashOf(lamp.color),
                       std::bit_cast<uint32_t>(lamp.attenuation),
                       std::bit_cast<uint32_t>(lamp.range));
}

// Of its wood: leaves throw no baked shadows.
uint64_t HashOfPlant(const VegetationObject& plant) {
    const VegetalParams& params = plant.params;
    uint64_t hash = HashNumbers(HashOf(plant.position), plant.drawLastLevelOnly,
                                std::bit_cast<uint32_t>(params.twirl),
                                std::bit_cast<uint32_t>(params.further[0])); // its seed
    for (const uint32_t part : ShapeOf(params)) {
        hash = HashNumbers(hash, part);
    }
    return hash;
}

} // namespace

uint64_t HashLightOrigin(const SceneRecord& scene) {
    const int objectCount = WorldObjectCount(scene);
    const std::vector<int> textures = FindClearTextures(scene);
    std::vector<uint64_t> parts(objectCount + textures.size());
    ParallelFor(static_cast<int>(parts.size()), 1, [&](int i, int) {
        parts[i] = i >= objectCount ? HashOfClearness(scene, textures[i - objectCount])
                   : IsStillWorldObject(scene, i) ? HashOfObject(scene, i)
                                                  : 0;
    });
    uint64_t hash = HashNumbers(
        HashOf(scene.lightDirection), std::bit_cast<uint32_t>(scene.lightFalloffDistance),
        std::bit_cast<uint32_t>(scene.lightAttenuationScale), scene.singleLightSlot);
    for (const uint64_t part : parts) {
        hash = HashNumbers(hash, part);
    }
    for (int i = 0; i < scene.lightCount; i++) {
        hash = HashNumbers(hash, HashOfLamp(scene.lights[i].fixed));
    }
    if (scene.vegetalSunShadows == 0) { // else they have maps of their own, which aren't stored
        for (const Vegetal& plant : scene.vegetals) {
            hash =
                HashNumbers(hash, plant.displayed != nullptr ? HashOfPlant(*plant.displayed) : 0);
        }
    }
    return hash;
}
