#include "engine/edit/mapping/new_textures.h"

#include <algorithm>
#include <functional>

#include "engine/edit/textures/slot_edits.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_use.h"

namespace {

// The pixel at (x, y) comes to the upper left corner; the picture repeats.
void RollPicture(ImageBuffer& picture, int x, int y) {
    if (picture.pixels.empty()) {
        return;
    }
    const auto wrapped = [](int place, int size) { return (place % size + size) % size; };
    const auto first = picture.pixels.begin();
    std::rotate(first, first + static_cast<ptrdiff_t>(wrapped(y, picture.height)) * picture.width,
                picture.pixels.end());
    for (int row = 0; row < picture.height; row++) {
        const auto begin = first + static_cast<ptrdiff_t>(row) * picture.width;
        std::rotate(begin, begin + wrapped(x, picture.width), begin + picture.width);
    }
}

} // namespace

std::optional<int> FindFreeTexture(const SceneRecord& scene) {
    const int texture = FindFreeSlot(scene);
    return texture >= 0 ? std::optional(texture) : std::nullopt;
}

Outcome NoFreeTexture() {
    return Refused("There is no room for another texture: all " + std::to_string(textureSlotCount) +
                   " numbers are used.");
}

bool FillTexture(SceneRecord& scene, int texture, const ImageBuffer& picture) {
    if (picture.pixels.empty() || !TextureImageSet(scene, texture, picture, {})) {
        return false;
    }
    CreateFlatBumpMap(scene, texture);
    return true;
}

void PackHeights(SceneRecord& scene, int texture, const AtlasLayout& layout,
                 std::span<const TexturePart> parts) {
    std::map<int, ImageBuffer> heightsOf; // of each texture; empty: it has none
    for (const TexturePart& part : parts) {
        if (!heightsOf.contains(part.texture)) {
            heightsOf[part.texture] = PictureOf(scene, {part.texture, true});
        }
    }
    if (std::ranges::all_of(heightsOf, [](const auto& entry) {
            return std::ranges::adjacent_find(entry.second.pixels, std::not_equal_to()) ==
                   entry.second.pixels.end();
        })) {
        return;
    }
    ImageBuffer atlas = MakeAtlasPicture(layout, true);
    for (int i = 0; i < static_cast<int>(parts.size()) && !atlas.pixels.empty(); i++) {
        const auto& [number, x, y] = parts[i];
        ImageBuffer heights = heightsOf[number];
        const PictureShape picture = *scene.textureSlots[number].picture;
        ImageResizeNearest(heights, picture.width, picture.height);
        RollPicture(heights, x, y);
        CopyIntoAtlas(heights, layout, i, atlas, AtlasBorder::Wrapped);
    }
    (void)PutPicture(scene, {texture, true}, std::move(atlas));
}
