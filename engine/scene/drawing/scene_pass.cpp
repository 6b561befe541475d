#include "engine/scene/drawing/scene_pass.h"

#include <cmath>

#include "engine/math/directions.h"
#include "engine/render/drawing.h"
#include "engine/scene/drawing/shadow_maps.h"

namespace {

// The sun as a lamp, for effects that know no other light. Its rays are as good as parallel, and
// the second number of the range tells that its light doesn't weaken.
constexpr float sunDistance = 1e6f;
constexpr Vec4 sunRange = {4e6f, 3.99e6f, 1e-4f, 0};

constexpr float fadeStart = 0.7f;     // of a lamp's range
constexpr int leastAlpha = 16;        // of 255: what is more transparent doesn't hide anything
constexpr float largestFactor = 1e6f; // shaders may make NaN of infinities

float InverseOf(float value) {
    const float inverse = 1 / value;
    return std::isfinite(inverse) ? std::clamp(inverse, -largestFactor, largestFactor)
                                  : largestFactor;
}

Vec4 WithoutW(const Vec3& v) {
    return {v.x, v.y, v.z, 0};
}

Vec4 Repeated(float value) {
    return {value, value, value, 0};
}

void GiveLight(RenderDevice& device, EffectObject& effect, const PassLight& light,
               const DrawnSurface& surface) {
    const Vec3& centre = EffectCentre(device);
    const auto vector = [&effect](DeviceParameter parameter, const Vec4& value) {
        SetParameterVector(FindDeviceParameter(effect, parameter), value);
    };
    const bool isSun = light.kind == LightKind::Daylight;
    const Vec3 place = isSun ? light.direction * -sunDistance : light.position - centre;
    const Vec4 range = isSun ? sunRange
                             : Vec4{light.range, fadeStart * light.range,
                                    InverseOf(light.range - fadeStart * light.range), 0};
    vector(DeviceParameter::ShadowLight, WithoutW(place));
    vector(DeviceParameter::LightColor, WithoutW(light.color));
    vector(DeviceParameter::Attenuation, Repeated(isSun ? 1 : InverseOf(light.attenuation)));
    vector(DeviceParameter::LightRange, range);
    vector(DeviceParameter::LightRangeToo, range);
    vector(DeviceParameter::LightDirection, WithoutW(-light.direction));
    vector(DeviceParameter::LightVector,
           WithoutW(isSun ? -light.direction
                          : DirectionBetween(TranslationOf(surface.world) - centre, place)));
    vector(DeviceParameter::Falloff, Repeated(light.penumbra));
    vector(DeviceParameter::MapEye, WithoutW(light.mapEye - centre));
    if (light.kind == LightKind::SpotMap) {
        const float scale = InverseOf(light.scale);
        vector(DeviceParameter::Radius, {scale, -scale, 0, 0});
    }

    const bool readsMap = light.mapCount > 0;
    SetParameterMatrix(FindDeviceParameter(effect, DeviceParameter::SingleMapView),
                       readsMap ? FromEffectPlaces(device, light.mapViews[0])
                                : FromEffectPlaces(device, light.projector));
    for (int map = 0; map < 4; map++) {
        SetParameterMatrix(FindDeviceParameter(effect, DeviceParameter::MapView1, map),
                           FromEffectPlaces(device, light.mapViews[map]));
    }
}

void SetFaceGroups(const ScenePass& pass) {
    constexpr int choices[] = {0x41, 0x42, 0x43}, allButGlass = 0x4C;
    RenderDevice& device = pass.device;
    const bool marksAll = pass.purpose == DrawPurpose::ShadowMarks && pass.faces == FaceGroups::All;
    const bool withoutGlass = pass.purpose == DrawPurpose::ShadowMap || marksAll;
    SetRenderState(device, renderBlendGroups,
                   withoutGlass ? allButGlass : choices[static_cast<size_t>(pass.faces)]);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    if (pass.faces == FaceGroups::Transparent) {
        SetRenderState(device, renderAlphaTest, alphaTestOn);
        SetRenderState(device, renderAlphaTest, leastAlpha);
    }
}

// Behind glass there is more to come: light, fire, fog. Mirrors hide it.
bool IsGlassClear(const ScenePass& pass, const DrawnSurface& surface) {
    const bool isSeen =
        pass.purpose == DrawPurpose::Ambient || pass.purpose == DrawPurpose::ShadowMarks;
    return pass.purpose == DrawPurpose::ShadowMap || (isSeen && !surface.isMirror);
}

void SetMapTextures(RenderDevice& device, const PassLight& light) {
    if (light.mapCount > 0) {
        SetCurrentTexture(device, light.mapTexture);
    }
    if (light.kind == LightKind::SpotMap) {
        SetCurrentTexture2(device, light.texture);
    }
    if (light.mapCount == 4) {
        SetCurrentTexture2(device, light.mapTexture - 1);
        SetTextureStage(device, 2, light.mapTexture - 2);
        SetTextureStage(device, 3, light.mapTexture - 3);
    }
}

// The scene's objects stand where this duplicate of it shows them.
void LoadPlaces(SceneRecord& scene, const SecondaryScene& secondary) {
    if (scene.placedFor == &secondary) {
        return;
    }
    const auto load = [](const std::vector<ObjectFrame>& places, auto& states) {
        for (size_t i = 0; i < std::min(places.size(), states.size()); i++) {
            static_cast<ObjectFrame&>(states[i]) = places[i];
        }
    };
    load(secondary.placedWorld, scene.worldStates);
    load(secondary.placedAdded, scene.addedStates);
    scene.placedFor = &secondary;
}

} // namespace

