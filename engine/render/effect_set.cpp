#include "engine/render/effect_set.h"

#include <algorithm>
#include <utility>

#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/lightmap_atlas.h"
#include "engine/render/render_device.h"
#include "engine/render/scene_effects.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr std::pair<std::shared_ptr<VertexBuffer> ActiveEffects::*, std::string_view>
    firstActive[] = {{&ActiveEffects::bumpwo, "EFFECT_SCRIPT_BUMPWO_BASIC"},
                     {&ActiveEffects::bumpwoMorph, "EFFECT_SCRIPT_BUMPWO_MORPH_BASIC"},
                     {&ActiveEffects::bumpwoA, "EFFECT_SCRIPT_BUMPWO_A_BASIC"},
                     {&ActiveEffects::bumpwoAMorph, "EFFECT_SCRIPT_BUMPWO_A_MORPH_BASIC"},
                     {&ActiveEffects::bumpwoD, "EFFECT_SCRIPT_BUMPWO_D_BASIC"},
                     {&ActiveEffects::bumpwoDMorph, "EFFECT_SCRIPT_BUMPWO_D_MORPH_BASIC"},
                     {&ActiveEffects::bumpwoDMix, "EFFECT_SCRIPT_BUMPWO_D_BASIC"},
                     {&ActiveEffects::bumpwoDMixMorph, "EFFECT_SCRIPT_BUMPWO_D_MORPH_BASIC"},
                     {&ActiveEffects::bump2, "EFFECT_SCRIPT_BUMP2_BASIC"},
                     {&ActiveEffects::bumpEnvmap, "EFFECT_SCRIPT_BUMP_ENVMAP_BASIC"},
                     {&ActiveEffects::bumpEnvmapMorph, "EFFECT_SCRIPT_BUMP_ENVMAP_MORPH_BASIC"},
                     {&ActiveEffects::morphEmpty, "EFFECT_SCRIPT_MORPH_EMPTY_BASIC"},
                     {&ActiveEffects::morphPlain, "EFFECT_SCRIPT_MORPH_PLAIN_BASIC"},
                     {&ActiveEffects::water, "EFFECT_SCRIPT_WATER_BASIC"},
                     {&ActiveEffects::waterAmb, "EFFECT_SCRIPT_WATER_AMB_BASIC"},
                     {&ActiveEffects::waterOne, "EFFECT_SCRIPT_WATER_ONE_BASIC"},
                     {&ActiveEffects::waterOneSoft, "EFFECT_SCRIPT_WATER_ONE_SOFT_BASIC"}};

// Scenes that share their effects still have these for themselves.
constexpr std::string_view unsharedEffects[] = {"EFFECT_SCRIPT_FLAT", "EFFECT_SCRIPT_FLAT_MORPH",
                                                "EFFECT_SCRIPT_BUMP_ENVMAP_AMB",
                                                "EFFECT_SCRIPT_BUMP_ENVMAP_MORPH_AMB"};

// The effects' place for an id or a name; their number: there is none.
template <typename Value>
size_t PlaceOf(const Value& value, Value SceneEffect::*field) {
    return std::ranges::find(SceneEffects(), value, field) - SceneEffects().begin();
}

bool IsBuilt(const EffectSet& set, size_t place) {
    return place < set.builtIn.size() && set.builtIn[place] != nullptr;
}

void BuildMissingEffects(RenderDevice& device, EffectSet& set, int shadingMethod) {
    std::vector<VertexBuffer*> made;
    for (size_t i = 0; i < set.builtIn.size(); i++) {
        const SceneEffect& effect = SceneEffects()[i];
        if (set.builtIn[i] != nullptr || effect.shadingMethod > shadingMethod) {
            continue;
        }
        WriteRenderLog(device, effect.name);
        const auto buffer = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*buffer, device);
        buffer->name = effect.name;
        buffer->effectId = effect.id >= 0 ? effect.id : buffer->effectId;
        set.effects[i] = set.builtIn[i] = buffer;
        made.push_back(buffer.get());
    }
    ParallelFor(static_cast<int>(made.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            SetProgramEffect(*made[i],
                             SceneEffectSource(device.options.programFolder, made[i]->name));
        }
    });
}

} // namespace

