#pragma once

// Copies of textures with daylight on their relief, for world objects around plants.

struct ImageBuffer;
struct SceneRecord;

// Shows texture + prelitTextureOffset: the slot's pixels, lit as these heights are. Only while the
// scene has plants and prelitTextures is on. Without pixels or heights an old copy stays.
void BuildPrelitTexture(SceneRecord& scene, int slot, const ImageBuffer& heights);
// Those of all slots with heights.
void BuildPrelitTextures(SceneRecord& scene);
