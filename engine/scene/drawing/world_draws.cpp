#include "engine/scene/drawing/world_draws.h"

#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"

namespace {

// Draws only what baking light found in reach of the lamp: 1, 2 or 4 for the object's three lights.
const DrawHook& HookOfLight(const ScenePass& pass, const SceneRecord& scene,
                            const ObjectLights& lights) {
    constexpr int allRanges = 5;
    if (pass.purpose != DrawPurpose::Light || pass.reach != LightReach::ChosenLights) {
        return scene.textureDrawHooks[allRanges];
    }
    const auto slot = std::ranges::find(lights, pass.light->number) - lights.begin();
    return scene.textureDrawHooks[slot < 3 ? slot : allRanges];
}

} // namespace

bool DrawWorldObject(ScenePass& pass, SceneRecord& scene, int object) {
    const WorldObjectState& state = scene.worldStates[object];
    const bool isEffectLit = state.smoothing == 1;
    if (state.buffer == nullptr || !isEffectLit) {
        return false;
    }
    VertexBuffer* effect = EffectOfSurface(pass, SurfaceKind::World, state.shaderContexts.get());
    if (effect == nullptr) {
        return false;
    }
    DrawnSurface surface = SurfaceOf(pass, state, state.matrix);
    const bool isOutside = scene.worldObjects[object]->status == exteriorStatus;
    const Vec4& ambient = isOutside ? pass.scene.ambient : pass.scene.ambient2;
    surface.ambient = {ambient.x, ambient.y, ambient.z};
    SetCurrentDrawHook(pass.device, &HookOfLight(pass, scene, state.lights));
    DrawSurface(pass, *state.buffer, effect, surface);
    SetCurrentDrawHook(pass.device, nullptr);
    return true;
}

bool IsWaterSurface(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.worldObjects[object];
    return scene.reflectionMode && mesh.status == exteriorStatus && mesh.planeCount > 0;
}
