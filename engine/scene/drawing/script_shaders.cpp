#include "engine/scene/drawing/script_shaders.h"

#include <bitset>

#include "engine/render/effect_parameters.h"

namespace {

// Loaded effects, by their slot.
using ShaderSlots = std::bitset<scriptShaderCount>;

void NoteLighting(const SceneRecord& scene, const ShaderContexts* contexts, ShaderSlots& slots) {
    using Context = std::shared_ptr<VertexBuffer> ShaderContexts::*;
    constexpr Context lighting[] = {
        &ShaderContexts::ambient,           &ShaderContexts::light,
        &ShaderContexts::lightSpotMapping,  &ShaderContexts::daylight,
        &ShaderContexts::lightAndAmbient,   &ShaderContexts::lightShadowOne,
        &ShaderContexts::lightShadowFourty, &ShaderContexts::lightShadowSpotlight,
        &ShaderContexts::lightShadowSpot};
    if (contexts == nullptr) {
        return;
    }
    for (const Context context : lighting) {
        const VertexBuffer* used = (contexts->*context).get();
        for (size_t i = 0; used != nullptr && i < slots.size(); i++) {
            slots[i] = slots[i] || scene.scriptShaders[i].buffer.get() == used;
        }
    }
}

// Those that light added objects or textures.
ShaderSlots FindLightingShaders(const SceneRecord& scene) {
    ShaderSlots slots;
    for (const AddedObjectState& object : scene.addedStates) {
        NoteLighting(scene, object.shaderContexts.get(), slots);
    }
    for (const auto& contexts : scene.materialShaderContexts) {
        NoteLighting(scene, contexts.get(), slots);
    }
    return slots;
}

bool HasOldName(const VertexBuffer& shader, std::string_view oldName, std::string_view name) {
    return EffectDeclaresParameter(shader, oldName) && !EffectDeclaresParameter(shader, name);
}

void UpdateShadersOfScene(ScenePass& pass, const SceneRecord& scene, int mapSize) {
    const auto isLoaded = [](const ScriptShader& shader) { return shader.buffer != nullptr; };
    if (std::ranges::none_of(scene.scriptShaders, isLoaded)) {
        return;
    }
    ShaderSlots slots = FindLightingShaders(scene);
    for (const WorldObjectState& object : scene.worldStates) {
        NoteLighting(scene, object.shaderContexts.get(), slots);
    }
    const SceneRecord& main = pass.scene;
    const DrawnSurface surface = {.ambient = {main.ambient.x, main.ambient.y, main.ambient.z}};
    for (size_t i = 0; i < slots.size(); i++) {
        VertexBuffer* shader = scene.scriptShaders[i].buffer.get();
        if (!slots[i]) {
            continue;
        }
        GiveConstants(pass, *shader, surface);
        if (!main.shadowMapSizeVar.empty() && mapSize > 0) {
            const auto size = static_cast<float>(mapSize);
            SetEffectConstant(shader, main.shadowMapSizeVar, {size, 1 / size, 0});
        }
    }
}

} // namespace

void UpdateScriptShaders(ScenePass& pass) {
    const SceneRecord& main = pass.scene;
    const bool isSun = pass.light == nullptr || pass.light->kind == LightKind::Daylight;
    const int mapSize = isSun ? main.shadowMapOneSize : main.shadowMapFourtySize;
    UpdateShadersOfScene(pass, main, mapSize);
    if (!main.isSecondaryScene) {
        for (const SecondaryScene* secondary : main.registeredSecondaryScenes) {
            UpdateShadersOfScene(pass, *secondary->scene, mapSize);
        }
    }
}

const ScriptShader* FindScriptShaderWithOldConstantNames(const SceneRecord& scene) {
    const ShaderSlots slots = FindLightingShaders(scene);
    for (size_t i = 0; i < slots.size(); i++) {
        const ScriptShader& shader = scene.scriptShaders[i];
        if (slots[i] && (HasOldName(*shader.buffer, "AMBIENT", "Ambient") ||
                         HasOldName(*shader.buffer, "COLOR", "Color"))) {
            return &shader;
        }
    }
    return nullptr;
}
