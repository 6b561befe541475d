#include "engine/scene/drawing/point_clouds.h"

#include "engine/render/effect_parameters.h"
#include "engine/render/object_buffers.h"
#include "engine/render/scene_effects.h"

namespace {

constexpr float sizeInView = 0.0003f * 2.7648f;    // for one unit of pointCloudSize
constexpr float sizeInScene = sizeInView / 1.422f; // in a view of 1080 lines
constexpr float leastPixels = 2;                   // smaller ones would mostly not be seen
constexpr float outdoorAmbient = 2.6f;
constexpr float lightShare = 0.7f; // of a light, which points catch from all sides
constexpr int noPicture = -555;    // takes a texture away

Vec3 ColourOf(const Vec4& colour) {
    return {colour.x, colour.y, colour.z};
}

// Lights without shadow maps use the effects that read them, with none to read.
VertexBuffer* EffectOfPoints(const ScenePass& pass, const ShaderContexts* contexts) {
    struct Choice {
        std::string_view name;
        std::shared_ptr<VertexBuffer> ShaderContexts::*own;
    };
    static constexpr Choice choices[] = {
        {"EFFECT_SCRIPT_SHADER_POINTCLOUD", &ShaderContexts::lightAndAmbient},
        {"EFFECT_SCRIPT_SHADER_POINTCLOUD_SM1", &ShaderContexts::lightShadowOne},
        {"EFFECT_SCRIPT_SHADER_POINTCLOUD_SM4", &ShaderContexts::lightShadowFourty},
        {"EFFECT_SCRIPT_SHADER_POINTCLOUD_SHADOWS", &ShaderContexts::zBuffer}};
    static const std::array<size_t, 4> places = {
        PlaceOfSceneEffect(choices[0].name), PlaceOfSceneEffect(choices[1].name),
        PlaceOfSceneEffect(choices[2].name), PlaceOfSceneEffect(choices[3].name)};
    const int choice = pass.purpose == DrawPurpose::ShadowMap    ? 3
                       : pass.purpose != DrawPurpose::Light      ? 0
                       : pass.light->kind == LightKind::Daylight ? 1
                                                                 : 2;
    VertexBuffer* own = contexts != nullptr ? (contexts->*choices[choice].own).get() : nullptr;
    return own != nullptr ? own : pass.scene.effectSet.effects[places[choice]].get();
}

void GiveMaps(VertexBuffer& effect, const PassLight& light) {
    const auto map = [&light](int i) {
        return i < light.mapCount ? light.mapTexture - i : noPicture;
    };
    if (light.kind == LightKind::Daylight) {
        SetEffectTexture(&effect, "Shd", map(0));
        return;
    }
    for (int i = 0; const std::string_view name : {"Shd1", "Shd2", "Shd3", "Shd4"}) {
        SetEffectTexture(&effect, name, map(i++));
    }
}

// For a single purpose.
bool DrawPoints(ScenePass& pass, const SceneRecord& scene, const WorldObjectState& state,
                const Vec3& colour) {
    VertexBuffer* effect = EffectOfPoints(pass, state.shaderContexts.get());
    if (effect == nullptr || effect->effect == nullptr) {
        return false;
    }
    RenderDevice& device = pass.device;
    const auto size = static_cast<float>(scene.pointCloudSize);
    const auto width = static_cast<float>(std::max(CurrentTargetWidth(device), 1));
    const auto height = static_cast<float>(std::max(CurrentTargetHeight(device), 1));
    const bool isMap = pass.purpose == DrawPurpose::ShadowMap;
    const float scaleX = device.projectionMatrix[0], scaleY = device.projectionMatrix[5];
    SetEffectConstant(effect, "PSIZE",
                      isMap ? Vec3{size * sizeInScene * scaleX, size * sizeInScene * scaleY, 0}
                            : Vec3{size * sizeInView * scaleX / scaleY, size * sizeInView, 0});
    // And the scene's size of what is one wide on the target.
    SetEffectConstant(effect, "LEAST",
                      {2 * leastPixels / width, 2 * leastPixels / height, 1 / scaleX});
    SetEffectTexture(effect, "Tex", scene.pointCloudTexture);
    SetEffectMatrix(effect, "WORLDVIEW", PlaceInView(device, state.matrix));
    PassLight light;
    if (pass.purpose == DrawPurpose::Light) {
        light = *pass.light;
        GiveMaps(*effect, light);
    }
    light.color = colour;
    ScenePass coloured = pass;
    if (!isMap) {
        coloured.light = &light;
    }
    SetRenderState(device, renderCull, cullNone);
    DrawSurface(coloured, *state.pointCloudBuffer, effect, SurfaceOf(pass, state, state.matrix));
    SetWinding(pass);
    return true;
}

// Points of dense clouds often have the same depth: only the first one at a pixel adds the light.
bool DrawPointsOnce(ScenePass& pass, const SceneRecord& scene, const WorldObjectState& state,
                    const Vec3& colour, PointMarks& marks) {
    if (pass.isMirrored) {
        return DrawPoints(pass, scene, state, colour); // the stencil may hold the mirror
    }
    const bool hasShadows = pass.light->shadowTest == ShadowTest::Stencil;
    DrawStates& states = pass.device.drawStates;
    GpuStencilOperation& mark = states.pipeline.stencilFront.pass;
    if (hasShadows) {
        SetRenderState(pass.device, renderStencil, stencilEqualZero);
        mark = GpuStencilOperation::IncrementWrapped;
    } else {
        if (marks.last == 0 || marks.last == 255) {
            ClearStencil(pass.device);
            marks.last = 0;
        }
        SetRenderState(pass.device, renderStencil, stencilNotOne);
        states.stencilReference = ++marks.last;
        mark = GpuStencilOperation::Replace;
    }
    states.pipeline.stencilBack.pass = mark;
    const bool isDrawn = DrawPoints(pass, scene, state, colour);
    SetRenderState(pass.device, renderStencil, hasShadows ? stencilEqualZero : stencilOff);
    return isDrawn;
}

bool DrawInLight(ScenePass& pass, const SceneRecord& scene, const WorldObjectState& state,
                 const PassLight& light, PointMarks& marks) {
    if (light.attenuation < 0) {
        return false;
    }
    ScenePass lit = pass;
    lit.purpose = DrawPurpose::Light;
    lit.light = &light;
    if (pass.purpose != DrawPurpose::Light) {
        SetPassStates(lit);
    }
    return DrawPointsOnce(lit, scene, state, light.color * lightShare, marks);
}

} // namespace