// ---- Lights of the scene

Vec3 LampMulti(const ScenePass& pass, float range) {
    const Vec3& usual = pass.state.multiConstant;
    const SceneRecord& scene = pass.scene;
    if (scene.varsLights) {
        return {scene.varsLightsX, usual.y, scene.varsLightsZ};
    }
    // Depths end at 1, and what lies deeper would be dark.
    return {range * usual.x > 1 ? 1 / range : usual.x, usual.y, usual.z};
}

PassLight LightOfScene(const ScenePass& pass, int number) {
    if (number == daylightNumber) {
        return DaylightOfScene(pass);
    }
    const bool isOff = pass.isMirrored && !pass.scene.renderDrawLights;
    if (isOff || !IsSceneLight(pass.scene, number)) {
        return {.attenuation = -1};
    }
    const DeviceLight& light = pass.device.lights[number];
    return {.number = number,
            .position = light.position,
            .color = light.color,
            .attenuation = light.attenuation,
            .range = light.range,
            .penumbra = pass.scene.lights[number].interiorPenumbra,
            .multi = LampMulti(pass, light.range)};
}

SunMapReach ReachOfSunMap(const DrawingState& state, const SceneRecord& scene) {
    constexpr float usualView = 160, mostGrowth = 1024, halfOfSquare = 2.4f;
    const float view = Vec3Length(scene.target - scene.camera) / usualView;
    // In steps, or the edges would tremble while the camera comes nearer.
    const float growth =
        std::exp2(std::ceil(4 * std::log2(std::min(std::max(1.0f, view), mostGrowth))) / 4);
    // What is seen from afar may also stand far towards the sun.
    return {state.daylightDistance * growth * std::min(growth, halfOfSquare),
            state.shadowMappingWideLimit * growth};
}

PassLight DaylightOfScene(const ScenePass& pass) {
    // The map of the sun covers more than those of lamps, and less the farther it stands.
    const float depthScale = 0.013f / ReachOfSunMap(pass.state, pass.scene).distance;
    Vec3 direction = pass.scene.lightDirection;
    Vec3Normalize(direction);
    return {.number = daylightNumber,
            .kind = LightKind::Daylight,
            .direction = direction,
            .color = pass.scene.lightColor,
            .multi = {depthScale, 2048 * pass.state.multiConstant.y, depthScale / 256}};
}

PassLight MovingLight(const ScenePass& pass, int number, const Vec3& position, const Vec3& color,
                      float attenuation, float range) {
    SetLight(pass.device, number, position, color.x, color.y, color.z, attenuation, range);
    return {.number = number,
            .position = position,
            .color = color,
            .attenuation = attenuation,
            .range = range,
            .penumbraOfScripts = pass.state.penumbraOfScripts,
            .multi = LampMulti(pass, range)};
}

