// Pictures that get brighter on their way to the screen.

#include "engine/game/run_settings.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

// A colour gets more of itself: its brightness to the power of PARAM.y, and PARAM.x.
std::string ExposureSource(bool isSharpened) {
    std::string source =
        "[VERTEXFORMAT] XYZ DIFFUSE TEX0 "
        "[DEFINES] TEXTURE Tex; MATRIX PROJ; PSVECTOR PARAM; PSVECTOR RCAS; PSVECTOR SIZEDEST; "
        "PSCONST zero; PSCONST one=1.0,1.0,1.0,1.0; PSCONST grey=0.3,0.6,0.1,0.0; [TECHNIQUE] ";
    source += isSharpened ? "FSR" : "Model3";
    source +=
        " [PASS0] [POSITION] oPos = iPos *4 PROJ; [DIFFUSE] oDiffuse = iDiffuse; "
        "[MAPPING0] oTexture0.xy = iTexture0.xy; ";
    source += isSharpened ? "[PSFUNCTIONS] vec4 FSRSample(vec2 m) { s = sample(0,m); s; }; "
                            "[SHADER] c = fsrRCAS(RCAS,Tex0); "
                          : "[SHADER] c = sample(0,Tex0); ";
    return source +
           "t.x = (c|grey); t.x = pow(t.x,PARAM.y); t.x = t.x + PARAM.x; "
           "c.rgb = c.rgb + t.xxx * c.rgb; c = c * Diffuse; c = max(c,zero); "
           "Out = min(c,one); Out.a = 1.0; "
           "[RENDER_STATE] Texture[0] Tex TextureCoordinate[0] TexCoo0 [END]";
}

// A session share: each is made when it is first used.
struct ExposureEffects {
    std::shared_ptr<VertexBuffer> plain, sharpening;
};

std::shared_ptr<VertexBuffer> EnsureEffect(RenderDevice& device, ExposureEffects& effects,
                                           bool isSharpened) {
    std::shared_ptr<VertexBuffer>& effect = isSharpened ? effects.sharpening : effects.plain;
    if (effect == nullptr || effect->device != &device) {
        effect = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*effect, device);
        effect->name = isSharpened ? "exposure of sharpened pictures" : "exposure";
        SetProgramEffect(*effect, ExposureSource(isSharpened));
    }
    return effect;
}

struct ScreenPlace {
    float x = 0, y = 0, width = 0, height = 0;
};

// Of the picture that the first argument names.
void DrawWithEffect(const ScriptCall& call, const std::shared_ptr<VertexBuffer>& effect,
                    const ScreenPlace& place, const Vec4& color) {
    RenderDevice& device = DeviceOf(call);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderCull, cullBack);
    SetCurrentTexture(device, DeviceTexture(call, 0));
    const std::shared_ptr<VertexBuffer> former = device.batch2D.custom2DEffect;
    Set2DBatchEffect(device, effect);
    DrawQuad2DAlpha(device, place.x, place.y, place.width, place.height, 0, 0, 1, 1, color.x,
                    color.y, color.z, color.w);
    Set2DBatchEffect(device, former);
    SetRenderState(device, renderDepth, depthOn);
}

int32_t DrawExposed(ScriptCall& call) {
    const auto effect = EnsureEffect(DeviceOf(call), SessionShare<ExposureEffects>(call), false);
    SetEffectVector4(effect.get(), "PARAM", {call.Float(5), call.Float(6), 0, 0});
    DrawWithEffect(call, effect,
                   {static_cast<float>(call.Int(1)), static_cast<float>(call.Int(2)),
                    static_cast<float>(call.Int(3)), static_cast<float>(call.Int(4))},
                   {1, 1, 1, 1});
    return 0;
}

// The size of the source, which scripts pass, too, would only matter to an enlarging effect.
int32_t DrawSharpened(ScriptCall& call) {
    const auto effect = EnsureEffect(DeviceOf(call), SessionShare<ExposureEffects>(call), true);
    const auto width = static_cast<float>(std::max(call.Int(1), 1));
    const auto height = static_cast<float>(std::max(call.Int(2), 1));
    SetEffectVector4(effect.get(), "PARAM", {call.Float(6), call.Float(7), 0, 0});
    SetEffectVector4(effect.get(), "SIZEDEST", {width, height, 1 / width, 1 / height});
    SetEffectFloat(effect.get(), "RCAS", call.Float(5));
    DrawWithEffect(call, effect, {0, 0, width, height}, ThreadShare<QuadColor>(call).quadColor);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"quadExposure", DrawExposed, Gate::Device},
    {"quadFSRExposure", DrawSharpened, Gate::Device},
};

} // namespace

void BindLightsExposureFunctions(Session& session) {
    BindHandlers(session, handlers);
}
