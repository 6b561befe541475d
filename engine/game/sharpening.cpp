#include "engine/game/sharpening.h"

#include "engine/game/game_camera.h"
#include "engine/game/run_settings.h"
#include "engine/game/thread_shares.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/session/game_host.h"

namespace {

constexpr std::string_view sharpenSource =
    "[VERTEXFORMAT] XYZ DIFFUSE TEX0 "
    "[DEFINES] TEXTURE Tex; MATRIX PROJ; PSVECTOR SIZETEX; PSVECTOR SIZEDEST; PSVECTOR RCAS; "
    "[TECHNIQUE] FSR [PASS0] "
    "[POSITION] oPos = iPos *4 PROJ; "
    "[DIFFUSE] oDiffuse = iDiffuse; "
    "[MAPPING0] oTexture0.xy = iTexture0.xy; "
    "[PSFUNCTIONS] vec4 FSRSample(vec2 m) { s = sample(0,m); s; }; "
    "[SHADER] Out = fsrRCAS(RCAS.x,Tex0); Out = Out * Diffuse; "
    "[RENDER_STATE] Texture[0] Tex TextureCoordinate[0] TexCoo0 [END]";

std::shared_ptr<VertexBuffer> EffectFor(Session& session, RenderDevice& device) {
    std::shared_ptr<VertexBuffer>& effect =
        SessionShare<SharpeningEffect>(session).fsrSharpenEffect;
    if (effect == nullptr || effect->device != &device) {
        effect = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*effect, device);
        effect->name = "sharpening";
        SetProgramEffect(*effect, sharpenSource);
    }
    return effect;
}

} // namespace

void DrawSharpened(Session& session, const SharpenedPicture& picture) {
    if (picture.width <= 0 || picture.height <= 0) {
        return;
    }
    RenderDevice& device = *session.host->device;
    const std::shared_ptr<VertexBuffer> effect = EffectFor(session, device);
    const auto width = static_cast<float>(picture.width);
    const auto height = static_cast<float>(picture.height);
    const Vec4 size = {width, height, 1 / width, 1 / height};
    SetEffectVector4(effect.get(), "SIZETEX", size);
    SetEffectVector4(effect.get(), "SIZEDEST", size);
    SetEffectFloat(effect.get(), "RCAS", picture.sharpness);
    Set2DBatchEffect(device, effect);
    SetCurrentTexture(device, picture.texture);
    const Vec4& color = picture.color;
    DrawQuad2DAlpha(device, 0, 0, width, height, 0, 0, 1, 1, color.x, color.y, color.z, color.w);
    Set2DBatchEffect(device, nullptr);
}

bool DrawTargetWithSharpening(Session& session, int targetId, int x, int y, int width, int height) {
    constexpr int firstSharpened = 50041, lastSharpened = 50043;
    const SharpeningSettings& settings = RunShare<SharpeningSettings>(session);
    if (!settings.fsrEnabled || x != 0 || y != 0 || targetId < firstSharpened ||
        targetId > lastSharpened || width != ViewportWidth(session) ||
        height != ViewportHeight(session) || !IsTargetScreen(*session.host->device)) {
        return false;
    }
    DrawSharpened(session, {.texture = RenderTargetTextureIndex(targetId),
                            .width = width,
                            .height = height,
                            .sharpness = settings.fsrSharpness,
                            .color = ThreadShare<QuadColor>(session).quadColor});
    return true;
}
