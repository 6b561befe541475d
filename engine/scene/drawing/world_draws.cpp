#include "engine/scene/drawing/world_draws.h"

#include "engine/mesh/mirror_planes.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/shadow_maps.h"
#include "engine/scene/drawing/surface_effects.h"
#include "engine/scene/lightmap_textures.h"

namespace {

constexpr int biasOverBakedLight = 2; // other effects than the first ones reach other depths
// Lightmaps without any lamp are of one colour: the first one has the light outside, and this one
// that of rooms.
constexpr int indoorLightmap = 3;

struct WorldDraw {
    SceneRecord& scene;
    int object;
    const Object3D& mesh;
    const WorldObjectState& state;
};

bool IsOutside(const WorldDraw& draw) {
    return draw.mesh.status == exteriorStatus;
}

bool HasDaylight(const WorldDraw& draw) {
    return std::ranges::find(draw.state.lights, daylightNumber) != draw.state.lights.end();
}

// The place of the pass's light among the object's three; 3: it is none of them.
size_t PlaceOfLight(const ScenePass& pass, const WorldDraw& draw) {
    return std::ranges::find(draw.state.lights, pass.light->number) - draw.state.lights.begin();
}

DrawnSurface MakeSurface(const ScenePass& pass, const WorldDraw& draw) {
    DrawnSurface surface =
        SurfaceOf(pass, draw.state, PlaceOfCaster(pass, draw.mesh, draw.state, draw.state.matrix));
    const Vec4& ambient = IsOutside(draw) ? pass.scene.ambient : pass.scene.ambient2;
    surface.ambient = {ambient.x, ambient.y, ambient.z};
    // No other pass asks for it, and the answer may take a look at all faces.
    const bool isSeen =
        pass.purpose == DrawPurpose::Ambient || pass.purpose == DrawPurpose::ShadowMarks;
    surface.isMirror = isSeen && pass.faces != FaceGroups::Opaque &&
                       HasTransparentFaces(*draw.state.buffer) &&
                       IsMirror(draw.mesh, IsOutside(draw));
    return surface;
}

// ---- Lit by effects

// Draws only what baking light found in reach of the lamp: 1, 2 or 4 for the object's three lights.
// The plain buffers of objects with baked light know nothing of it.
const DrawHook& HookOfLight(const ScenePass& pass, const WorldDraw& draw,
                            const VertexBuffer* buffer) {
    constexpr size_t allRanges = 5;
    const bool isChosen = pass.purpose == DrawPurpose::Light &&
                          pass.reach == LightReach::ChosenLights &&
                          buffer != draw.state.plainBuffer.get();
    const size_t place = isChosen ? PlaceOfLight(pass, draw) : allRanges;
    return draw.scene.textureDrawHooks[place < 3 ? place : allRanges];
}

bool DrawWithEffect(ScenePass& pass, const WorldDraw& draw, VertexBuffer* buffer,
                    VertexBuffer* effect) {
    if (buffer == nullptr || effect == nullptr) {
        return false;
    }
    SetCurrentDrawHook(pass.device, &HookOfLight(pass, draw, buffer));
    DrawSurface(pass, *buffer, effect, MakeSurface(pass, draw));
    SetCurrentDrawHook(pass.device, nullptr);
    return true;
}

bool DrawLitByEffect(ScenePass& pass, const WorldDraw& draw, VertexBuffer* buffer) {
    const bool isSun =
        pass.purpose == DrawPurpose::Light && pass.light->kind == LightKind::Daylight;
    if (isSun && !IsOutside(draw)) {
        return false;
    }
    ScenePass part = pass;
    PassLight sun;
    if (pass.purpose == DrawPurpose::Ambient) {
        part.daylightInAmbient = pass.daylightInAmbient && IsOutside(draw) && HasDaylight(draw);
        part.light = nullptr;
        if (part.daylightInAmbient) {
            sun = DaylightOfScene(pass);
            part.light = &sun;
        }
    }
    return DrawWithEffect(
        part, draw, buffer,
        EffectOfSurface(part, SurfaceKind::World, draw.state.shaderContexts.get()));
}

// ---- With baked light

bool HasBakedLight(const VertexBuffer& buffer) {
    return (buffer.flags & bufferLightmap) != 0;
}

void DrawAsBaked(ScenePass& pass, const WorldDraw& draw) {
    const ScopedValue textureBase(pass.device.textureBase, draw.scene.textureSlotBase);
    SetWinding(pass, draw.mesh.status != roomStatus);
    DrawSurface(pass, *draw.state.buffer, nullptr, MakeSurface(pass, draw));
    SetWinding(pass);
}

// Replaces what lies in the light's shadow: by the baked light of the other lamps where the stencil
// tells of the shadow, and by the light that is everywhere where maps do.
bool DrawBakedShadow(ScenePass& pass, const WorldDraw& draw) {
    RenderDevice& device = pass.device;
    const size_t place = PlaceOfLight(pass, draw);
    if (pass.light->shadowTest == ShadowTest::Stencil && place < 2) {
        SetRenderState(device, renderStencil, stencilNotZero);
        SetRenderCallback(device, 0, [&](const RangeTextures& range) {
            const int page = place == 0 ? LightmapHookBit0(range) : LightmapHookBit1(range);
            return page == 0 && !IsOutside(draw) ? indoorLightmap : page;
        });
        DrawAsBaked(pass, draw);
        SetRenderCallback(device, 0, nullptr);
        SetRenderState(device, renderStencil, stencilEqualZero);
        return true;
    }
    if (pass.light->shadowTest == ShadowTest::Maps && place == 0) {
        SetRenderState(device, renderDepthBias, biasOverBakedLight);
        const bool isDrawn =
            DrawWithEffect(pass, draw, draw.state.plainBuffer.get(),
                           EffectOfSurface(pass, SurfaceKind::BakedWorld, nullptr));
        SetRenderState(device, renderDepthBias, 0);
        return isDrawn;
    }
    return false;
}

bool DrawWithBakedLight(ScenePass& pass, const WorldDraw& draw) {
    if (pass.purpose == DrawPurpose::Ambient) {
        DrawAsBaked(pass, draw);
        return true;
    }
    if (DrawsCasters(pass)) {
        return DrawLitByEffect(pass, draw, draw.state.plainBuffer.get());
    }
    if (pass.purpose == DrawPurpose::Light && pass.reach == LightReach::ChosenLights) {
        return DrawBakedShadow(pass, draw);
    }
    // Marks of shadows, and lamps that move: the uncut faces lie over the cut ones.
    SetRenderState(pass.device, renderDepthBias, biasOverBakedLight);
    const bool isDrawn = DrawLitByEffect(pass, draw, draw.state.plainBuffer.get());
    SetRenderState(pass.device, renderDepthBias, 0);
    return isDrawn;
}

// ---- Water

// What a script drew, or what this scene mirrors now; else none.
int WaterPicture(const ScenePass& pass) {
    const int texture = pass.scene.waterSource;
    const auto picture = pass.state.waterPictures.find(texture);
    const bool isShown = picture != pass.state.waterPictures.end() &&
                         (picture->second == nullptr || picture->second == &pass.scene);
    return isShown ? texture : emptyTextureStage;
}

void GiveWaves(const ScenePass& pass, VertexBuffer& effect) {
    const RenderDevice& device = pass.device;
    const SceneRecord& scene = pass.scene;
    // The reflection's picture is as wide as the screen with its margins.
    const auto width = static_cast<float>(std::max(device.screenWidth, 1));
    const bool isScreen = device.currentTargetId == screenTargetId;
    const float wide = isScreen ? (width + 2 * device.viewportMargin) / width : 1;
    SetEffectConstant(&effect, "SCALE",
                      {0.5f * scene.aspect.x * wide, -0.5f * scene.aspect.y, scene.aspect.z});
    SetEffectVector4(&effect, "PARAMS", scene.waterEffect[0]);
    SetEffectVector4(&effect, "PARAMS2", scene.waterEffect[1]);
    SetEffectVector4(&effect, "PARAMS3", scene.waterEffect[2]);
}

bool DrawWaterPart(ScenePass& pass, const WorldDraw& draw, const Vec4& color) {
    RenderDevice& device = pass.device;
    VertexBuffer* effect =
        EffectOfSurface(pass, SurfaceKind::Water, draw.state.shaderContexts.get());
    if (effect == nullptr) {
        return false;
    }
    GiveWaves(pass, *effect);
    SetEffectVector4(effect, "Color", color);
    const std::array<int, textureStageCount> stages = device.selection.textureStages;
    SetCurrentTexture(device, WaterPicture(pass));
    if (pass.light != nullptr && pass.light->mapCount > 0) {
        SetCurrentTexture2(device, pass.light->mapTexture);
    }
    DrawnSurface surface = MakeSurface(pass, draw);
    surface.ambient = {}; // the light that is everywhere has its own draw
    SetCurrentDrawHook(device, &HookOfLight(pass, draw, draw.state.buffer.get()));
    DrawSurface(pass, *draw.state.buffer, effect, surface);
    SetCurrentDrawHook(device, nullptr);
    SetCurrentTexture(device, stages[0]);
    SetCurrentTexture2(device, stages[1]);
    return true;
}

// Only the sun lights it. It throws no shadows and isn't seen in mirrors.
bool DrawWater(ScenePass& pass, const WorldDraw& draw) {
    const bool isAmbient = pass.purpose == DrawPurpose::Ambient;
    const bool isInSun =
        pass.purpose == DrawPurpose::Light && pass.light->kind == LightKind::Daylight;
    if (pass.isMirrored || !(isAmbient || isInSun)) {
        return false;
    }
    ScenePass part = pass;
    part.daylightInAmbient = false;
    bool isDrawn = false;
    if (isAmbient) {
        part.light = nullptr;
        isDrawn = DrawWaterPart(part, draw, pass.scene.ambient);
    }
    if (isInSun || (pass.daylightInAmbient && HasDaylight(draw))) {
        const PassLight sun = isInSun ? *pass.light : DaylightOfScene(pass);
        part.purpose = DrawPurpose::Light;
        part.light = &sun;
        if (isAmbient) {
            part.reach = LightReach::Distance; // without shadows, also where baking found some
        }
        SetRenderState(pass.device, renderBlend, blendAdd);
        isDrawn |= DrawWaterPart(part, draw, {sun.color.x, sun.color.y, sun.color.z, 0});
        SetRenderState(pass.device, renderBlend, blendOff);
    }
    return isDrawn;
}

// ---- All of it

bool DrawForPurpose(ScenePass& pass, const WorldDraw& draw) {
    const bool isBaked = HasBakedLight(*draw.state.buffer);
    const bool isOfFrame =
        pass.purpose == DrawPurpose::Ambient ||
        (pass.purpose == DrawPurpose::Light && pass.reach == LightReach::ChosenLights);
    // Shadows fall on water as on ground. With baked light it also looks like ground, but throws no
    // shadows and takes no other light.
    const bool isAsGround = pass.purpose == DrawPurpose::ShadowMarks || (isBaked && isOfFrame);
    const bool maybeWater = pass.faces != FaceGroups::Opaque; // its shore may be the same object
    if (draw.scene.reflectionMode && !isAsGround && maybeWater &&
        IsWaterSurface(draw.scene, draw.object)) {
        return DrawWater(pass, draw);
    }
    return isBaked ? DrawWithBakedLight(pass, draw)
                   : DrawLitByEffect(pass, draw, draw.state.buffer.get());
}

bool DrawWithOwnLights(ScenePass& pass, const WorldDraw& draw) {
    ScenePass part = pass;
    part.purpose = DrawPurpose::Ambient;
    part.daylightInAmbient = true;
    SetPassStates(part);
    bool isDrawn = DrawForPurpose(part, draw);
    part.purpose = DrawPurpose::Light;
    part.reach = LightReach::ChosenLights;
    for (const int number : draw.state.lights) {
        const PassLight lamp = LightOfScene(pass, number);
        if (number != daylightNumber && lamp.attenuation >= 0) {
            part.light = &lamp;
            SetPassStates(part);
            isDrawn |= DrawForPurpose(part, draw);
        }
    }
    SetPassStates(pass);
    return isDrawn;
}

} // namespace

bool DrawWorldObject(ScenePass& pass, SceneRecord& scene, int object) {
    if (!IsWorldObject(scene, object) || scene.worldStates[object].buffer == nullptr) {
        return false;
    }
    const WorldDraw draw = {scene, object, *scene.worldObjects[object], scene.worldStates[object]};
    return pass.purpose == DrawPurpose::Everything ? DrawWithOwnLights(pass, draw)
                                                   : DrawForPurpose(pass, draw);
}

bool IsWaterSurface(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.worldObjects[object];
    const VertexBuffer* buffer = scene.worldStates[object].buffer.get();
    return mesh.status == exteriorStatus && buffer != nullptr && buffer->hasTransparentRanges &&
           IsMirror(mesh, true);
}
