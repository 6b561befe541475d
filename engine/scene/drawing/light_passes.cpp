#include "engine/scene/drawing/light_passes.h"

#include <cassert>

#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/drawing/glass_order.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/script_shaders.h"
#include "engine/scene/drawing/shading_methods.h"
#include "engine/scene/drawing/shadow_building.h"

namespace {

// ---- Which lights there are

struct FrameLight {
    int number = -1;
    int place = 0; // among the three of each object: the best that it has
};

// The places of daylight and of all lamps. Objects without the light leave theirs at noPlace.
constexpr int noPlace = 3;
using LightPlaces = std::array<int, deviceLightCount + 1>;

void NoteLights(const ObjectLights& lights, LightPlaces& places) {
    for (int place = 0; place < noPlace; place++) {
        const int light = lights[place];
        if (light == daylightNumber || (light >= 0 && light < deviceLightCount)) {
            int& best = places[light == daylightNumber ? 0 : light + 1];
            best = std::min(best, place);
        }
    }
}

template <typename Frame>
void NoteLightsInView(const std::vector<Frame>& frames, LightPlaces& places) {
    for (const ObjectFrame& frame : frames) {
        if (frame.inView) {
            NoteLights(frame.lights, places);
        }
    }
}

void NoteLightsOfClones(const SceneRecord& scene, LightPlaces& places) {
    for (const Clone& clone : scene.clones) {
        if (clone.source >= 0 && clone.visible) {
            NoteLights(clone.lights, places);
        }
    }
}

// Calls use(lights, ball) for what has transparent faces in the pass's layer.
template <typename Use>
void ForEachGlassPiece(const ScenePass& pass, Use use) {
    assert(pass.glass != nullptr);
    const SceneRecord& scene = pass.scene;
    for (const GlassPiece& piece : pass.glass->pieces) {
        const int i = piece.number;
        if (piece.layer != pass.glassLayer) {
            continue;
        }
        if (piece.table == SceneTable::World && IsWorldObject(scene, i)) {
            const WorldObjectState& state = scene.worldStates[i];
            use(state.lights, BallOfObject(scene, {false, i}, state.matrix));
        } else if (piece.table == SceneTable::Added && IsAddedObject(scene, i)) {
            const AddedObjectState& state = scene.addedStates[i];
            use(state.lights, BallOfObject(scene, {true, i}, state.matrix));
        } else if (piece.table == SceneTable::Clones && i < std::ssize(scene.clones)) {
            const Clone& clone = scene.clones[i];
            use(clone.lights, SourceOfClone(scene, clone) != nullptr
                                  ? BallOfClone(scene, clone, clone.matrix)
                                  : PosedBall{TranslationOf(clone.matrix)});
        }
    }
}

// Few things are transparent, and each light needs its shadows anew.
void LeaveOutLightsOfOpaqueFaces(const ScenePass& pass, LightPlaces& places) {
    LightPlaces drawn;
    drawn.fill(noPlace);
    ForEachGlassPiece(pass, [&drawn](const ObjectLights& lights, const PosedBall&) {
        NoteLights(lights, drawn);
    });
    for (size_t i = 0; i < places.size(); i++) {
        places[i] = drawn[i] == noPlace ? noPlace : places[i];
    }
}

// Of a scene inside another one, only figures and added objects are drawn.
bool HasGlassInside(const ScenePass& pass, const SceneRecord& scene) {
    const auto hasGlass = [&pass](const SceneObjectState& state) {
        return state.buffer != nullptr && HasDrawnFaces(pass, *state.buffer);
    };
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const bool isFigure =
            scene.worldSkeletons[i] != nullptr || !scene.worldObjects[i]->keys.empty();
        if (isFigure && hasGlass(scene.worldStates[i])) {
            return true;
        }
    }
    return std::ranges::any_of(scene.addedStates, hasGlass);
}

