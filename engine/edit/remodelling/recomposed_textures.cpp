#include "engine/edit/remodelling/recomposed_textures.h"

#include <functional>
#include <utility>

#include "engine/edit/mapping/new_textures.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/mapping.h"
#include "engine/mesh/object_merge.h"
#include "engine/modeller/remeshing/regrouped_textures.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

Outcome CombineWithTexture(Edit& edit, const CombineOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> target = SingleTarget(scene);
    if (target.empty() || ObjectOf(scene, target[0]).faces.empty()) {
        return NothingToDo();
    }
    SlotPictures pictureOf(scene);
    const ImageBuffer* texture = pictureOf(options.texture);
    if (texture == nullptr) {
        return Refused("You must select a texture to combine.");
    }
    const std::optional<int> slot = FindFreeTexture(scene);
    if (!slot) {
        return NoFreeTexture();
    }
    Object3D& mesh = ObjectOf(scene, target[0]);
    const std::vector<CornerColours> colours = FindCornerColours(mesh, std::ref(pictureOf));
    const auto copy = DuplicateObject3D(mesh);
    for (ObjectFace& face : copy->faces) {
        face.mark = 0; // the whole object is mapped
    }
    if (options.isCylinder) {
        MapCylindrical(*copy);
    } else {
        MapPlanarAxis(*copy, 0); // from above
    }
    const ColourMixing mixing =
        options.byBrightness ? ColourMixing::Brightness : ColourMixing::Mean;
    if (!FillTexture(scene, *slot, PaintCornerColours(*copy, colours, *texture, mixing))) {
        return Refused("The texture is too large.");
    }
    for (ObjectFace& face : copy->faces) {
        face.nt = static_cast<int16_t>(*slot);
    }
    TakeGeometry(mesh, std::move(*copy));
    return Done();
}

Outcome RegroupByTextures(Edit& edit) {
    return RebuildMeshes(edit, Targets(edit.scene), ShapeIs::Same,
                         [](Object3D& copy) { return RegroupFacesByTexture(copy); });
}
