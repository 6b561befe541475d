#include "engine/scene/drawing/shading_switch.h"

#include "engine/scene/scene_buffers.h"
#include "engine/scene/secondary_scene.h"

namespace {

constexpr int stencilMethod = 0;

bool IsShadingMethod(int method) {
    return method >= 0 && method < shadingMethodCount;
}

void BuildEffects(SceneRecord& scene, int method) {
    if (scene.device != nullptr) {
        CreateEffectSet(*scene.device, scene.effectSet,
                        {.shadingMethod = method, .bumpStage = scene.bumpFromTexture != 0});
        scene.methodCompiled[method] = true;
    }
}

void ShareEffects(const SceneRecord& scene) {
    for (SceneRecord* other : FollowingScenes(scene)) {
        ShareEffectSet(scene.effectSet, other->effectSet);
    }
}

void ReplaceShadowVolumes(SceneRecord& scene, const SceneRecord& effectScene, int formerMethod) {
    if (formerMethod == stencilMethod) {
        FreeEdgeBuffers(scene);
    }
    if (effectScene.shadersMethod[0] == stencilMethod) {
        CreateEdgeBuffers(scene, effectScene);
    }
}

void SetPassMethod(SceneRecord& scene, int pass, int method) {
    if (!IsShadingMethod(method)) {
        return;
    }
    if (scene.shadersMethod[pass] != method) {
        scene.shadersMethod[pass] = method;
        BuildEffects(scene, method);
    }
    if (scene.superRender) {
        for (SceneRecord* other : FollowingScenes(scene)) {
            ShareShadersMethod(scene, *other);
        }
    }
    ShareEffects(scene);
}

} // namespace

void SetShadersMethod(SceneRecord& scene, int method) {
    if (!IsShadingMethod(method)) {
        return;
    }
    const int former = scene.shadersMethod[0];
    if (method != former) {
        scene.shadersMethod.fill(method);
        BuildEffects(scene, method);
    }
    if (method != former && scene.superRender) {
        ReplaceShadowVolumes(scene, scene, former);
        for (SceneRecord* other : FollowingScenes(scene)) {
            ShareShadersMethod(scene, *other);
        }
    }
    ShareEffects(scene);
}

void SetDynamicShadersMethod(SceneRecord& scene, int method) {
    SetPassMethod(scene, 2, method);
}

void SetInteriorShadersMethod(SceneRecord& scene, int method) {
    SetPassMethod(scene, 1, method);
}

void ShareShadersMethod(const SceneRecord& scene, SceneRecord& other) {
    const int former = other.shadersMethod[0];
    other.shadersMethod = scene.shadersMethod;
    if (former != scene.shadersMethod[0]) {
        ReplaceShadowVolumes(other, scene, former);
    }
}
