#include "engine/scene/drawing/scene_frame.h"

#include <optional>

#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/drawing/glass_order.h"
#include "engine/scene/drawing/mirrors.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/shading_methods.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/room_lookups.h"

namespace {

constexpr int smallMaps = 2; // of shadowMapPrecision

// ---- The view

// Scripts of all scenes may ask for them.
void ShareView(SceneRecord& scene, const SceneFrame& frame) {
    scene.camera = frame.eye;
    scene.target = frame.target;
    for (SceneRecord* inside : FollowingScenes(scene)) {
        inside->camera = scene.camera;
        inside->target = scene.target;
        inside->viewMatrix = scene.viewMatrix;
        ShareShadersMethod(scene, *inside);
    }
}

void FindFrustum(SceneRecord& scene, const SceneFrame& frame) {
    const std::array<Vec2, 4> corners = {
        {{0, 0}, {frame.width, 0}, {frame.width, frame.height}, {0, frame.height}}};
    const int width = std::max(static_cast<int>(frame.width), 1);
    const int height = std::max(static_cast<int>(frame.height), 1);
    scene.frustumOrigin = frame.eye;
    for (size_t i = 0; i < corners.size(); i++) {
        Vec3 ray = RayThroughViewport(*scene.device, corners[i].x, corners[i].y, width, height);
        Vec3Normalize(ray);
        scene.frustumCornerRays[i] = frame.eye + ray * scene.zfarShadows;
    }
}

// ---- What is drawn

// Also those of scenes drawn inside this one. Their shadows stay.
void HideAddedObjects(SceneRecord& scene) {
    const auto hide = [](auto& frames) {
        for (ObjectFrame& frame : frames) {
            frame.inView = false;
        }
    };
    hide(scene.addedStates);
    for (SecondaryScene* secondary : scene.registeredSecondaryScenes) {
        hide(secondary->placedAdded);
    }
}

// A reflection in water leaves out what doesn't rise above it by the scene's waterEffectLevel.
void HideUnderWater(SceneRecord& scene) {
    const Vec4& plane = scene.reflectionPlaneEquation;
    if (scene.waterEffectLevel <= 0 || plane.y == 0) {
        return;
    }
    const float highest = -plane.w / plane.y - scene.waterEffectLevel; // +y is down
    const auto hide = [highest](const auto& meshes, auto& frames) {
        for (size_t i = 0; i < std::min(meshes.size(), frames.size()); i++) {
            ObjectFrame& frame = frames[i];
            frame.inView = frame.inView && frame.matrix[13] + meshes[i]->boxMin.y < highest;
        }
    };
    hide(scene.addedObjects, scene.addedStates);
    for (SecondaryScene* secondary : scene.registeredSecondaryScenes) {
        hide(secondary->scene->addedObjects, secondary->placedAdded);
        secondary->scene->placedFor = nullptr;
    }
}

// ---- Passes

// Mirrors are transparent faces: what they show is drawn before them.
void DrawInAmbientLight(ScenePass& pass, const SceneFrame& frame) {
    pass.state.drawingStage = DrawingStage::Ambient;
    ScenePass part = pass;
    part.purpose = DrawPurpose::Ambient;
    part.faces = FaceGroups::Opaque;
    SetPassStates(part);
    DrawSceneContents(part, {.clones = false});

    // Some are to be seen in front of all else.
    SetPassStates(part);
    DrawSceneContents(part, {.world = false, .figures = false, .points = false, .added = false});

    if (frame.mirrors && !pass.isMirrored) {
        DrawMirrors(pass, frame);
    }
    SetPassStates(pass);
}

bool IsLit(const SceneRecord& scene) {
    return scene.renderDrawDaylight || scene.renderDrawLights;
}

void DrawGlassObjects(ScenePass& pass) {
    SetPassStates(pass);
    DrawSceneContents(pass, {.world = false, .figures = false, .points = false, .onlyGlass = true});
}

// The lamps of scenes drawn inside this one light it, too.
void DrawLampsOfSecondaryScenes(ScenePass& pass) {
    if (pass.scene.isSecondaryScene) {
        return;
    }
    const std::vector<SecondaryScene*> registered = pass.scene.registeredSecondaryScenes;
    LightCandidates candidates(pass);
    for (size_t place = 0; place < registered.size(); place++) {
        const SecondaryScene* secondary = registered[place];
        // Scripts run for each lamp.
        for (int i = 0; IsRegistered(pass.scene, secondary, place) && secondary->fixedLightsOn &&
                        i < std::min(secondary->scene->lightCount, maximumSceneLights);
             i++) {
            const SceneLight& lamp = secondary->scene->lights[i];
            PassLight light =
                MovingLight(pass, pass.device.lightCount, lamp.fixed.position, lamp.fixed.color,
                            lamp.fixed.attenuation, lamp.fixed.range);
            light.penumbra = lamp.interiorPenumbra;
            light.penumbraOfScripts = -1;
            pass.state.drawingStage = DrawingStage::LightSecondary;
            DrawLightPass(pass, light, {});
        }
    }
}

// ---- Parts of a frame. Behind glass there is light, too: so the glass comes after it, and then
// gets its own.

void DrawOpaquePart(ScenePass& pass, const SceneFrame& frame) {
    DrawFlatAddedObjects(pass, false);
    DrawInAmbientLight(pass, frame);
    ScenePass part = pass;
    part.faces = FaceGroups::Opaque;
    if (IsLit(pass.scene)) {
        DrawFrameLights(part, frame.shadowsOn);
    }
    DrawLampsOfSecondaryScenes(part);
}

void DrawGlassInAmbientLight(ScenePass& pass) {
    pass.state.drawingStage = DrawingStage::Ambient;
    ScenePass part = pass;
    part.purpose = DrawPurpose::Ambient;
    SetPassStates(part);
    DrawSceneContents(part);
    SetPassStates(pass);
}

// Of lamps that move, which know nothing of the frame's choice for its shadows.
void DrawLampsOnGlass(ScenePass& pass, std::span<const DrawnLamp> lamps, int precision) {
    const ScopedValue usual(pass.scene.shadowMapPrecision, precision);
    LightCandidates candidates(pass);
    for (const DrawnLamp& lamp : lamps) {
        DrawLightPass(pass, lamp.light, lamp.options);
    }
}

void DrawTransparentPart(ScenePass& pass, const SceneFrame& frame, std::span<const DrawnLamp> lamps,
                         int precision) {
    const GlassOrder glass = FindGlass(pass);
    ScenePass part = pass;
    part.faces = FaceGroups::Transparent;
    part.clonesRest = true;
    part.glass = &glass;
    for (part.glassLayer = glass.layerCount - 1; part.glassLayer >= 0; part.glassLayer--) {
        if (!HasGlassInLayer(part)) {
            continue;
        }
        DrawGlassInAmbientLight(part);
        if (IsLit(pass.scene)) {
            DrawFrameLights(part, frame.shadowsOn);
        }
        DrawLampsOfSecondaryScenes(part);
        DrawLampsOnGlass(part, lamps, precision);
    }
    if (IsLit(pass.scene) && !pass.isMirrored) {
        DrawGlassObjects(pass);
    }
}

// What holds on the device and in the scene while it is drawn.
class FrameScope {
public:
    FrameScope(SceneRecord& scene, const SceneFrame& frame)
        : device(*scene.device),
          method(scene.shadersMethod[0],
                 scene.drawMethodStatic >= 0 ? scene.drawMethodStatic : scene.shadersMethod[0]),
          precision(scene.shadowMapPrecision,
                    frame.forceDegradedShadows ? smallMaps : scene.shadowMapPrecision) {
        scene.device->textureBase = scene.textureSlotBase;
        SetAmbientColor(*scene.device, scene.ambient.x, scene.ambient.y, scene.ambient.z);
    }

private:
    DeviceScope device;
    ScopedValue<int> method, precision;
};

} // namespace

