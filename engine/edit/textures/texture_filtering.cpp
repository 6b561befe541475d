#include "engine/edit/textures/texture_filtering.h"

#include <algorithm>

#include "engine/edit/core/workbench.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_loading.h"

namespace {

// `filter` returns whether it did anything.
Outcome Filter(Edit& edit, PixelMap map, std::string_view tip,
               const std::function<bool(ImageBuffer&, PixelMask)>& filter) {
    ImageBuffer picture = PictureOf(edit.scene, map);
    if (picture.pixels.empty() || !filter(picture, SelectedTexels(edit.scene, map.slot, picture))) {
        return Cancelled();
    }
    PutPicture(edit.scene, map, std::move(picture));
    return Done(tip);
}

bool ChangesAlpha(TexelFilter filter) {
    return filter <= TexelFilter::FadeAlpha;
}

// Whether the picture has transparent pixels of its own follows from its pixels.
void NoteAlpha(SceneRecord& scene, int slot, ImageBuffer& picture) {
    const uint8_t plain = AlphaOfOpacity(scene.textureSlots[slot].opacity);
    picture.hasAlpha = false;
    for (size_t i = 3; i < picture.pixels.size() && !picture.hasAlpha; i += 4) {
        picture.hasAlpha = picture.pixels[i] != plain;
    }
}

} // namespace

Outcome FilterTexture(Edit& edit, int slot, TexelFilter filter, std::string_view tip) {
    return Filter(edit, {slot}, tip, [&](ImageBuffer& picture, PixelMask mask) {
        FilterTexels(picture, filter, mask);
        if (ChangesAlpha(filter)) {
            NoteAlpha(edit.scene, slot, picture);
        }
        return true;
    });
}

Outcome ShiftTextureColours(Edit& edit, int slot, std::array<int, 3> shift) {
    return Filter(edit, {slot}, "COLORS", [&](ImageBuffer& picture, PixelMask mask) {
        ShiftColours(picture, shift, mask);
        return true;
    });
}

Outcome ChangeTextureContrast(Edit& edit, int slot, float factor) {
    return Filter(edit, {slot}, "CONTRAST", [&](ImageBuffer& picture, PixelMask mask) {
        return ChangeContrast(picture, factor, mask);
    });
}

Outcome BlurTexture(Edit& edit, int slot, int radius) {
    return Filter(edit, {slot}, radius > 2 ? "SMOOTH 2X" : "SMOOTH",
                  [&](ImageBuffer& picture, PixelMask mask) {
                      BlurTexels(picture, radius, mask);
                      return true;
                  });
}

Outcome OutlineTexture(Edit& edit, int slot) {
    return Filter(edit, {slot}, "OUTLINE", [&](ImageBuffer& picture, PixelMask mask) {
        GrowOutline(picture, mask);
        return true;
    });
}

Outcome ExtendTextureAlpha(Edit& edit, int slot, int times) {
    const bool isChanged = ChangePicture(edit.scene, {slot}, [&](ImageBuffer& picture) {
        for (int i = 0; i < times; i++) {
            ExtendAlpha(picture);
        }
        NoteAlpha(edit.scene, slot, picture);
    });
    return !isChanged ? Cancelled() : Done(times > 1 ? "EXTEND ALPHA MORE" : "EXTEND ALPHA");
}

// ---- Bump maps

Outcome ChangeBumpHeights(Edit& edit, int slot, const std::function<int(int)>& change,
                          std::string_view tip) {
    return Filter(edit, {slot, true}, tip, [&](ImageBuffer& heights, PixelMask mask) {
        ChangeHeights(heights, change, mask);
        return true;
    });
}

Outcome AddBumpNoise(Edit& edit, int slot, int amount) {
    return Filter(edit, {slot, true}, "BUMP NOISE", [&](ImageBuffer& heights, PixelMask mask) {
        if (amount > 0) {
            RoughenHeights(heights, amount, mask, edit.bench.random);
        } else {
            RoughenSlopes(heights, mask, edit.bench.random);
        }
        return true;
    });
}

Outcome SmoothBumpMap(Edit& edit, int slot, bool isLarge) {
    const bool isChanged = ChangePicture(
        edit.scene, {slot, true}, [&](ImageBuffer& heights) { SmoothHeights(heights, isLarge); });
    return isChanged ? Done("BUMP SMOOTH") : Cancelled();
}

Outcome GenerateBumpMap(Edit& edit, int slot, BumpSource source) {
    const ImageBuffer picture = PictureOf(edit.scene, {slot});
    ImageBuffer heights = source == BumpSource::Edges
                              ? GlowHeights(picture)
                              : HeightsOfTexture(picture, source == BumpSource::LowColours ? 3 : 1);
    if (!PutPicture(edit.scene, {slot, true}, std::move(heights))) {
        return Cancelled();
    }
    return DoneWithHeights(edit.scene, slot,
                           source == BumpSource::Edges ? "GENERATE BUMP GLOW" : "GENERATE BUMP");
}

Outcome SuppressBumpMap(Edit& edit, int slot) {
    if (!IsSlotUsed(edit.scene, {slot, true})) {
        return Cancelled();
    }
    ChangeTogether(edit.scene, slot, [&] {
        FreeSceneBump(edit.scene, slot);
        if (edit.scene.superRender) {
            CreateFlatBumpMap(edit.scene, slot); // its draws read one for each texture
        }
    });
    return Done("DELETE BUMP");
}

Outcome SuppressAllBumpMaps(Edit& edit) {
    if (edit.scene.superRender) {
        return Refused("Can not be done in this render mode");
    }
    for (int i = 0; i < textureSlotCount; i++) {
        if (edit.scene.bumpSlots[i].used) {
            FreeSceneBump(edit.scene, i);
        }
    }
    return Done();
}

Outcome MakeReliefBumpMaps(Edit& edit, Relief relief) {
    SceneRecord& scene = edit.scene;
    std::vector<bool> isShown(textureSlotCount);
    for (const ObjectRef object : Targets(scene)) {
        for (const ObjectFace& face : MeshOf(scene, object).faces) {
            if (IsTextureSlot(face.nt)) {
                isShown[face.nt] = true;
            }
        }
    }
    const bool isForAll = std::ranges::find(isShown, true) == isShown.end();
    const int divisor = relief == Relief::Normal ? 1 : relief == Relief::Low ? 4 : 10;
    const int base = relief == Relief::Normal ? 0 : 64;
    std::vector<int> changed;
    for (int i = 0; i < textureSlotCount; i++) {
        if ((isForAll || isShown[i]) && scene.textureSlots[i].used) {
            PutPicture(scene, {i, true}, HeightsOfTexture(PictureOf(scene, {i}), divisor, base));
            changed.push_back(i);
        }
    }
    return DoneWithHeights(scene, changed, "");
}
