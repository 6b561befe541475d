#pragma once

// The device's textures with the shadows of plants, made from their coverage maps.

struct SceneLighting;
struct SceneRecord;

// The texture of a plant's shadow; -1: there are more plants than textures for them.
int VegetalShadowTexture(const SceneLighting& scene, int vegetal);

// Shows the plant's coverage map: white, or in the colour of ambient light without bump mapping. A
// plant without a map gets no texture.
void ShowVegetalShadow(const SceneRecord& scene, int vegetal);

// Those of all plants.
void ReloadVegetalShadowTextures(const SceneRecord& scene);
void FreeVegetalShadowTextures(const SceneRecord& scene);
