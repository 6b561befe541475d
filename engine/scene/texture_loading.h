#pragma once

// Turns the pictures that a project stores into pixels: all at once on all processors, or in the
// background while the scene is shown already.
//
//     DeferTextures(scene, loadFlags);    // placeholders show the mean colours
//     while (LoadDeferredTextures(scene)) // in each frame, until nothing is left
//         ...
//
// After a merge only its own textures are new: those from firstSlot on.
//
// Jobs work on copies, so slots may change meanwhile: what the user or a script put into one stays.

#include "engine/image/picture_limits.h"

struct SceneRecord;
struct SceneTextureSlot;

// Flag of a load, beside those of DownscaleImage.
constexpr unsigned withoutGlowCopies = 0x8000;

// Fill the slot's pixels from its stored copy, if it has one. False: the copy is damaged. Such a
// texture gets a placeholder and keeps its copy; a damaged height map goes, and so do those of 32
// pixels a side and less, which show nothing.
[[nodiscard]] bool DecodeTextureSlot(SceneTextureSlot& slot, unsigned loadFlags, bool glowOn);
[[nodiscard]] bool DecodeBumpSlot(SceneTextureSlot& slot, unsigned loadFlags);
// Height maps this small go when a project is opened: most are flat.
bool IsTooSmallToKeep(const SceneTextureSlot& bump);

// Decodes a texture and its heights once. False: that was done before, or there is no such texture.
// Damaged ones are reported through the device.
bool DecodeSlotNow(SceneRecord& scene, int slot, unsigned loadFlags = 0);
// The same for all slots, on all processors.
void DecodeAllSlots(SceneRecord& scene, unsigned loadFlags, int firstSlot = 0);

// Makes the device's textures of a decoded slot, as large as its requested details ask for.
void ShowDecodedSlot(SceneRecord& scene, int slot, unsigned loadFlags);

// Shows placeholders and lets the slots be decoded in the background. Those before the first one
// stay as they are, also if they are still being decoded.
void DeferTextures(SceneRecord& scene, unsigned loadFlags, int firstSlot = 0);
// Shows what was decoded since the last call and starts further jobs, those of large pictures
// first. Never waits. False: nothing is left to do.
bool LoadDeferredTextures(SceneRecord& scene);
// The texture or its heights wait for their pixels, or are being decoded.
bool IsSlotDeferred(const SceneRecord& scene, int slot);

// Renews the small copy of the pixels, if the slot is one that has a preview.
void MakeSlotPreview(SceneTextureSlot& slot);
