#include "engine/render/automatic_effects.h"

#include <algorithm>
#include <cmath>

#include "engine/render/builtin_textures.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/render_device.h"
#include "engine/render/textures.h"

namespace {

using enum DeviceParameter;

constexpr size_t lightsPerDraw = 8;
constexpr size_t lightCandidates = 64;
constexpr float usualPower = 20;
constexpr float directionalLightDistance = 100;
constexpr float unusedLightDistance = 1e6f;

// ---- Setting the effect's parameters

EffectParameterHandle* Parameter(VertexBuffer& effect, DeviceParameter parameter, int next = 0) {
    return effect.effect == nullptr ? nullptr
                                    : FindDeviceParameter(*effect.effect, parameter, next);
}

void SetVector(VertexBuffer& effect, DeviceParameter parameter, const Vec3& value, float w = 0) {
    SetParameterVector(Parameter(effect, parameter), {value.x, value.y, value.z, w});
}

void SetFloat(VertexBuffer& effect, DeviceParameter parameter, float value) {
    SetVector(effect, parameter, {value, value, value});
}

// A place in the world.
void SetPlace(RenderDevice& device, VertexBuffer& effect, DeviceParameter parameter,
              const Vec3& place, int next = 0) {
    const Vec3 seen = place - EffectCentre(device);
    SetParameterVector(Parameter(effect, parameter, next), {seen.x, seen.y, seen.z, 0});
}

void SetWorldAndView(RenderDevice& device, VertexBuffer& effect) {
    SetParameterMatrix(Parameter(effect, World), ToEffectPlaces(device, device.effectWorld));
    SetParameterMatrix(Parameter(effect, ViewProj), EffectViewProjection(device));
}

void SetModel(RenderDevice& device, VertexBuffer& effect) {
    if (EffectParameterHandle* parameter = Parameter(effect, Model)) {
        SetParameterMatrix(parameter, PlaceInPicture(device, device.effectWorld));
    }
}

// A texture of the table or a render target; none where there is none, so that no draw shows what
// the one before had.
void SetTexture(const RenderDevice& device, EffectParameterHandle* parameter, int texture) {
    if (texture < 0) {
        SetParameterTexture(parameter, RenderTargetTexture(device, texture));
    } else {
        const TextureSlot* slot = GetTextureSlot(*device.textures, texture);
        SetParameterTexture(parameter, slot != nullptr ? slot->texture : nullptr);
    }
}

void SetStageTexture(const RenderDevice& device, VertexBuffer& effect, DeviceParameter parameter,
                     int stage) {
    SetTexture(device, Parameter(effect, parameter), device.selection.textureStages[stage]);
}

float PowerOf(const RenderDevice& device, int texture) {
    const TextureSlot* slot = GetTextureSlot(*device.textures, texture);
    return slot != nullptr && slot->material != nullptr ? static_cast<float>(slot->material->power)
                                                        : usualPower;
}

const DeviceLight* LightAt(const RenderDevice& device, int light) {
    return light >= 0 && light < deviceLightCount ? &device.lights[light] : nullptr;
}

bool IsStencilPass(const RenderDevice& device) {
    return GetRenderState(device, cachedPass) == passStencil;
}

// ---- The effects

VertexBuffer& PrepareBump(RenderDevice& device, const VertexBuffer& buffer, bool isDisplaced) {
    const bool isStencil = IsStencilPass(device);
    DeviceEffect choice = isDisplaced ? DeviceEffect::BumpDisplace : DeviceEffect::BumpAnimated;
    if (isStencil) {
        choice = isDisplaced ? DeviceEffect::BumpDisplaceStencil : DeviceEffect::BumpStencil;
    } else if (!isDisplaced && GetRenderState(device, cachedBumpAnimation) == 0) {
        choice = DeviceEffect::Bump;
    }
    VertexBuffer& effect = EnsureBuiltinEffect(device, choice);
    SetWorldAndView(device, effect);
    if (isDisplaced) {
        SetPlace(device, effect, Eye, EyeOfView(device.effectView));
    }
    for (int i = 0; i < 3; i++) {
        const DeviceLight* light = LightAt(device, buffer.vecVarIndex[i]);
        SetPlace(device, effect, BumpLight1, light != nullptr ? light->position : Vec3(), i);
        SetParameterVector(Parameter(effect, BumpValue1, i), {});
    }
    return effect;
}

// From the light to the point, of unit length.
Vec3 DirectionFromLight(const RenderDevice& device, int light, const Vec3& point) {
    Vec3 direction;
    if (light >= 0) {
        direction = point - device.lights[light].position;
        Vec3Normalize(direction);
    }
    return direction;
}

VertexBuffer& PrepareEnvironmentMap(RenderDevice& device, VertexBuffer& buffer) {
    const int variant = GetRenderState(device, cachedEnvironmentMap);
    const bool isMorph = buffer.flags & bufferMorph;
    const DeviceEffect choices[2][2] = {
        {DeviceEffect::Environment1, DeviceEffect::Environment1Morph},
        {DeviceEffect::Environment2, DeviceEffect::Environment2Morph}};
    VertexBuffer& effect = EnsureBuiltinEffect(device, choices[variant == 1][isMorph]);

    const Vec3 position = TranslationOf(device.effectWorld);
    Vec3 direction = position - buffer.centre;
    Vec3Normalize(direction);
    if (variant == 1) {
        const int first = NearestLight(device, position);
        const int second = NearestLightExcept(device, first, position);
        SetVector(effect, LightVector, DirectionFromLight(device, first, position));
        SetVector(effect, LightVector2, DirectionFromLight(device, second, position));
        SetVector(effect, Ambient, device.ambientColor);
    } else {
        SetVector(effect, LightVector, direction);
    }
    buffer.lightDirection = -direction;
    Mat4 lightMatrix;
    Mat4LookAlong(lightMatrix, {}, buffer.lightDirection, 0);
    SetParameterMatrix(Parameter(effect, LightMatrix), lightMatrix);
    SetFloat(effect, Interpolant, buffer.interpolant);
    SetWorldAndView(device, effect);
    SetPlace(device, effect, Camera, EyeOfView(device.effectView));
    SetVector(effect, FactorMap, {1, 1, 0});

    if (buffer.drawFilterOn) {
        if (GetRenderState(device, cachedEnvironmentStages) != 0) {
            SetStageTexture(device, effect, Env, 0);
        }
    } else {
        SetStageTexture(device, effect, Tex, variant == 0 ? 0 : 1);
        SetStageTexture(device, effect, Env, variant == 0 ? 1 : 0);
    }
    return effect;
}

struct LightCandidate {
    int light = -1; // none
    float distance = 0;
};

// The lights that light an object at this place: the first ones are the nearest, in their order.
std::array<LightCandidate, lightCandidates> NearestLights(const RenderDevice& device,
                                                          const Vec3& place) {
    std::array<LightCandidate, lightCandidates> candidates;
    const size_t count = std::min(device.activeLights.size(), candidates.size());
    for (size_t i = 0; i < count; i++) {
        const int number = device.activeLights[i];
        const DeviceLight& light = device.lights[number];
        candidates[i] = {number, light.directional ? Vec3Length(light.position)
                                                   : Vec3Length(light.position - place)};
    }
    // This order among equally near lights is part of how scenes look.
    for (size_t i = 0; i < std::min(count, lightsPerDraw); i++) {
        for (size_t j = i + 1; j < count; j++) {
            if (candidates[j].distance < candidates[i].distance) {
                std::swap(candidates[i], candidates[j]);
            }
        }
    }
    return candidates;
}

void SetLights(RenderDevice& device, VertexBuffer& effect) {
    const Vec3 place = TranslationOf(device.worldMatrix);
    const std::array<LightCandidate, lightCandidates> nearest = NearestLights(device, place);
    for (size_t i = 0; i < lightsPerDraw; i++) {
        Vec3 position = place - Vec3{0, unusedLightDistance, 0}; // where no vertex stands
        Vec4 color;
        if (nearest[i].light >= 0) {
            const DeviceLight& light = device.lights[nearest[i].light];
            position = light.directional ? place - light.position * directionalLightDistance
                                         : light.position;
            color = {light.color.x, light.color.y, light.color.z, 1};
        }
        const int next = static_cast<int>(i);
        SetPlace(device, effect, Light1, position, next);
        SetParameterVector(Parameter(effect, Color1, next), color);
    }
}

VertexBuffer& PrepareLit(RenderDevice& device, const VertexBuffer& buffer) {
    const bool isMorph = buffer.flags & bufferMorph;
    const DeviceEffect choices[2][2][2] = {
        {{DeviceEffect::Lit, DeviceEffect::LitAlphaTest},
         {DeviceEffect::LitMorph, DeviceEffect::LitMorphAlphaTest}},
        {{DeviceEffect::LitSpecular, DeviceEffect::LitSpecularAlphaTest},
         {DeviceEffect::LitSpecularMorph, DeviceEffect::LitSpecularMorphAlphaTest}}};
    VertexBuffer& effect = EnsureBuiltinEffect(
        device, choices[device.specularEnabled][isMorph][device.alphaTestEnabled]);
    SetWorldAndView(device, effect);
    SetLights(device, effect);
    SetVector(effect, Ambient, device.ambientColor);
    SetFloat(effect, Interpolant, buffer.interpolant);
    SetFloat(effect, Alpha, device.alphaReference);
    if (device.specularEnabled) {
        SetPlace(device, effect, Camera, EyeOfView(device.viewMatrix));
    }
    if (!buffer.drawFilterOn) {
        SetStageTexture(device, effect, Tex, 0);
        SetFloat(effect, Power, PowerOf(device, device.selection.textureStages[0]));
    }
    return effect;
}

// Stage 0 or 1, or the lightmap that takes its place.
void SetStageOrLightmap(const RenderDevice& device, VertexBuffer& effect, DeviceParameter parameter,
                        int stage, int lightmap) {
    if (lightmap >= 0) {
        BindLightmap(device, Parameter(effect, parameter), lightmap);
    } else {
        SetStageTexture(device, effect, parameter, stage);
    }
}

VertexBuffer& PrepareTwoTextures(RenderDevice& device, const VertexBuffer& buffer) {
    const DeviceEffect choices[2][2][2] = {
        {{DeviceEffect::Multi00, DeviceEffect::Multi00AlphaTest},
         {DeviceEffect::Multi01, DeviceEffect::Multi01AlphaTest}},
        {{DeviceEffect::Multi10, DeviceEffect::Multi10AlphaTest},
         {DeviceEffect::Multi11, DeviceEffect::Multi11AlphaTest}}};
    VertexBuffer& effect = EnsureBuiltinEffect(
        device,
        choices[device.multiTextureModeA][device.multiTextureModeB][device.alphaTestEnabled]);
    if (!buffer.drawFilterOn) {
        SetStageOrLightmap(device, effect, Tex1, 0, device.selection.stageLightmap0);
        SetStageOrLightmap(device, effect, Tex2, 1, device.selection.stageLightmap1);
    }
    SetModel(device, effect);
    SetFloat(effect, Alpha, device.alphaReference);
    return effect;
}

VertexBuffer& PrepareDiffuse(RenderDevice& device, const VertexBuffer& buffer) {
    VertexBuffer& effect = EnsureBuiltinEffect(
        device, device.alphaTestEnabled ? DeviceEffect::DiffuseAlphaTest : DeviceEffect::Diffuse);
    if (!buffer.drawFilterOn) {
        SetStageTexture(device, effect, Tex, 0);
    }
    SetWorldAndView(device, effect);
    SetFloat(effect, Alpha, device.alphaReference);
    return effect;
}

VertexBuffer& PrepareShadowVolume(RenderDevice& device, const VertexBuffer& buffer) {
    const bool isMorph = buffer.flags & bufferMorph;
    const bool isAlternative = GetRenderState(device, cachedShadowVolumes) == 0;
    const DeviceEffect choices[2][2] = {
        {DeviceEffect::StencilSimple, DeviceEffect::StencilSimpleMorph},
        {DeviceEffect::StencilAlternative, DeviceEffect::StencilAlternativeMorph}};
    VertexBuffer& effect = EnsureBuiltinEffect(device, choices[isAlternative][isMorph]);

    const DeviceLight* light = LightAt(device, buffer.lightIndex);
    GiveShadowVolumeConstants(device, effect, light != nullptr ? light->position : Vec3(),
                              buffer.extrusion);
    SetParameterMatrix(Parameter(effect, World), ToEffectPlaces(device, device.worldMatrix));
    SetParameterMatrix(Parameter(effect, ViewProj), EffectViewProjection(device));
    SetFloat(effect, Interpolant, buffer.interpolant);
    return effect;
}

// ---- Textures of ranges

int FaceTexture(const RenderDevice& device, const RangeTextures& range) {
    return FaceTexture(device, range.texture, device.textureBase);
}

// One of the maps that belong to the face's texture, or a flat one, without which baked light would
// be black.
int FaceMap(const RenderDevice& device, const RangeTextures& range, int offset, int flatMap) {
    const int map = range.texture + offset;
    const bool isMissing = range.texture >= firstProgramTexture || !TextureExists(device, map);
    return isMissing ? flatMap : map;
}

int Choose(const RenderDevice& device, int kind, const RangeTextures& range, int otherwise) {
    const RenderCallback& callback = device.selection.textureCallbacks[kind + 1];
    return callback ? callback(range) : otherwise;
}

void BindBumpTextures(const RenderDevice& device, VertexBuffer& effect, const RangeTextures& range,
                      bool isDisplaced) {
    const auto texture = [&](DeviceParameter parameter, int kind, int number) {
        SetTexture(device, Parameter(effect, parameter), Choose(device, kind, range, number));
    };
    const auto lightmap = [&](DeviceParameter parameter, int kind, int page) {
        BindLightmap(device, Parameter(effect, parameter), Choose(device, kind, range, page));
    };
    lightmap(BumpLightmap, 0, range.lightmap);
    texture(BumpTexture, 1, FaceTexture(device, range));
    lightmap(BumpVectors, 2, range.vectors);
    texture(BumpMap, 3, FaceMap(device, range, device.bumpTextureOffset, flatReliefTexture));
    if (isDisplaced) {
        texture(BumpDisplace, 4,
                FaceMap(device, range, device.displaceTextureOffset, flatReliefTexture));
        texture(BumpHorizon, 5, FaceMap(device, range, device.horizonTextureOffset, whiteTexture));
    }
}

void BindTwoTextures(const RenderDevice& device, const VertexBuffer& buffer, VertexBuffer& effect,
                     const RangeTextures& range) {
    const auto texture = [&](DeviceParameter parameter, int kind, int otherwise) {
        SetTexture(device, Parameter(effect, parameter), Choose(device, kind, range, otherwise));
    };
    const int first = FaceTexture(device, range);
    if (buffer.flags & bufferEnvironmentMap) {
        texture(Tex, 1, first);
        if (GetRenderState(device, cachedEnvironmentStages) == 0) {
            texture(Env, 0, range.texture2);
        }
    } else if (buffer.format.code == 6) {
        BindLightmap(device, Parameter(effect, Tex1), Choose(device, 0, range, range.lightmap));
        texture(Tex2, 1, first);
    } else {
        texture(Tex1, 0, first);
        texture(Tex2, 1, range.texture2);
    }
}

// The parameters that SetEffectTextureName named; a draw hook sees to the range's own textures.
void BindNamedTextures(const RenderDevice& device, const VertexBuffer& effect,
                       const RangeTextures& range, bool hasHook) {
    const std::array<EffectParameterHandle*, textureNameSlots>& parameters = effect.textureParams;
    BindLightmap(device, parameters[3], range.lightmap);
    BindLightmap(device, parameters[4], range.vectors);
    for (int stage = 0; stage < textureStageCount; stage++) {
        if (parameters[6 + stage] != nullptr) {
            SetTexture(device, parameters[6 + stage], device.selection.textureStages[stage]);
        }
    }
    if (hasHook) {
        return;
    }
    const int texture = range.texture + device.textureBase;
    const int bump = range.texture + device.bumpTextureOffset;
    const std::pair<int, int> slots[] = {{1, FaceTexture(device, range)},
                                         {2, range.texture2},
                                         {5, bump},
                                         {14, texture + 1},
                                         {15, bump + 1},
                                         {16, range.texture + device.displaceTextureOffset},
                                         {17, range.texture + device.horizonTextureOffset}};
    for (const auto& [slot, number] : slots) {
        if (parameters[slot] != nullptr) {
            SetTexture(device, parameters[slot], number);
        }
    }
}

} // namespace