void CreateEffectSet(RenderDevice& device, EffectSet& set, const EffectSetOptions& options) {
    if (set.pointLightWarp == nullptr) {
        set.pointLightWarp = CreatePointLightWarp(device);
    }
    BuildMissingEffects(device, set, options.shadingMethod);
    for (const auto& [slot, name] : firstActive) {
        set.active.*slot = SceneEffectOf(set, name);
    }
    SetEffectSetFrameParameters(set, options);
    BindEffectSetTextures(set, options.bumpStage);
}

void InitializeAllEffects(RenderDevice& device, EffectSet& set, const EffectSetOptions& options,
                          std::span<EffectSet* const> others) {
    EffectSetOptions all = options;
    all.shadingMethod = 3;
    CreateEffectSet(device, set, all);
    for (EffectSet* other : others) {
        ShareEffectSet(set, *other);
    }
}

void ShareEffectSet(const EffectSet& set, EffectSet& other) {
    for (size_t i = 0; i < set.effects.size(); i++) {
        if (std::ranges::find(unsharedEffects, SceneEffects()[i].name) ==
            std::end(unsharedEffects)) {
            other.effects[i] = set.effects[i];
            other.builtIn[i] = set.builtIn[i];
        }
    }
    other.active = set.active;
}

void FreeEffectSet(RenderDevice& device, EffectSet& set) {
    set.effects.fill(nullptr);
    set.builtIn.fill(nullptr);
    set.active = {};
    FreeLightmapTiles(device);
}

std::shared_ptr<VertexBuffer> SceneEffectOf(const EffectSet& set, std::string_view name) {
    const size_t place = PlaceOf(name, &SceneEffect::name);
    return place < set.effects.size() ? set.effects[place] : nullptr;
}

bool IsBuiltInEffect(const EffectSet& set, const VertexBuffer* effect) {
    return std::ranges::find(set.builtIn, effect, &std::shared_ptr<VertexBuffer>::get) !=
           set.builtIn.end();
}

void SetEffectSetFrameParameters(const EffectSet& set, const EffectSetOptions& options) {
    for (size_t i = 0; i < set.effects.size(); i++) {
        const auto& [name, id, shadingMethod] = SceneEffects()[i];
        VertexBuffer* effect = set.effects[i].get();
        if (effect == nullptr || shadingMethod > options.shadingMethod) {
            continue;
        }
        const auto hasWord = [&name](std::string_view word) {
            return name.find(word) != name.npos;
        };
        if (shadingMethod >= 2) {
            SetEffectConstant(effect, "MULTI", options.lightMultiplier);
        }
        if (hasWord("_SPM") || hasWord("_SPOTM")) { // lamps that throw a picture
            SetEffectConstant(effect, "Radius", {0.5f, -0.5f, 0});
        }
        if (hasWord("FOURTY_SOFT") || hasWord("SPOT_SOFT") || hasWord("SPOTM_SOFT")) {
            SetEffectConstant(effect, "FALLOFF", {0.042f, 0.042f, 0.042f});
        }
    }
}

void BindEffectSetTextures(const EffectSet& set, bool bumpStage) {
    for (size_t i = 0; i < set.builtIn.size(); i++) {
        const auto textures = SceneEffectTextures(SceneEffects()[i].name, bumpStage);
        if (set.builtIn[i] == nullptr || textures.empty()) {
            continue;
        }
        FreeTextureNames(*set.builtIn[i]);
        for (const SceneEffectTexture& texture : textures) {
            SetEffectTextureName(*set.builtIn[i], texture.name, texture.slot);
        }
    }
}

bool ReplaceSceneEffect(EffectSet& set, int id, std::shared_ptr<VertexBuffer> effect) {
    const size_t place = PlaceOf(id, &SceneEffect::id);
    if (id < 0 || !IsBuilt(set, place)) {
        return false;
    }
    set.effects[place] = std::move(effect);
    return true;
}

bool RestoreSceneEffect(EffectSet& set, int id) {
    const size_t place = PlaceOf(id, &SceneEffect::id);
    return IsBuilt(set, place) && ReplaceSceneEffect(set, id, set.builtIn[place]);
}

void RestoreBuiltInEffects(EffectSet& set) {
    set.effects = set.builtIn;
}