bool DrawPointCloudObject(ScenePass& pass, SceneRecord& scene, int object, PointMarks& marks) {
    if (!IsWorldObject(scene, object) || !IsPointCloud(*scene.worldObjects[object]) ||
        pass.purpose == DrawPurpose::ShadowVolume || pass.purpose == DrawPurpose::ShadowMarks) {
        return false;
    }
    WorldObjectState& state = scene.worldStates[object];
    if (state.pointCloudBuffer == nullptr) {
        state.pointCloudBuffer = CreatePointSpriteBuffer(pass.device, *scene.worldObjects[object]);
    }
    if (state.pointCloudBuffer == nullptr) {
        return false; // it has no vertices either
    }
    if (pass.purpose == DrawPurpose::ShadowMap) {
        return DrawPoints(pass, scene, state, {});
    }
    if (pass.purpose == DrawPurpose::Light) {
        return DrawInLight(pass, scene, state, *pass.light, marks);
    }

    const bool isOutside = state.lights[0] < 0 && pass.scene.renderDrawDaylight;
    const Vec3 ambient =
        isOutside ? ColourOf(pass.scene.ambient) * outdoorAmbient : ColourOf(pass.scene.ambient2);
    const bool isDrawn = DrawPoints(pass, scene, state, ambient);
    const bool withLamps = pass.purpose == DrawPurpose::Everything;
    for (const int light : state.lights) {
        if (light == daylightNumber ? withLamps || pass.daylightInAmbient : withLamps) {
            DrawInLight(pass, scene, state, LightOfScene(pass, light), marks);
        }
    }
    SetPassStates(pass);
    return isDrawn;
}
