#include "engine/edit/textures/point_clouds.h"

#include <cmath>

#include "engine/image/slot_pictures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/scene/scene_record.h"

namespace {

int Texel(float coordinate, int size) {
    const float part = coordinate - std::floor(coordinate);
    return std::min(static_cast<int>(part * static_cast<float>(size)), size - 1);
}

Vec4 ColourAt(const ImageBuffer& picture, const ObjectVertex& vertex) {
    constexpr size_t channels = 4;
    const size_t pixel = channels * (static_cast<size_t>(Texel(vertex.v, picture.height)) *
                                         static_cast<size_t>(picture.width) +
                                     static_cast<size_t>(Texel(vertex.u, picture.width)));
    const auto part = [&](size_t channel) {
        return static_cast<float>(picture.pixels[pixel + channel]) / 255;
    };
    return {part(0), part(1), part(2), 1};
}

} // namespace

void BakeVertexTextureColours(const SceneTextures& textures, Object3D& mesh) {
    SlotPictures pictures(textures);
    for (const ObjectFace& face : mesh.faces) {
        if (!IsTextureSlot(face.nt)) {
            continue;
        }
        const ImageBuffer& picture = pictures[face.nt];
        for (const int corner : {face.n0, face.n1, face.n2}) {
            ObjectVertex& vertex = mesh.vertices[corner];
            const bool hasColour = !picture.pixels.empty() && !picture.grey &&
                                   std::isfinite(vertex.u) && std::isfinite(vertex.v);
            // A former figure may have left some.
            DropBones(vertex, hasColour ? ColourAt(picture, vertex) : Vec4{1, 1, 1, 1});
        }
    }
}

Outcome ConvertToPointCloud(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = SingleTarget(scene);
    // The colours take the place of the weights that bones need.
    if (objects.empty() || objects[0].added || ObjectOf(scene, objects[0]).faces.empty() ||
        scene.worldSkeletons[objects[0].index] != nullptr) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(scene, objects[0]);
    BakeVertexTextureColours(scene, mesh);
    mesh.faces.clear();
    // Only rooms are stored as they are seen, and clouds count as rooms.
    if (mesh.status != roomStatus) {
        for (ObjectVertex& vertex : mesh.vertices) {
            vertex.normal = -vertex.normal;
        }
    }
    mesh.status = roomStatus;
    mesh.changed = true;
    return Done("CONVERT TO POINT CLOUD");
}