void GiveShadowVolumeConstants(RenderDevice& device, VertexBuffer& effect, const Vec3& lightPlace,
                               float extrusion) {
    // Volumes that are counted by depth failures stay open before the eye.
    constexpr float nowhere = -1e9f;
    const bool isClosed = !device.drawStates.shadowsByDepthFail;
    const float nearDistance = isClosed ? device.nearPlane + 0.1f : nowhere;
    const Vec3 light = lightPlace - EffectCentre(device);
    SetVector(effect, ShadowLight, light, 1);
    SetVector(effect, ShadowValues, {extrusion, 0, nearDistance});
    if (!isClosed || Parameter(effect, NearPlaneProjection) == nullptr) {
        return;
    }
    // What is thrown behind the eye lands on a plane just in front of it.
    Mat4 inverse;
    Mat4Inverse(inverse, device.viewMatrix);
    Vec3 normal = {inverse[8], inverse[9], inverse[10]};
    Vec3Normalize(normal);
    const Vec3 eye = EyeOfView(device.viewMatrix) - EffectCentre(device);
    const Vec3 point = eye + normal * nearDistance;
    Vec4 plane = {normal.x, normal.y, normal.z, -Vec3Dot(point, normal)};
    if (PlaneDistance(plane, light) < 0) {
        plane = {-plane.x, -plane.y, -plane.z, -plane.w};
    }
    Mat4 projection;
    QuatPairMatrix(projection, {light.x, light.y, light.z, 1},
                   {plane.x, plane.y, plane.z, plane.w});
    SetParameterMatrix(Parameter(effect, NearPlaneProjection), projection);
    Mat4 fromCentre;
    Mat4TranslateVec(fromCentre, EffectCentre(device));
    SetParameterMatrix(Parameter(effect, View), PlaceInView(device, fromCentre));
}

