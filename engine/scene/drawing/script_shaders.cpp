#include "engine/scene/drawing/script_shaders.h"

#include "engine/render/effect_parameters.h"

namespace {

bool IsUsedBy(const VertexBuffer* shader, const ShaderContexts* contexts) {
    using Context = std::shared_ptr<VertexBuffer> ShaderContexts::*;
    constexpr Context lighting[] = {
        &ShaderContexts::ambient,           &ShaderContexts::light,
        &ShaderContexts::lightSpotMapping,  &ShaderContexts::daylight,
        &ShaderContexts::lightAndAmbient,   &ShaderContexts::lightShadowOne,
        &ShaderContexts::lightShadowFourty, &ShaderContexts::lightShadowSpotlight,
        &ShaderContexts::lightShadowSpot};
    return contexts != nullptr && std::ranges::any_of(lighting, [&](Context context) {
               return (contexts->*context).get() == shader;
           });
}

bool HasOldName(const VertexBuffer& shader, std::string_view oldName, std::string_view name) {
    return EffectDeclaresParameter(shader, oldName) && !EffectDeclaresParameter(shader, name);
}

} // namespace

void UpdateScriptShaders(ScenePass& pass) {
    const SceneRecord& main = pass.scene;
    const bool isSun = pass.light == nullptr || pass.light->kind == LightKind::Daylight;
    const int mapSize = isSun ? main.shadowMapOneSize : main.shadowMapFourtySize;
    const auto update = [&](SceneRecord& scene) {
        for (const ScriptShader& shader : scene.scriptShaders) {
            if (shader.buffer == nullptr) {
                continue;
            }
            GiveConstants(pass, *shader.buffer);
            if (!main.shadowMapSizeVar.empty() && mapSize > 0) {
                const auto size = static_cast<float>(mapSize);
                SetEffectConstant(shader.buffer.get(), main.shadowMapSizeVar, {size, 1 / size, 0});
            }
        }
    };
    update(pass.scene);
    if (!main.isSecondaryScene) {
        for (SecondaryScene* secondary : main.registeredSecondaryScenes) {
            update(*secondary->scene);
        }
    }
}

const ScriptShader* FindScriptShaderWithOldConstantNames(const SceneRecord& scene) {
    const auto isInUse = [&scene](const VertexBuffer* shader) {
        return std::ranges::any_of(scene.addedStates,
                                   [&](const AddedObjectState& object) {
                                       return IsUsedBy(shader, object.shaderContexts.get());
                                   }) ||
               std::ranges::any_of(scene.materialShaderContexts, [&](const auto& contexts) {
                   return IsUsedBy(shader, contexts.get());
               });
    };
    const auto found = std::ranges::find_if(scene.scriptShaders, [&](const ScriptShader& shader) {
        return shader.buffer != nullptr && isInUse(shader.buffer.get()) &&
               (HasOldName(*shader.buffer, "AMBIENT", "Ambient") ||
                HasOldName(*shader.buffer, "COLOR", "Color"));
    });
    return found == scene.scriptShaders.end() ? nullptr : &*found;
}
