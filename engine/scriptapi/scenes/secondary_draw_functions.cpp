// Drawing secondary scenes, and where they stand in the scene that draws them.

#include "engine/game/scene_render.h"
#include "engine/game/secondary_loading.h"
#include "engine/game/shared_objects.h"
#include "engine/scene/drawing/light_passes.h"
#include "engine/scene/drawing/scene_frame.h"
#include "engine/scene/drawing/shading_methods.h"
#include "engine/scriptapi/scenes/secondary_handlers.h"

namespace {

// ---- Draws

// The device has the scene's textures and lamps meanwhile. Its scripts may free it.
template <class Draw>
void DrawWithOwnData(const ScriptCall& call, const SecondaryScene& secondary, Draw draw) {
    const std::shared_ptr<SceneRecord> scene = secondary.scene;
    ScenePass ofMain(*call.session->drawing, *call.session->scenes->mainScene);
    // Each effect is built once, for all scenes.
    ofMain.method = std::max(std::ranges::max(ofMain.scene.shadersMethod),
                             std::ranges::max(scene->shadersMethod));
    EnsureEffects(ofMain);
    TakeEffectsOfMainScene(*call.session, *scene);
    const SceneTablesScope tables(DeviceOf(call), secondary);
    const SceneLightsScope lights(*call.session, *scene);
    const DeviceScope scope(DeviceOf(call));
    MatchSharedObjects(*scene);
    draw(*scene);
}

void Draw(ScriptCall& call, SecondaryScene& secondary) {
    DrawWithOwnData(call, secondary, [&](SceneRecord& scene) {
        const SceneRecord& main = *call.session->scenes->mainScene;
        const RenderDevice& device = DeviceOf(call);
        const int shadows = SessionShare<ViewSwitches>(call).shadowsEnabled;
        for (WorldObjectState& state : scene.worldStates) {
            state.inView = true;
        }
        DrawScene(*call.session->drawing, scene,
                  {.eye = main.camera,
                   .target = main.target,
                   .width = static_cast<float>(CurrentTargetWidth(device)),
                   .height = static_cast<float>(CurrentTargetHeight(device)),
                   .shadowsOn = shadows != 0,
                   .shadowSetting = shadows});
    });
}

// The arguments: scene, position, colour, [direction], attenuation, [range], [texture], shadows.
template <LightKind kind, bool hasRange>
void DrawLight(ScriptCall& call, SecondaryScene& secondary) {
    constexpr float usualRange = 12;
    const SceneRecord& main = *call.session->scenes->mainScene;
    if (call.session->drawing->plainViewTarget == DeviceOf(call).currentTargetId &&
        IsRegistered(main, &secondary, 0)) {
        return; // which doesn't show the scene
    }
    DrawWithOwnData(call, secondary, [&](SceneRecord& scene) {
        int next = kind == LightKind::Point ? 3 : 4;
        const float attenuation = call.Float(next++);
        const float range = hasRange ? call.Float(next++) : usualRange;
        ScenePass pass(*call.session->drawing, scene);
        PassLight light = MovingLight(pass, std::min(pass.device.lightCount, maximumSceneLights),
                                      call.Vector(1), call.Vector(2), attenuation, range);
        light.kind = kind;
        if (kind != LightKind::Point) {
            light.direction = call.Vector(3);
            Vec3Normalize(light.direction);
        }
        if (kind == LightKind::SpotMap) {
            light.texture = call.Int(next++);
            light.scale = range;
        }
        DrawLightPass(pass, light, {.castShadows = call.Int(next) != 0});
    });
}

// ---- Switches

int32_t SetDrawTime(ScriptCall& call) {
    if (SecondaryScene* secondary = SecondaryAt(call, 0)) {
        secondary->drawAfter = call.Int(1) == 1;
    }
    return 0;
}

void SetClipping(ScriptCall& call, SecondaryScene& secondary) {
    secondary.scene->clipping = call.Float(1);
}

template <bool SecondaryScene::*field>
void Switch(ScriptCall& call, SecondaryScene& secondary) {
    secondary.*field = call.Int(1) != 0;
}

void Virtualize(ScriptCall& call, SecondaryScene& secondary) {
    secondary.scene->virtualized = call.Int(1) != 0;
}

// ---- Places

template <Vec3 SecondarySceneView::*field>
void SetVector(ScriptCall& call, SecondaryScene& secondary) {
    secondary.savedView.*field = VectorFrom(call, 1);
}

template <Vec3 SecondarySceneView::*field>
void GetVector(ScriptCall& call, SecondaryScene& secondary) {
    call.SetVector(1, secondary.savedView.*field);
}

void GetMatrix(ScriptCall& call, SecondaryScene& secondary) {
    call.SetMatrix(1, secondary.savedView.placementMatrix);
}

template <Vec3 SceneView::*field>
int32_t GetCurrentVector(ScriptCall& call) {
    call.SetVector(0, CurrentScene(call).*field);
    return 0;
}

int32_t GetCurrentMatrix(ScriptCall& call) {
    call.SetMatrix(0, CurrentScene(call).placementMatrix);
    return 0;
}

constexpr auto translation = &SecondarySceneView::placementTranslation;
constexpr auto rotation = &SecondarySceneView::placementRotation;

constexpr ScriptHandler draws[] = {
    {"secondarySceneDraw", OfSecondary<Draw>},
    {"secondarySceneDrawLight", OfSecondary<DrawLight<LightKind::Point, false>>},
    {"secondarySceneDrawLightRange", OfSecondary<DrawLight<LightKind::Point, true>>},
    {"secondarySceneDrawSpotLight", OfSecondary<DrawLight<LightKind::Spot, false>>},
    {"secondarySceneDrawSpotLightRange", OfSecondary<DrawLight<LightKind::Spot, true>>},
    {"secondarySceneDrawSpotMap", OfSecondary<DrawLight<LightKind::SpotMap, false>>},
    {"secondarySceneDrawSpotMapRange", OfSecondary<DrawLight<LightKind::SpotMap, true>>},
};

constexpr ScriptHandler settings[] = {
    {"secondarySceneDrawTime", SetDrawTime},
    {"secondarySceneClipping", OfSecondary<SetClipping>},
    {"secondarySceneToggleLights", OfSecondary<Switch<&SecondaryScene::lightsOn>>},
    {"secondarySceneToggleFixedLights", OfSecondary<Switch<&SecondaryScene::fixedLightsOn>>},
    {"secondarySceneForceDynamicLights", OfSecondary<Switch<&SecondaryScene::forceDynamicLights>>},
    {"secondarySceneVirtualize", OfSecondary<Virtualize>},
    {"secondarySceneSetTranslation", OfSecondary<SetVector<translation>>},
    {"secondarySceneSetRotation", OfSecondary<SetVector<rotation>>},
    {"secondarySceneGetBaseTranslation", OfSecondary<GetVector<translation>>},
    {"secondarySceneGetBaseRotation", OfSecondary<GetVector<rotation>>},
    {"secondarySceneGetBaseMatrix", OfSecondary<GetMatrix>},
    {"secondarySceneGetActualBaseTranslation", GetCurrentVector<&SceneView::placementTranslation>},
    {"secondarySceneGetActualBaseRotation", GetCurrentVector<&SceneView::placementRotation>},
    {"secondarySceneGetActualBaseMatrix", GetCurrentMatrix},
};

} // namespace

void BindScenesSecondaryDrawFunctions(Session& session) {
    BindHandlers(session, draws, Gate::Device);
    BindHandlers(session, settings);
}