AutomaticEffect ChooseAutomaticEffect(RenderDevice& device, VertexBuffer& buffer) {
    if (buffer.flags & bufferShadowVolume) {
        return {&PrepareShadowVolume(device, buffer), true};
    }
    switch (buffer.format.code) {
        case 0:
        case 1:
        case 3:
            return {&PrepareDiffuse(device, buffer)};
        case 2: {
            VertexBuffer& effect = EnsureBuiltinEffect(device, DeviceEffect::DiffuseOnly);
            SetModel(device, effect);
            return {&effect};
        }
        case 4:
        case 6:
            return {&PrepareTwoTextures(device, buffer)};
        case 5:
            if (buffer.flags & bufferEnvironmentMap) {
                return {&PrepareEnvironmentMap(device, buffer)};
            }
            return {device.lightingEnabled ? &PrepareLit(device, buffer) : nullptr};
        case 7:
            return {&PrepareBump(device, buffer, false)};
        case 9:
            return {&PrepareBump(device, buffer, true)};
        default:
            return {};
    }
}

RangeBinding RangeBindingOf(const VertexBuffer& buffer, bool isAutomatic) {
    const int code = buffer.format.code;
    if (code == 9) {
        return RangeBinding::Displaced;
    }
    if (code == 7) {
        return RangeBinding::Bump;
    }
    if (code == 4 || code == 6 || (buffer.flags & bufferEnvironmentMap)) {
        return RangeBinding::Two;
    }
    if (!isAutomatic) {
        return RangeBinding::Named;
    }
    return code == 5 ? RangeBinding::Lit : RangeBinding::Single;
}

