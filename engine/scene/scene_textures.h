#pragma once

// What the editor, scripts and loaders do with the texture slots of a scene. Pictures come into
// them through engine/image's texture_slots.h, or from a project through texture_loading.h.
//
// After loading, pixels may be let go (see keepTexturePixels); slot_pictures.h of engine/image
// reads them again for whoever needs them. Numbers of slots that don't exist are ignored.

#include <cstdint>
#include <span>

struct SceneRecord;
struct SceneTextureSlot;

// Lets the slots show their pictures on the scene's device, and the scene's draws bind them.
void ConnectSceneTextures(SceneRecord& scene);

// ---- Pictures from scripts. They are shown with the next frame. False: they have no such size or
// are too short, and nothing changed.

[[nodiscard]] bool SetTextureSlotPixels(SceneRecord& scene, int slot, std::span<const uint8_t> rgba,
                                        int width, int height);
[[nodiscard]] bool SetBumpSlotPixels(SceneRecord& scene, int slot, std::span<const uint8_t> heights,
                                     int width, int height);
// Once a frame: shows the slots that are marked as changed.
void ShowChangedSlots(SceneRecord& scene);

// ---- White textures for faces without one

// Such faces look white anyway, but a project with them opens without its finished light, and games
// that load it as a level end with an error.
void CreateMissingTextures(SceneRecord& scene); // brings sleeping objects back

// ---- Height maps for slots without one

void CreateEmptyBumpMap(SceneRecord& scene, int slot, int width, int height);
void CreateFlatBumpMap(SceneRecord& scene, int slot);
void CreateMissingBumpMaps(SceneRecord& scene); // for all textures

// ---- The device's textures

void UploadSceneTexture(SceneRecord& scene, int slot); // with a glow copy in any case
void ReloadTextureSlot(SceneRecord& scene, int slot);  // and its bump map
void ReloadAllTextures(SceneRecord& scene);            // in full size; baked light stays
void RebuildAllBumpMaps(SceneRecord& scene);
void SetGlowTextures(SceneRecord& scene, bool on);
// For slots with a preview: 1 shows all pixels, 0 the preview, 666 shows the same again.
void SetTextureDetailState(SceneRecord& scene, int slot, int state);
void SetBumpDetailState(SceneRecord& scene, int slot, int state);
// The slot keeps its data.
void FreeTextureSlotDevice(SceneRecord& scene, int slot);

// ---- Freeing slots. Each also drops the undo copies of both.

void FreeSceneTexture(SceneRecord& scene, int slot);
void FreeSceneBump(SceneRecord& scene, int slot);
void FreeSceneTextureAndBump(SceneRecord& scene, int slot);

// ---- Undo. The copies are in textureSlotUndo and bumpSlotUndo.

void SaveTextureSlotUndo(SceneRecord& scene, int slot);
void DiscardTextureSlotUndo(SceneRecord& scene, int slot);

// ---- After loading

// Lets go of pixels that the shown project no longer needs. All that is saved with it stays: stored
// copies, pictures without one, and baked light.
void ReleaseLoadData(SceneRecord& scene);
// The slot keeps its size.
void DropSlotPixels(SceneTextureSlot& slot);
// For modules and secondary scenes, which are never saved: they keep their pixels alone.
void ReleaseEncodedTextureData(SceneRecord& scene);
