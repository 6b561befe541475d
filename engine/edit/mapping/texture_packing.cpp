#include "engine/edit/mapping/texture_packing.h"

#include <algorithm>
#include <array>
#include <set>
#include <utility>

#include "engine/edit/core/instances.h"
#include "engine/edit/mapping/new_textures.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/modeller/mapping/texture_atlas.h"
#include "engine/modeller/mapping/texture_islands.h"
#include "engine/modeller/mapping/view_baking.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr const char* tooLargeMessage =
    "What the objects show is too large for one texture, or repeats too often.";

bool IsTransparent(const SceneRecord& scene, int texture) {
    return !HasPlainAlpha(scene.textureSlots[texture]) || scene.textureSlots[texture].opacity < 100;
}

// Its faces look outward, however the scene keeps them.
std::unique_ptr<Object3D> CopyTurnedOut(SceneRecord& scene, ObjectRef object) {
    auto copy = CopyOfShown(scene, object);
    if (IsStoredInsideOut(scene, object)) {
        TurnFacesRound(*copy);
    }
    return copy;
}

Outcome GiveOwnTextures(Edit& edit, ObjectRef object, Object3D& copy, TextureIslands& found) {
    if (found.islands.size() < 2) {
        return Refused("Only single textured mesh.");
    }
    SceneRecord& scene = edit.scene;
    std::vector<int> textures;
    for (const TextureIsland& island : found.islands) {
        const std::optional<int> texture = FindFreeTexture(scene);
        if (!texture) {
            return NoFreeTexture();
        }
        if (!FillTexture(scene, *texture, island.picture)) {
            return Refused(tooLargeMessage);
        }
        PackHeights(scene, *texture,
                    {island.width, island.height, 0, {{0, 0, island.width, island.height}}},
                    std::array{TexturePart{island.texture, island.x, island.y}});
        textures.push_back(*texture);
    }
    for (int i = 0; i < FaceCount(copy); i++) {
        if (found.ofFaces[i] >= 0) {
            copy.faces[i].nt = static_cast<int16_t>(textures[found.ofFaces[i]]);
        }
    }
    ShareVerticesByFaceMaps(copy);
    TakeGeometry(ObjectOf(scene, object), std::move(copy));
    return DoneWithHeights(scene, textures, "");
}

} // namespace

Outcome PackTexturesToSingle(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = Targets(scene);
    SlotPictures pictureOf(scene);
    std::vector<std::unique_ptr<Object3D>> copies;
    std::vector<PictureSize> repeats(textureSlotCount, {0, 0});
    for (const ObjectRef object : objects) {
        copies.push_back(DuplicateObject3D(ObjectOf(scene, object)));
        CountRepeats(*copies.back(), repeats);
    }

    std::vector<int> textures, rectangleOf(textureSlotCount, -1);
    std::vector<PictureSize> sizes;
    for (int texture = 0; texture < textureSlotCount; texture++) {
        const ImageBuffer* picture = repeats[texture].width > 0 ? pictureOf(texture) : nullptr;
        if (picture != nullptr) {
            rectangleOf[texture] = static_cast<int>(textures.size());
            textures.push_back(texture);
            const auto side = [](int size, int count) {
                return static_cast<int>(
                    std::min<int64_t>(int64_t{size} * count, maximumAtlasSide + 1));
            };
            sizes.push_back({side(picture->width, repeats[texture].width),
                             side(picture->height, repeats[texture].height)});
        }
    }
    if (textures.empty()) {
        return NothingToDo();
    }
    const std::optional<int> slot = FindFreeTexture(scene);
    if (!slot) {
        return NoFreeTexture();
    }
    const std::optional<AtlasLayout> layout = PackRectangles(sizes);
    ImageBuffer atlas = layout ? MakeAtlasPicture(*layout) : ImageBuffer();
    if (atlas.pixels.empty()) {
        return Refused(tooLargeMessage);
    }
    ParallelFor(static_cast<int>(textures.size()), 1, [&](int i, int) {
        CopyIntoAtlas(pictureOf[textures[i]], *layout, i, atlas, AtlasBorder::Wrapped);
    });
    atlas.hasAlpha =
        std::ranges::any_of(textures, [&](int texture) { return IsTransparent(scene, texture); });
    if (!FillTexture(scene, *slot, atlas)) {
        return Refused(tooLargeMessage);
    }
    std::vector<TexturePart> parts;
    for (const int texture : textures) {
        parts.push_back({texture});
    }
    PackHeights(scene, *slot, *layout, parts);

    for (size_t k = 0; k < objects.size(); k++) {
        Object3D& copy = *copies[k];
        std::vector<int> pictures;
        for (ObjectFace& face : copy.faces) {
            const int rectangle = IsTextureSlot(face.nt) ? rectangleOf[face.nt] : -1;
            pictures.push_back(rectangle);
            for (Vec2& map : face.map) {
                if (rectangle >= 0) {
                    map = {map.x / static_cast<float>(repeats[face.nt].width),
                           map.y / static_cast<float>(repeats[face.nt].height)};
                }
            }
        }
        RemapUvsToPackedAtlas(copy, *layout, pictures, *slot);
        TakeGeometry(ObjectOf(scene, objects[k]), std::move(copy));
    }
    return Done("PACK TEXTURES TO SINGLE");
}

