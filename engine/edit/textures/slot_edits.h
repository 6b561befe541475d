#pragma once

// The one way in which operations change the pictures of textures and bump maps. Filters for them
// are in engine/image: texel_filters.h and picture_shapes.h.
//
//     ChangePicture(scene, {slot}, [](ImageBuffer& picture) { FlipPicture(picture, true); });
//
// The slot's stored copies go, so that what is saved is what is seen; its device textures follow,
// and "Undo" of the texture menu brings back what was there before.

#include <functional>
#include <span>
#include <string_view>

#include "engine/edit/core/edit.h"
#include "engine/image/texel_filters.h"
#include "engine/scene/texture_pixels.h"

struct Object3D;
struct SceneRecord;
struct SceneTextureSlot;

bool IsSlotUsed(const SceneRecord& scene, PixelMap map);
// A copy to change. Empty: there is none. Who only reads asks SlotPixels.
ImageBuffer PictureOf(const SceneRecord& scene, PixelMap map);
ImageBuffer PictureOf(const SceneTextureSlot& slot);

// False: there is no picture.
bool ChangePicture(SceneRecord& scene, PixelMap map,
                   const std::function<void(ImageBuffer&)>& change);
// Another picture in the slot's place; opacity and glow stay. False: it is empty, or no size for a
// slot, and nothing changed.
bool PutPicture(SceneRecord& scene, PixelMap map, ImageBuffer picture);

Outcome NoMemoryForTexture(int slot); // a refusal
// After new heights for these slots: the tip tells if some will be gone when the project is opened.
Outcome DoneWithHeights(const SceneRecord& scene, std::span<const int> slots, std::string_view tip);
inline Outcome DoneWithHeights(const SceneRecord& scene, int slot, std::string_view tip) {
    return DoneWithHeights(scene, std::span(&slot, 1), tip);
}

// What `change` does to the texture and the bump map of this number, also if it frees them, is one
// step of the texture menu's "Undo".
void ChangeTogether(SceneRecord& scene, int slot, const std::function<void()>& change);

// After a change: the device shows the slot's picture, and the editor lists it.
void ShowPicture(SceneRecord& scene, PixelMap map);

// The pixels that a filter is to change, of a picture of this size: all or, while faces are
// selected by the mouse, those that the selected faces of the current object show. For the filters'
// mask.
std::vector<uint8_t> SelectedTexels(const SceneRecord& scene, int slot, const ImageBuffer& picture);

// What no face shows up to 4 texels beside the faces takes their colours, or their alpha: filters
// mix it into the edges of the charts. The object may be a copy that the scene doesn't hold.
enum class GapChannels { Colours, Alpha };
void FillGapsAroundFaces(ImageBuffer& picture, const SceneRecord& scene, const Object3D& object,
                         int slot, GapChannels channels);
