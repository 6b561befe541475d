#include "engine/edit/textures/slot_edits.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>

#include "engine/image/slot_pictures.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_loading.h"
#include "platform/basics/joined_text.h"

namespace {

SceneTextureSlot& SlotOf(SceneRecord& scene, PixelMap map) {
    return (map.bump ? scene.bumpSlots : scene.textureSlots)[map.slot];
}

} // namespace

bool IsSlotUsed(const SceneRecord& scene, PixelMap map) {
    return IsTextureSlot(map.slot) &&
           (map.bump ? scene.bumpSlots : scene.textureSlots)[map.slot].used;
}

ImageBuffer PictureOf(const SceneRecord& scene, PixelMap map) {
    return IsSlotUsed(scene, map)
               ? PictureOf((map.bump ? scene.bumpSlots : scene.textureSlots)[map.slot])
               : ImageBuffer();
}

ImageBuffer PictureOf(const SceneTextureSlot& slot) {
    const CopyOnWrite<ImageBuffer> picture = SlotPixels(slot);
    return picture->pixels.empty() ? ImageBuffer() : *picture;
}

bool ChangePicture(SceneRecord& scene, PixelMap map,
                   const std::function<void(ImageBuffer&)>& change) {
    ImageBuffer picture = PictureOf(scene, map);
    if (picture.pixels.empty()) {
        return false;
    }
    change(picture);
    return PutPicture(scene, map, std::move(picture));
}

bool PutPicture(SceneRecord& scene, PixelMap map, ImageBuffer picture) {
    const size_t pixels = size_t{1} * picture.width * picture.height;
    if (!IsTextureSlot(map.slot) || !IsPictureSize(picture.width, picture.height) ||
        picture.grey != map.bump || picture.pixels.size() != pixels * (picture.grey ? 1 : 4)) {
        return false;
    }
    SaveTextureSlotUndo(scene, map.slot);
    SceneTextureSlot& slot = SlotOf(scene, map);
    slot.picture = std::move(picture);
    slot.used = true;
    slot.generated = false;
    EditSlotPixels(slot); // its stored copies go
    ShowPicture(scene, map);
    return true;
}

Outcome NoMemoryForTexture(int slot) {
    return Refused(Joined("There is not enough memory to change texture ", slot, "."));
}

Outcome DoneWithHeights(const SceneRecord& scene, std::span<const int> slots,
                        std::string_view tip) {
    const auto isLost = [&](int slot) {
        if (!IsSlotUsed(scene, {slot, true}) || !IsTooSmallToKeep(scene.bumpSlots[slot])) {
            return false;
        }
        const ImageBuffer heights = PictureOf(scene, {slot, true});
        return std::ranges::adjacent_find(heights.pixels, std::not_equal_to()) !=
               heights.pixels.end(); // nobody misses flat ones
    };
    if (std::ranges::none_of(slots, isLost)) {
        return Done(tip);
    }
    return Done(Joined(tip, tip.empty() ? "" : ". ",
                       "Projects don't keep bump maps of 32 x 32 pixels or less."));
}

void ChangeTogether(SceneRecord& scene, int slot, const std::function<void()>& change) {
    SaveTextureSlotUndo(scene, slot);
    const SceneTextureSlot texture = scene.textureSlotUndo[slot], bump = scene.bumpSlotUndo[slot];
    change();
    scene.textureSlotUndo[slot] = texture;
    scene.bumpSlotUndo[slot] = bump;
}

void ShowPicture(SceneRecord& scene, PixelMap map) {
    if (!IsSlotUsed(scene, map)) {
        return;
    }
    SceneTextureSlot& slot = SlotOf(scene, map);
    if (!slot.picture.HoldsPixels()) { // it is a copy of one that had let them go
        CopyOnWrite<ImageBuffer> pixels = SlotPixels(slot);
        if (pixels->pixels.empty()) {
            return;
        }
        slot.picture = std::move(pixels);
    }
    MakeSlotPreview(slot);
    slot.detailsState = 1;
    if (map.bump) {
        if (scene.textureActions.setBumpMapFromHeights) {
            scene.textureActions.setBumpMapFromHeights(map.slot);
        }
    } else {
        UpdateAverageColor(slot);
        ShowSlotTexture(scene, map.slot, *slot.picture.Held());
        if (scene.glowTextures) {
            ShowSlotGlow(scene, map.slot, *slot.picture.Held());
        }
    }
    if (scene.textureActions.textureSlotsChanged) {
        scene.textureActions.textureSlotsChanged();
    }
}

std::vector<uint8_t> SelectedTexels(const SceneRecord& scene, int slot,
                                    const ImageBuffer& picture) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current || !scene.faceSelectMode) {
        return {};
    }
    return BuildSelectedFacesMask(MeshOf(scene, *current), slot, picture.width, picture.height)
        .texels;
}

void FillGapsAroundFaces(ImageBuffer& picture, const SceneRecord& scene, const Object3D& object,
                         int slot, GapChannels channels) {
    constexpr int border = 4;
    constexpr uint8_t shown = 255;
    std::vector<MapTriangle> maps;
    const auto addMaps = [&](const Object3D& mesh) {
        for (const ObjectFace& face : mesh.faces) {
            if (face.nt == slot) {
                maps.push_back(VertexMaps(mesh, face));
            }
        }
    };
    addMaps(object);
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& other : *table) {
            if (other != nullptr && other.get() != &object) {
                addMaps(*other);
            }
        }
    }
    // The leaves of a wood all show the same part: it is covered once.
    const auto bitsOf = [](const MapTriangle& map) {
        return std::bit_cast<std::array<uint32_t, 6>>(map);
    };
    std::ranges::sort(maps, {}, bitsOf);
    const auto repeated = std::ranges::unique(maps, {}, bitsOf);
    maps.erase(repeated.begin(), repeated.end());

    TexelMask mask = MakeTexelMask(picture.width, picture.height);
    size_t gaps = mask.texels.size();
    for (size_t i = 0; i < maps.size() && gaps > 0; i++) {
        ForEachTexel(maps[i], picture.width, picture.height, [&](int x, int y, const auto&) {
            uint8_t& texel = mask.texels[size_t{1} * y * picture.width + x];
            gaps -= texel == shown ? 0 : 1;
            texel = shown;
        });
    }
    const std::vector<uint8_t> before = picture.pixels;
    FillChartGaps(picture, mask, border);
    for (size_t i = 0; i < before.size(); i++) {
        if ((i % 4 == 3) != (channels == GapChannels::Alpha)) {
            picture.pixels[i] = before[i];
        }
    }
}