bool IsReached(const ScenePass& pass, const ObjectLights& lights, const Vec3& place, float radius) {
    const PassLight& light = *pass.light;
    const bool isCaster = DrawsCasters(pass);
    if (pass.reach == LightReach::ChosenLights) {
        return isCaster && !pass.scene.useStoredLights
                   ? lights[0] == light.number
                   : std::ranges::find(lights, light.number) != lights.end();
    }
    // Where its light is too weak to be seen, nothing needs to be drawn again.
    const float seen = pass.scene.lightDrawThreshold / light.attenuation;
    const float reach = isCaster || !(seen < light.range) ? light.range : seen;
    return light.kind == LightKind::Daylight || Vec3Length(place - light.position) < reach + radius;
}

// ---- The device

void SetPassStates(ScenePass& pass) {
    RenderDevice& device = pass.device;
    const bool isLight = pass.purpose == DrawPurpose::Light;
    SetRenderState(device, renderTarget, passRender);
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderDepth, depthLessOrEqual);
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepthBias, 0);
    SetFaceGroups(pass);
    SetRenderState(device, renderBumpOffset, normalMapOffset);
    if (isLight && pass.light->shadowTest == ShadowTest::Stencil) {
        SetRenderState(device, renderStencil, stencilEqualZero);
    } else if (pass.inMirrorStencil) {
        SetRenderState(device, renderStencil, stencilEqualOne);
    }
    if (isLight || pass.purpose == DrawPurpose::ShadowVolume) {
        SetRenderState(device, renderDepth, depthNoWrite);
    }
    if (pass.purpose == DrawPurpose::ShadowMarks) {
        SetRenderState(device, renderTarget, passStencil);
        SetRenderState(device, renderStencil, stencilSetOne);
    }
    if (isLight || pass.purpose == DrawPurpose::ShadowMarks) {
        SetMapTextures(device, *pass.light);
    }
    SetWinding(pass);
}

void ChooseFaces(ScenePass& pass, FaceGroups faces) {
    pass.faces = faces;
    SetFaceGroups(pass);
}

void SetWinding(ScenePass& pass, bool turnedRound) {
    SetRenderState(pass.device, renderCull, pass.isMirrored != turnedRound ? cullFront : cullBack);
}

namespace {

// Copies each saved field from the device, or back.
template <typename Saved, typename Copy>
void CopyDeviceFields(RenderDevice& device, Saved& saved, Copy copy) {
    copy(saved.renderStateCache, device.renderStateCache);
    copy(saved.drawStates, device.drawStates);
    copy(saved.bumpTextureOffset, device.bumpTextureOffset);
    copy(saved.displaceTextureOffset, device.displaceTextureOffset);
    copy(saved.horizonTextureOffset, device.horizonTextureOffset);
    copy(saved.lightingEnabled, device.lightingEnabled);
    copy(saved.specularEnabled, device.specularEnabled);
    copy(saved.alphaTestEnabled, device.alphaTestEnabled);
    copy(saved.multiTextureModeA, device.multiTextureModeA);
    copy(saved.multiTextureModeB, device.multiTextureModeB);
    copy(saved.alphaReference, device.alphaReference);

    copy(saved.currentTargetId, device.currentTargetId);
    copy(saved.viewport, device.viewport);
    copy(saved.activeViewport, device.activeViewport);
    copy(saved.scissor, device.scissor);
    copy(saved.activeScissor, device.activeScissor);
    copy(saved.clipRect, device.clipRect);

    copy(saved.viewMatrix, device.viewMatrix);
    copy(saved.worldMatrix, device.worldMatrix);
    copy(saved.projectionMatrix, device.projectionMatrix);
    copy(saved.reflectionMatrix, device.reflectionMatrix);
    copy(saved.viewportMatrix, device.viewportMatrix);
    copy(saved.effectView, device.effectView);
    copy(saved.effectWorld, device.effectWorld);
    copy(saved.effectProjection, device.effectProjection);
    copy(saved.projection2D, device.batch2D.projection2D);
    copy(saved.projectionWidth, device.projectionWidth);
    copy(saved.projectionHeight, device.projectionHeight);
    copy(saved.projectionDistance, device.projectionDistance);

    copy(saved.textureStages, device.selection.textureStages);
    copy(saved.bufferRedirect, device.selection.bufferRedirect);
    copy(saved.textureBase, device.textureBase);
}

void FlushQueued(RenderDevice& device) {
    Flush2DBatch(device);
    FlushLineBatch(device);
}

} // namespace

