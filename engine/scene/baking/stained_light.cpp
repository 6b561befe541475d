#include "engine/scene/baking/stained_light.h"

#include <algorithm>

#include "engine/image/texture_texels.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/light_shadows.h"
#include "engine/scene/scene_record.h"

namespace {

// The sun stands at least this far away, and by so many radii of an object that is large.
constexpr float leastSunDistance = 100, sunDistanceInRadii = 5;

// Without pixels the mean stands for them.
Vec3 ColorAt(const ImageBuffer& picture, uint32_t mean, Vec2 map) {
    std::array<uint8_t, 3> color = {static_cast<uint8_t>(mean), static_cast<uint8_t>(mean >> 8),
                                    static_cast<uint8_t>(mean >> 16)};
    if (!picture.pixels.empty()) {
        std::copy_n(TexelAt(picture, map), 3, color.begin());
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
                stained.pictures.push_back(TexturePixels(scene, face.nt));
            }
        }
        if (!stained.faces.faces.empty()) {
            stained.faces.vertices = object->vertices;
            stained.tree = BuildFaceTree(stained.faces);
            const float sunDistance =
                std::max(leastSunDistance, sunDistanceInRadii * ObjectRadius(*object));
            stained.sun = StandingPosition(*object) - scene.lightDirection * sunDistance;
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
    return ColorAt(*object.pictures[meeting.face],
                   scene.textureSlots[object.faces.faces[meeting.face].nt].averageColor,
                   FaceMapAtPoint(object.faces, meeting.face, crossing));
}