int FaceTexture(const RenderDevice& device, int texture, int textureBase) {
    const bool isMissing = textureBase == 0 && texture >= 0 && texture < firstProgramTexture &&
                           !TextureExists(device, texture);
    return isMissing ? whiteTexture : texture + textureBase;
}

bool BindRangeTextures(RenderDevice& device, const VertexBuffer& buffer, VertexBuffer& effect,
                       RangeBinding binding, const DrawRange& drawRange) {
    const RangeTextures range = {drawRange.texture, drawRange.texture2, drawRange.lightmap,
                                 drawRange.vectors, drawRange.hookValue};
    if (binding == RangeBinding::Bump || binding == RangeBinding::Displaced) {
        if (Choose(device, -1, range, 1) == 0) {
            return false;
        }
        if (!IsStencilPass(device)) {
            BindBumpTextures(device, effect, range, binding == RangeBinding::Displaced);
        }
        return true;
    }
    if (binding == RangeBinding::Lit) {
        SetTexture(device, Parameter(effect, Tex), FaceTexture(device, range));
        SetFloat(effect, Power, PowerOf(device, range.texture));
        return true;
    }
    if (const DrawHook* hook = device.selection.currentDrawHook) {
        const bool isDrawn =
            ApplyDrawHook(*hook, effect, range.texture, range.texture2, range.hookValue) != 0;
        BindNamedTextures(device, effect, range, true);
        return isDrawn;
    }
    if (binding == RangeBinding::Two) {
        BindTwoTextures(device, buffer, effect, range);
    } else if (binding == RangeBinding::Single) {
        SetTexture(device, Parameter(effect, Tex),
                   Choose(device, 0, range, FaceTexture(device, range)));
    } else {
        BindNamedTextures(device, effect, range, false);
    }
    return true;
}