Outcome SeparateTextures(Edit& edit, const SeparateOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> target = SingleTarget(scene);
    if (target.empty()) {
        return NothingToDo();
    }
    auto copy = DuplicateObject3D(ObjectOf(scene, target[0]));
    std::set<int> textures;
    for (const ObjectFace& face : copy->faces) {
        textures.insert(face.nt);
    }
    if (static_cast<int>(textures.size()) > options.mostTextures) {
        return Refused(options.mostTextures == 1 ? "Only single textured mesh."
                                                 : "Too many textures (<64).");
    }
    const std::optional<int> slot = FindFreeTexture(scene);
    if (!slot) {
        return NoFreeTexture();
    }

    SlotPictures pictureOf(scene);
    std::optional<TextureIslands> found =
        FindTextureIslands(*copy, std::ref(pictureOf),
                           options.joinRows ? IslandGrouping::Rows : IslandGrouping::Touching);
    if (!found) {
        return Refused(tooLargeMessage);
    }
    if (found->islands.empty()) {
        return Refused("An error has occured.");
    }
    if (options.ownTextures) {
        return GiveOwnTextures(edit, target[0], *copy, *found);
    }

    // The pictures bring their borders along.
    std::vector<PictureSize> sizes;
    for (const TextureIsland& island : found->islands) {
        sizes.push_back({island.width, island.height});
    }
    const std::optional<AtlasLayout> layout = PackRectangles(sizes, {.border = 0});
    ImageBuffer atlas = layout ? MakeAtlasPicture(*layout) : ImageBuffer();
    if (atlas.pixels.empty()) {
        return Refused(tooLargeMessage);
    }
    FillImageAlpha(atlas, 255);
    atlas.hasAlpha = false;
    for (int i = 0; i < static_cast<int>(found->islands.size()); i++) {
        const TextureIsland& island = found->islands[i];
        CopyIntoAtlas(island.picture, *layout, i, atlas, AtlasBorder::Stretched);
        atlas.hasAlpha = atlas.hasAlpha || IsTransparent(scene, island.texture);
    }
    if (!FillTexture(scene, *slot, atlas)) {
        return Refused(tooLargeMessage);
    }
    std::vector<TexturePart> parts;
    for (const TextureIsland& island : found->islands) {
        parts.push_back({island.texture, island.x, island.y});
    }
    PackHeights(scene, *slot, *layout, parts);
    RemapUvsToPackedAtlas(*copy, *layout, found->ofFaces, *slot);
    TakeGeometry(ObjectOf(scene, target[0]), std::move(*copy));
    return Done();
}

Outcome ProjectTexture(Edit& edit, const ProjectionOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene), second = SecondObject(scene);
    if (scene.multiSelectMode || !current || !second || *current == *second ||
        ObjectOf(scene, *current).faces.empty()) {
        return NothingToDo();
    }
    JournalCommand(edit, "COLORMAP",
                   std::to_string(options.size) + (options.withBones ? " SHIFT" : ""));
    return ProjectTextureOnto(edit, *current, *CopyTurnedOut(scene, *second), options);
}

Outcome ProjectTextureOnto(Edit& edit, ObjectRef object, const Object3D& source,
                           const ProjectionOptions& options) {
    constexpr int smallest = 16, largest = 4096;
    SceneRecord& scene = edit.scene;
    const std::optional<int> texture = FindFreeTexture(scene);
    if (!texture) {
        return NoFreeTexture();
    }
    const auto target = CopyTurnedOut(scene, object);
    SlotPictures pictureOf(scene);
    for (const ObjectFace& face : source.faces) {
        pictureOf(face.nt); // reads them all before threads ask for them
    }
    const ImageBuffer picture = BakeProjectedTexture(
        *target, source, std::ref(pictureOf),
        {std::clamp(options.size, smallest, largest), options.withBones, options.reach}, *texture);
    bool isSeen = picture.pixels.empty(); // too large
    for (size_t alpha = 3; alpha < picture.pixels.size() && !isSeen; alpha += 4) {
        isSeen = picture.pixels[alpha] != 0;
    }
    if (!isSeen) { // the object would vanish
        return Refused("Nothing lies close enough to the faces that are to show it.");
    }
    if (!FillTexture(scene, *texture, picture)) {
        return Refused(tooLargeMessage);
    }
    if (IsStoredInsideOut(scene, object)) {
        TurnFacesRound(*target);
    }
    TakeGeometry(ObjectOf(scene, object), std::move(*target));
    return Done();
}