DeviceScope::DeviceScope(RenderDevice& device) : device(device) {
    FlushQueued(device);
    CopyDeviceFields(device, saved, [](auto& kept, const auto& current) { kept = current; });
}

DeviceScope::~DeviceScope() {
    FlushQueued(device);
    CopyDeviceFields(device, saved, [](const auto& kept, auto& current) { current = kept; });
    device.matricesVersion++;
    SetCurrentEffectBuffer(device, nullptr);
    SetCurrentVertexBuffer(device, nullptr);
    SetCurrentDrawHook(device, nullptr);
    SetCurrentRangeId(device, -1);
}

// ---- Drawing a buffer

DrawnSurface SurfaceOf(const ScenePass& pass, const SceneObjectState& object, const Mat4& world) {
    const Clone* clone = pass.clone;
    return {.world = world,
            .vsParams = clone != nullptr ? clone->vsParams : object.vsParams,
            .psParams = clone != nullptr ? clone->psParams : object.psParams};
}

namespace {

void DrawWithGlass(ScenePass& pass, VertexBuffer& buffer, VertexBuffer* effect,
                   const DrawnSurface& surface, ClearGlass glass) {
    RenderDevice& device = pass.device;
    GiveConstants(pass, effect != nullptr ? *effect : buffer, surface);
    const ScopedValue clearGlass(device.renderStateCache[cachedClearGlass],
                                 static_cast<int>(glass));
    SetCurrentEffectBuffer(device, effect);
    SetCurrentVertexBuffer(device, &buffer);
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
}

// The frame of a window hides what is behind it, its panes don't.
void DrawWithWindows(ScenePass& pass, VertexBuffer& buffer, VertexBuffer* effect,
                     const DrawnSurface& surface) {
    constexpr float frameAlpha = 0.5f;
    RenderDevice& device = pass.device;
    DrawWithGlass(pass, buffer, effect, surface, glassWithoutWindows);
    {
        const ScopedValue test(device.alphaTestEnabled, true);
        const ScopedValue reference(device.alphaReference, frameAlpha);
        DrawnSurface frame = surface;
        frame.leastAlpha = frameAlpha;
        DrawWithGlass(pass, buffer, effect, frame, windowFrames);
    }
    DrawWithGlass(pass, buffer, effect, surface, windowPanes);
}

} // namespace

void DrawSurface(ScenePass& pass, VertexBuffer& buffer, VertexBuffer* effect,
                 const DrawnSurface& surface) {
    if (pass.notes != nullptr) {
        NoteCaster(pass, buffer, effect, surface);
        return;
    }
    RenderDevice& device = pass.device;
    const VertexBuffer& shown = ShownBuffer(device.selection, buffer);
    if (pass.faces == FaceGroups::Transparent && !shown.hasTransparentRanges) {
        return;
    }
    if (pass.purpose == DrawPurpose::Light && pass.faces == FaceGroups::All && shown.drawFilterOn &&
        shown.hasTransparentRanges) { // the effect has to know which ones they are
        ScenePass part = pass;
        for (const FaceGroups faces : {FaceGroups::Opaque, FaceGroups::Transparent}) {
            ChooseFaces(part, faces);
            DrawSurface(part, buffer, effect, surface);
        }
        SetFaceGroups(pass);
        return;
    }
    SetWorldMatrix(device, surface.world);
    if (pass.light != nullptr && pass.light->probeTexture != noTexture) {
        const bool isBuiltIn = IsBuiltInEffect(pass.scene.effectSet, effect);
        SetCurrentTexture(device, isBuiltIn ? pass.light->mapTexture : pass.light->probeTexture);
    }
    const bool isClear = IsGlassClear(pass, surface);
    if (isClear && pass.purpose == DrawPurpose::Ambient && pass.faces != FaceGroups::Opaque &&
        HasWindows(device, shown)) {
        DrawWithWindows(pass, buffer, effect, surface);
    } else {
        DrawWithGlass(pass, buffer, effect, surface, isClear ? glassIsClear : glassHides);
    }
}

