#include "engine/scene/drawing/shading_methods.h"

#include "engine/render/scene_effects.h"

void EnsureEffects(ScenePass& pass) {
    SceneRecord& scene = pass.scene;
    const int method = std::clamp(pass.method, 0, 3);
    const std::span<const SceneEffect> effects = SceneEffects();
    for (size_t i = 0; i < effects.size(); i++) {
        if (effects[i].shadingMethod <= method && scene.effectSet.builtIn[i] == nullptr) {
            CreateEffectSet(pass.device, scene.effectSet,
                            {.shadingMethod = method, .bumpStage = scene.bumpFromTexture != 0});
            scene.methodCompiled[method] = true;
            return;
        }
    }
}
