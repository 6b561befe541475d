#include "engine/scene/baking/stained_light.h"

#include "engine/image/texture_texels.h"
#include "engine/mesh/ray_tests.h"
#include "engine/scene/light_shadows.h"

namespace {

constexpr float sunDistance = 100;

Vec3 ColorAt(const SceneTextureSlot& texture, Vec2 map) {
    const uint32_t mean = texture.averageColor;
    std::array<uint8_t, 3> color = {static_cast<uint8_t>(mean), static_cast<uint8_t>(mean >> 8),
                                    static_cast<uint8_t>(mean >> 16)};
    if (!texture.picture->pixels.empty()) { // else they were let go after loading
        std::copy_n(TexelAt(*texture.picture, map), 3, color.begin());
    }
    return Vec3{static_cast<float>(color[0]), static_cast<float>(color[1]),
                static_cast<float>(color[2])} *
           (1 / 255.0f);
}

} // namespace

std::vector<StainedObject> FindStainedObjects(const SceneRecord& scene) {
    std::vector<StainedObject> found;
    for (const std::unique_ptr<Object3D>& object : scene.worldObjects) {
        StainedObject stained;
        for (const ObjectFace& face : object->faces) {
            if (IsEmitTexture(scene, face.nt)) {
                stained.faces.faces.push_back(face);
            }
        }
        if (!stained.faces.faces.empty()) {
            stained.faces.vertices = object->vertices;
            stained.tree = BuildFaceTree(stained.faces);
            stained.sun =
                Vec3{object->x, object->y, object->z} - scene.lightDirection * sunDistance;
            found.push_back(std::move(stained));
        }
    }
    return found;
}

std::optional<Vec3> SampleEmitTextureDaylight(const SceneTextures& scene,
                                              const StainedObject& object, const Vec3& point) {
    FaceProbe probe = MakeFaceProbe(point, object.sun);
    probe.beyond = 0;
    const FaceMeeting meeting = FindFirstFace(object.tree, probe);
    if (meeting.face < 0) {
        return std::nullopt;
    }
    const Vec3 crossing = probe.from + probe.direction * meeting.distance;
    return ColorAt(scene.textureSlots[object.faces.faces[meeting.face].nt],
                   FaceMapAtPoint(object.faces, meeting.face, crossing));
}
