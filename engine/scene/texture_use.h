#pragma once

// Which textures of a scene anything shows: faces, second textures, other versions of objects,
// plants, and the lamps and scripts in the texts of objects. The project's scripts name textures,
// too: see engine/scene/script_textures.h.

#include <array>

#include "engine/image/texture_slots.h"

struct Object3D;
struct SceneRecord;
struct SceneTextures;

constexpr int textureOfNewObjects = 0; // and of faces that never got one

// One for each slot.
using TextureFlags = std::array<bool, textureSlotCount>;

TextureFlags FindShownTextures(SceneRecord& scene);         // brings sleeping objects back
TextureFlags FindTexturesOfAwake(const SceneRecord& scene); // leaves them asleep
// Of an object with its other versions. It also serves objects beside the scene, as in the banks.
void MarkTexturesOfMesh(const Object3D& mesh, TextureFlags& shown);

// The number for a new texture: neither a texture nor a bump map has it and, while there are
// others, nothing shows it, and no new object will. Objects keep the number of an erased texture,
// and would wear the new one. -1: all are used.
int FindFreeSlot(const SceneRecord& scene);
// For many new ones: what the scene showed before the first.
int FindFreeSlot(const SceneRecord& scene, const TextureFlags& shown);
// The first of so many in a row, behind all others. Who asks has to check that they fit in.
int FindFreeSlots(const SceneRecord& scene, int count);
// The number behind those of all textures and bump maps, and behind these.
int EndOfUsedSlots(const SceneTextures& textures, const TextureFlags& shown = {});