void GiveConstants(ScenePass& pass, VertexBuffer& buffer, const DrawnSurface& surface) {
    if (buffer.effect == nullptr) {
        return; // the device chooses one, and knows it
    }
    EffectObject& effect = *buffer.effect;
    const auto vector = [&effect](DeviceParameter parameter, const Vec4& value) {
        SetParameterVector(FindDeviceParameter(effect, parameter), value);
    };
    const auto matrix = [&effect](DeviceParameter parameter, const Mat4& value) {
        SetParameterMatrix(FindDeviceParameter(effect, parameter), value);
    };
    matrix(DeviceParameter::ViewProj, EffectViewProjection(pass.device));
    matrix(DeviceParameter::Reflection, MirrorOfEffects(pass.device, pass.device.reflectionMatrix));
    matrix(DeviceParameter::World, ToEffectPlaces(pass.device, surface.world));
    vector(DeviceParameter::ObjectVsParams, surface.vsParams);
    vector(DeviceParameter::ObjectPsParams, surface.psParams);
    vector(DeviceParameter::AmbientLight, WithoutW(surface.ambient));
    const bool isTransparent = pass.faces == FaceGroups::Transparent;
    vector(DeviceParameter::Overbright, {pass.scene.superRender ? 1.0f : 0.0f,
                                         isTransparent ? 1.0f : 0.0f, surface.leastAlpha, 0});
    vector(DeviceParameter::Interpolant, Repeated(surface.interpolant));
    const Vec3 camera = pass.scene.camera - EffectCentre(pass.device);
    vector(DeviceParameter::Camera, WithoutW(camera));
    vector(DeviceParameter::CameraPlace, WithoutW(camera));
    vector(DeviceParameter::Multi,
           WithoutW(pass.light != nullptr ? pass.light->multi : LampMulti(pass, 0)));
    if (pass.light != nullptr) {
        GiveLight(pass.device, effect, *pass.light, surface);
        if (pass.light->penumbraOfScripts >= 0 && !IsBuiltInEffect(pass.scene.effectSet, &buffer)) {
            vector(DeviceParameter::Falloff, Repeated(pass.light->penumbraOfScripts));
        }
    }
}

// ---- Scripts and other scenes

void RunHook(ScenePass& pass, SceneRecord& scene, const ScriptFunction* hook) {
    if (hook == nullptr || !pass.state.runScript) {
        return;
    }
    if (pass.notes != nullptr) {
        pass.notes->isUnknown = true;
        return;
    }
    SceneRecord** current = pass.state.currentScene;
    SceneRecord* previous = current != nullptr ? std::exchange(*current, &scene) : nullptr;
    pass.state.runScript(*hook);
    pass.state.scriptRunCount++;
    if (current != nullptr && *current == &scene) { // else the script chose another one
        *current = previous;
    }
}

SecondarySceneScope::SecondarySceneScope(ScenePass& pass, SecondaryScene& secondary,
                                         size_t likelyPlace)
    : pass(pass),
      secondary(&secondary),
      likelyPlace(likelyPlace),
      scene(secondary.scene),
      textures(pass.device.textures),
      lightmaps(pass.device.lightmaps) {
    if (secondary.textureTable != nullptr) {
        pass.device.textures = secondary.textureTable;
    }
    if (secondary.lightmapTable != nullptr) {
        pass.device.lightmaps = secondary.lightmapTable;
    }
    ApplySecondarySceneView(secondary);
    LoadPlaces(*scene, secondary);
}

SecondarySceneScope::~SecondarySceneScope() {
    pass.device.textures = textures;
    pass.device.lightmaps = lightmaps;
    if (IsRegistered(pass.scene, secondary, likelyPlace)) {
        StoreSecondarySceneView(*secondary);
    }
}

bool IsRegistered(const SceneRecord& scene, const SecondaryScene* secondary, size_t likelyPlace) {
    const std::vector<SecondaryScene*>& registered = scene.registeredSecondaryScenes;
    return (likelyPlace < registered.size() && registered[likelyPlace] == secondary) ||
           std::ranges::find(registered, secondary) != registered.end();
}
