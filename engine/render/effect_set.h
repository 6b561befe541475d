#pragma once

// The built-in effects that a scene draws its objects with: one for each kind of surface, light and
// shadow (scene_effects.h). Scripts can put effects of their own in their place.
//
//     EffectSet set;
//     CreateEffectSet(device, set, {.shadingMethod = 2});
//     SetCurrentEffectBuffer(device, SceneEffectOf(set, "EFFECT_SCRIPT_AMBIENT").get());
//
// Sets can share their effects; the last one that has an effect lets it go.

#include <array>
#include <memory>
#include <span>
#include <string_view>

#include "engine/math/vectors.h"
#include "engine/render/point_light_warp.h"

struct RenderDevice;
struct VertexBuffer;

constexpr int sceneEffectCount = 128;

// What a scene's settings say about its effects.
struct EffectSetOptions {
    int shadingMethod = 0; // 0 to 3; each one adds effects to those of the one before
    bool bumpStage = false;
    Vec3 lightMultiplier = {0, 10, 0}; // "MULTI"
};

// What passes draw with at the moment: of each family the effect that suits the light. A new set
// begins with the effects without shadow maps.
struct ActiveEffects {
    std::shared_ptr<VertexBuffer> bumpwo, bumpwoMorph;
    std::shared_ptr<VertexBuffer> bumpwoA, bumpwoAMorph;
    std::shared_ptr<VertexBuffer> bumpwoD, bumpwoDMorph;
    std::shared_ptr<VertexBuffer> bumpwoDMix, bumpwoDMixMorph;
    std::shared_ptr<VertexBuffer> bump2;
    std::shared_ptr<VertexBuffer> bumpEnvmap, bumpEnvmapMorph;
    std::shared_ptr<VertexBuffer> morphEmpty, morphPlain;
    std::shared_ptr<VertexBuffer> water, waterAmb, waterOne, waterOneSoft;
};

struct EffectSet {
    // In the order of SceneEffects; null: not built yet.
    std::array<std::shared_ptr<VertexBuffer>, sceneEffectCount> effects;
    std::array<std::shared_ptr<VertexBuffer>, sceneEffectCount>
        builtIn; // whatever scripts replaced
    ActiveEffects active;
    std::shared_ptr<PointLightWarp> pointLightWarp;
};

// Builds what the shading method needs and is missing. Effects that don't compile are reported, and
// their buffers stay without effect. What scripts replaced stays replaced.
void CreateEffectSet(RenderDevice& device, EffectSet& set, const EffectSetOptions& options);
// The same for all shading methods, and for the sets of other scenes that draw with this one's.
void InitializeAllEffects(RenderDevice& device, EffectSet& set, const EffectSetOptions& options,
                          std::span<EffectSet* const> others);
// The other set draws with these effects, too, apart from a few that each scene has for itself.
void ShareEffectSet(const EffectSet& set, EffectSet& other);
// All but the warp, and with them the device's lightmaps.
void FreeEffectSet(RenderDevice& device, EffectSet& set);

// Null: it is not built yet, or there is none of this name.
std::shared_ptr<VertexBuffer> SceneEffectOf(const EffectSet& set, std::string_view name);
bool IsBuiltInEffect(const EffectSet& set, const VertexBuffer* effect); // not one of scripts

// "MULTI", "Radius" and "FALLOFF", for the effects that the shading method draws with.
void SetEffectSetFrameParameters(const EffectSet& set, const EffectSetOptions& options);
// The textures that draws give the effects; see SceneEffectTextures.
void BindEffectSetTextures(const EffectSet& set, bool bumpStage);

// A script's effect takes the place of the built-in one with this id, until that is restored. Its
// frame parameters are still to be set. False: no built-in effect has this id, or it is not built.
[[nodiscard]] bool ReplaceSceneEffect(EffectSet& set, int id, std::shared_ptr<VertexBuffer> effect);
[[nodiscard]] bool RestoreSceneEffect(EffectSet& set, int id);
void RestoreBuiltInEffects(EffectSet& set);