// These scenes may be drawn in several places, so all their glass counts.
bool HasGlassInScenesInside(const ScenePass& pass) {
    return pass.glassLayer == 0 &&
           std::ranges::any_of(
               pass.scene.registeredSecondaryScenes, [&pass](const SecondaryScene* inside) {
                   return inside->scene != nullptr && HasGlassInside(pass, *inside->scene);
               });
}

// Whether the light of a lamp that moves does.
bool ReachesGlass(const ScenePass& pass) {
    bool isReached = HasGlassInScenesInside(pass);
    ForEachGlassPiece(pass, [&](const ObjectLights& lights, const PosedBall& ball) {
        isReached = isReached || IsReached(pass, lights, ball.centre, ball.radius);
    });
    return isReached;
}

bool IsOn(const ScenePass& pass, int light) {
    const SceneRecord& scene = pass.scene;
    return light == daylightNumber ? scene.renderDrawDaylight
                                   : scene.renderDrawLights && IsSceneLight(scene, light);
}

bool ThrowsShadows(const ScenePass& pass, const FrameLight& light) {
    return light.place < ShadingMethodOf(pass).shadowedLights &&
           (light.number == daylightNumber || pass.device.lights[light.number].shadowSetting != 0);
}

// Of all that is in view. The lights that are some object's best one come last: where shadows on
// baked light overlap, theirs count.
std::vector<FrameLight> FindLightsInView(const ScenePass& pass) {
    const SceneRecord& scene = pass.scene;
    LightPlaces places;
    places.fill(noPlace);
    NoteLightsInView(scene.worldStates, places);
    NoteLightsInView(scene.addedStates, places);
    NoteLightsOfClones(scene, places);
    if (!scene.isSecondaryScene) {
        for (const SecondaryScene* secondary : scene.registeredSecondaryScenes) {
            NoteLightsInView(secondary->placedWorld, places);
            NoteLightsInView(secondary->placedAdded, places);
            NoteLightsOfClones(*secondary->scene, places);
        }
    }
    if (pass.faces == FaceGroups::Transparent && !HasGlassInScenesInside(pass)) {
        LeaveOutLightsOfOpaqueFaces(pass, places);
    }
    if (pass.daylightInAmbient) {
        places[0] = noPlace;
    }
    std::vector<FrameLight> lights;
    for (int i = 0; i <= deviceLightCount; i++) {
        const int number = i == 0 ? daylightNumber : i - 1;
        if (places[i] != noPlace && IsOn(pass, number)) {
            lights.push_back({number, places[i]});
        }
    }
    std::ranges::stable_sort(lights, std::ranges::greater(), &FrameLight::place);
    return lights;
}

// ---- One of them

// Scripts may have changed the light or deleted it.
void ReadAgain(const ScenePass& pass, PassLight& light) {
    const PassLight now = LightOfScene(pass, light.number);
    light.position = now.position;
    light.direction = now.direction;
    light.color = now.color;
    light.attenuation = now.attenuation;
    light.range = now.range;
    light.penumbra = now.penumbra;
}

enum class LightDraw : uint8_t {
    WithShadows,
    WithoutShadows,
    OnlyScript // nothing in view waits for this light, but a script may draw in it
};

const ScriptFunction* HookBefore(const SceneRecord& scene, int number) {
    return number == daylightNumber ? scene.preShaderExterior : scene.preShaderLighting;
}

// False: it doesn't exist, or was to be drawn with its shadows and has none.
bool DrawFrameLight(ScenePass& pass, int number, LightDraw draw) {
    const bool hasShadows = draw == LightDraw::WithShadows;
    PassLight light = LightOfScene(pass, number);
    if (light.attenuation < 0 || (hasShadows && !BuildShadows(pass, light))) {
        return false;
    }
    SceneRecord& scene = pass.scene;
    const bool isSun = light.kind == LightKind::Daylight;
    ScenePass lit = pass;
    lit.purpose = DrawPurpose::Light;
    lit.reach = LightReach::ChosenLights;
    lit.light = &light;
    // Scripts run once, with what is opaque.
    const bool runsScripts = pass.faces != FaceGroups::Transparent;
    const auto runHook = [&](const ScriptFunction* hook) {
        if (!runsScripts) {
            return;
        }
        scene.preShaderInfo = {
            .light = number, .shadowing = hasShadows, .details = 0, .type = isSun ? 0 : 1};
        pass.state.drawingStage = isSun ? DrawingStage::DayLight : DrawingStage::Light;
        SetPassStates(lit);
        RunHook(lit, scene, hook);
    };
    UpdateScriptShaders(lit);
    runHook(HookBefore(scene, number));
    ReadAgain(pass, light);
    if (light.attenuation < 0 || draw == LightDraw::OnlyScript) {
        return true;
    }
    SetPassStates(lit);
    DrawSceneContents(lit, {.runsHooks = hasShadows && runsScripts});
    if (hasShadows) {
        runHook(isSun ? scene.afterShaderExterior : scene.afterShaderLighting);
    }
    return true;
}

} // namespace

