#pragma once

// The built-in effects that scenes draw their objects with: their list, and their sources, which
// are put together from few pieces so that all of them shade alike. What passes set on them before
// they draw stands in docs/scene-effects.md.
//
//     for (const SceneEffect& effect : SceneEffects()) {
//         if (shadingMethod >= effect.shadingMethod) {
//             VertexBufferSetEffect(*buffer, SceneEffectSource(folder, effect.name));
//             for (const SceneEffectTexture& texture : SceneEffectTextures(effect.name, false)) {
//                 SetEffectTextureName(*buffer, texture.name, texture.slot);
//             }
//         }
//     }

#include <span>
#include <string>
#include <string_view>
#include <vector>

struct SceneEffect {
    std::string_view name;
    int id = -1;           // by which scripts replace it; -1: they can't
    int shadingMethod = 0; // the first that needs it, 0 to 3
};

// All 128, in the order in which they are built.
std::span<const SceneEffect> SceneEffects();
// Its place in that list, and so in EffectSet::effects. The name must be one of them.
size_t PlaceOfSceneEffect(std::string_view name);

// In the effect language, for any shading method. Empty: there is no effect of this name, or the
// program's files are incomplete.
std::string SceneEffectSource(std::string_view programFolder, std::string_view name);

// A texture that draws give the effect by itself; see SetEffectTextureName for the slots.
struct SceneEffectTexture {
    std::string_view name;
    int slot = 0;
};

// With the scene's bump stage, "Bump" is the texture that follows "Tex" in the table. None: callers
// bind what the effect needs.
std::vector<SceneEffectTexture> SceneEffectTextures(std::string_view name, bool bumpStage);