void PlaceContents(ScenePass& pass, const Viewpoint& view) {
    SceneRecord& scene = pass.scene;
    const ManyRoomLookups lookups(scene);
    UpdateObjectVisibility(scene, view);
    PlaceSecondaryScenes(pass, view);
    if (!scene.shadowDrawOption) {
        HideAddedObjects(scene);
    }
    ForEachDrawnScene(
        pass, [&view](SceneRecord& drawn, const SecondaryScene*) { PlaceClones(drawn, view); });
}

void DrawScene(DrawingState& state, SceneRecord& scene, const SceneFrame& frame) {
    if (scene.device == nullptr) {
        return;
    }
    RenderDevice& device = *scene.device;
    ShareView(scene, frame);
    FindFrustum(scene, frame);

    const int precision = scene.shadowMapPrecision;
    std::optional<FrameScope> scope(std::in_place, scene, frame);
    scene.useStoredLights = frame.shadowSetting > 1 && device.lightCount > 0;
    scene.currentCloneCull = 0;
    scene.drawingCloneShadows = false;

    ScenePass pass(state, scene);
    pass.method = scene.shadersMethod[0];
    pass.inMirrorStencil = pass.isMirrored && !scene.reflectionMode && !scene.reflectionPlaneSet;
    pass.daylightInAmbient = !frame.shadowsOn && scene.renderDrawDaylight;
    ComputeVisibleLights(scene);
    if (pass.method < 0 || pass.method >= static_cast<int>(shadingMethods.size())) {
        scope.reset(); // scripts choose such a method for scenes that aren't to be seen
        if (frame.drawBeforeGlass) {
            frame.drawBeforeGlass();
        }
        return;
    }
    EnsureEffects(pass);
    if (pass.isMirrored) {
        PlaceContents(pass, MirroredViewpoint(scene, device.reflectionMatrix));
        HideUnderWater(scene);
    } else {
        PlaceContents(pass, scene);
    }

    DrawOpaquePart(pass, frame);
    std::vector<DrawnLamp> lamps;
    if (frame.drawBeforeGlass) {
        scope.reset();
        lamps = frame.drawBeforeGlass();
        scope.emplace(scene, frame);
    }
    DrawTransparentPart(pass, frame, lamps, precision);
}