bool HasGlassInLayer(const ScenePass& pass) {
    bool isAny = HasGlassInScenesInside(pass);
    ForEachGlassPiece(pass, [&isAny](const ObjectLights&, const PosedBall&) { isAny = true; });
    return isAny;
}

void DrawLightPass(ScenePass& pass, PassLight light, const LightPassOptions& options) {
    if (light.attenuation < 0) {
        return;
    }
    const DeviceScope scope(pass.device);
    DrawingState& state = pass.state;
    const SceneRecord& scene = pass.scene;
    ScenePass lit = pass;
    lit.purpose = DrawPurpose::Light;
    lit.reach = LightReach::Distance;
    lit.light = &light;
    const bool isOnGlass = pass.faces == FaceGroups::Transparent;
    if (isOnGlass && !ReachesGlass(lit)) {
        return;
    }
    lit.method = scene.drawMethodDynamic >= 0 ? scene.drawMethodDynamic : scene.shadersMethod[2];
    EnsureEffects(lit);

    if (light.kind == LightKind::Spot || light.kind == LightKind::SpotMap) {
        const bool isSpot = light.kind == LightKind::Spot;
        state.drawingStage = isSpot ? DrawingStage::Spot : DrawingStage::SpotMap;
    }
    if (light.kind == LightKind::SpotMap) {
        light.projector = ProjectorOf(lit, light);
    }
    const bool hasShadows = options.castShadows && !pass.isMirrored &&
                            BuildShadows(lit, light, {.mapClass = options.mapClass});
    if (!pass.isMirrored && !isOnGlass) {
        state.lightPassCount++;
        state.lightShadowPassCount += hasShadows;
    }
    UpdateScriptShaders(lit);
    SetPassStates(lit);
    DrawSceneContents(lit, {.figures = options.clones,
                            .clones = options.clones,
                            .secondaryScenes = options.secondaryScenes,
                            .connectedOnly = options.connectedOnly});
}

void DrawFrameLights(ScenePass& pass, bool shadowsOn) {
    const bool isShadowed = shadowsOn && !pass.isMirrored;
    LightCandidates candidates(pass);
    // Of the sun, and then of the lamps by their numbers, as scripts know them.
    std::array<LightDraw, deviceLightCount + 1> draws;
    draws.fill(LightDraw::OnlyScript);
    for (const FrameLight& light : FindLightsInView(pass)) {
        const bool isDrawn = isShadowed && ThrowsShadows(pass, light) &&
                             DrawFrameLight(pass, light.number, LightDraw::WithShadows);
        draws[light.number == daylightNumber ? 0 : light.number + 1] =
            isDrawn ? LightDraw::WithShadows : LightDraw::WithoutShadows;
    }
    for (int i = 0; i <= std::min(pass.device.lightCount, deviceLightCount); i++) {
        const int number = i == 0 ? daylightNumber : i - 1;
        const bool isLeft =
            draws[i] == LightDraw::WithoutShadows ||
            (draws[i] == LightDraw::OnlyScript && HookBefore(pass.scene, number) != nullptr);
        if (isLeft && IsOn(pass, number)) {
            DrawFrameLight(pass, number, draws[i]);
        }
    }
    SetPassStates(pass);
}
