#pragma once

// What the passes that draw a scene share.
//
// Textures can have effects of their own, which replace the object's where its buffer uses them.
// So a buffer is drawn in parts:
//
//     const int count = NumberMaterialContextTextures(scene, buffer, parts);
//     for (int part = 0; part < count; part++) {
//         const ShaderContexts* contexts = MaterialContextFor(scene, object, parts[part]);
//         SetCurrentRangeId(device, part == 0 ? -1 : part);
//         ... draw with these contexts, or with the built-in effects where there are none ...
//     }
//     SetCurrentRangeId(device, -1);
//     ClearMaterialContextNumbers(scene, buffer);

#include <span>
#include <vector>

struct SceneObjectState;
struct SceneShading;
struct ShaderContexts;
struct VertexBuffer;

// Of shadow maps and reflections, which look from elsewhere: that of the view follows its distance.
constexpr float farthestNearPlane = 0.1f;

// Selects the target, the screen or another one, with its viewport and projection.
void SetDeviceTargetForPass(SceneShading& scene, int targetId);

// Fills the list: -1 for the object itself, then the texture of each further part. Returns its
// size. The buffer may be null; one without draw ranges has a single part.
int NumberMaterialContextTextures(const SceneShading& scene, VertexBuffer* buffer,
                                  std::vector<int>& parts);
void ClearMaterialContextNumbers(const SceneShading& scene, VertexBuffer* buffer);
// Null: the built-in effects.
const ShaderContexts* MaterialContextFor(const SceneShading& scene, const SceneObjectState& object,
                                         int part);

struct DrawOrderKey {
    float key; // such as the distance from the camera
    int item;
};
// Keys that are no numbers become 0 first.
void SortDescendingByKey(std::span<DrawOrderKey> keys);
