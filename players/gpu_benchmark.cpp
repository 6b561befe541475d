#include "players/gpu_benchmark.h"

#include <algorithm>
#include <array>
#include <functional>
#include <memory>
#include <string>

#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/scene_pass.h"
#include "platform/system/machine.h"

namespace {

constexpr double longestRound = 8091; // milliseconds

// Both effects compute the same loop; what stands in it and behind it differs.
constexpr std::string_view effectHead = R"([VERTEXFORMAT]
    XYZ DIFFUSE TEX0
[DEFINES]
    TEXTURE Tex;
    TEXTURE Env;
    MATRIX PROJ;
    PSCONST cst=0.5,0.5,0.5;
)";
constexpr std::string_view quickConstants = R"(    PSCONST cst1=0.77,0.45,0.13;
    PSCONST cst2=0.15,0.75,0.35;
)";
constexpr std::string_view slowConstants = R"(    PSCONST cst2=0.77,0.45,0.13;
    PSCONST cst1=0.15,0.75,0.35;
)";
constexpr std::string_view effectBody = R"([TECHNIQUE] Model3
[PASS0]
    [POSITION]
        oPos = iPos *4 PROJ;
    [DIFFUSE]
        oDiffuse = iDiffuse;
    [MAPPING0]
        oTexture0.xy = iTexture0.xy;
    [SHADER]
        map = coord(Tex0);
        Out = sample(0,Tex0);
)";
constexpr std::string_view effectLoop = R"(        Out += sample(1,map.xy);
        rep(16);
        Out.rgb = Out.rgb * Diffuse.rgb + 2.7*cst.rgb;
        Out.rgb = Out.rgb * cst1.rgb + 1.3*cst2.rgb;
)";
constexpr std::string_view quickEnd = R"(        endrep;
        Out.r = Out.r * sin(map.x * 1.77);
        Out.g = Out.g + map.y * 3.14159;
        Out.b = clamp(Out.b,0.0,1.0);
        Out.rgb = pow(Out.rgb , 177.0);
        Out.rgb = max(Out.rgb,cst1.rgb);
)";
constexpr std::string_view slowEnd = R"(        Out.rgb = pow(Out.rgb , 17.0);
        endrep;
)";
constexpr std::string_view effectTail = R"(        Out.a = Out.a * Diffuse.a;
    [RENDER_STATE]
        Texture[0] Tex
        Texture[1] Env
        TextureCoordinate[0] TexCoo0
[END]
)";

std::string EffectText(bool isSlow) {
    std::string text(effectHead);
    text += isSlow ? slowConstants : quickConstants;
    text += effectBody;
    text += isSlow ? "        map.xy = frc(map.xy*1.3);\n" : "        map.xy = frc(map.xy*2.7);\n";
    text += effectLoop;
    text += isSlow ? slowEnd : quickEnd;
    return text += effectTail;
}

std::shared_ptr<VertexBuffer> MakeEffect(RenderDevice& device, bool isSlow) {
    auto effect = std::make_shared<VertexBuffer>();
    effect->name = isSlow ? "benchmark, slow" : "benchmark, quick";
    VertexBufferSetDevice(*effect, device);
    SetProgramEffect(*effect, EffectText(isSlow));
    return effect;
}

// All fill the target, whose side is given.
std::shared_ptr<VertexBuffer> MakeQuads(RenderDevice& device, float width, float height) {
    constexpr int quads = 16;
    struct Corner {
        float x, y;
        Vec4 color;
    };
    constexpr Corner corners[] = {{0, 0, {1, 1, 0.5f, 0.7f}},
                                  {1, 0, {0.5f, 1, 0.5f, 0.35f}},
                                  {1, 1, {1, 0.5f, 1.0f / 6, 0.7f}},
                                  {0, 1, {0.2f, 1.0f / 3, 0.5f, 0.7f / 3}}};
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->flags = bufferPosition | bufferColor | bufferMap | bufferVertexMaps | bufferEveryFrame;
    if (!VertexBufferAllocate(*buffer, quads * 4, quads * 6)) {
        return nullptr;
    }
    VertexBufferLock(*buffer);
    VertexBufferCreateIndexResource(*buffer);
    for (int quad = 0; quad < quads; quad++) {
        const int first = quad * 4;
        for (int i = 0; i < 4; i++) {
            const auto& [x, y, color] = corners[i];
            VertexBufferSetPositionXYZ(*buffer, first + i, (x - 0.5f) * width, (y - 0.5f) * height,
                                       0.5f);
            VertexBufferSetColor(*buffer, first + i, color.x, color.y, color.z, color.w);
            VertexBufferSetUV(*buffer, first + i, x, y);
        }
        VertexBufferSetTriangle(*buffer, quad * 2, first, first + 1, first + 2);
        VertexBufferSetTriangle(*buffer, quad * 2 + 1, first, first + 2, first + 3);
    }
    VertexBufferUnlockIndices(*buffer);
    VertexBufferUnlock(*buffer);
    return buffer;
}

void WaitForGpu(RenderDevice& device) {
    ImageBuffer picture;
    static_cast<void>(ReadRenderTarget(device, firstRenderTargetId, picture));
}

// In milliseconds. When the first draws show that it will be too long, only estimated.
double TimeOfDraws(RenderDevice& device, int count, const std::function<void(int i)>& draw) {
    constexpr int firstDraws = 64;
    WaitForGpu(device);
    const double start = ClockSeconds();
    const auto elapsed = [start] { return (ClockSeconds() - start) * 1000; };
    for (int i = 0; i < count; i++) {
        draw(i);
        if (i + 1 == firstDraws) {
            WaitForGpu(device);
            if (const double whole = elapsed() * count / firstDraws; whole > longestRound) {
                return whole;
            }
        }
    }
    WaitForGpu(device);
    return elapsed();
}

} // namespace

int MeasureGpu(RenderDevice& device, const GpuLoad& load) {
    constexpr std::array mixture = {1, 0, 1, 1, 0, 1, 0, 0, 1, 1, 1, 0, 1, 0, 1, 0};
    int best = 0;
    if (device.renderTargets[0].target != nullptr) {
        const DeviceScope scope(device);
        SelectRenderTarget(device, firstRenderTargetId);
        const auto width = static_cast<float>(CurrentTargetWidth(device));
        const auto height = static_cast<float>(CurrentTargetHeight(device));
        const std::shared_ptr<VertexBuffer> quads = MakeQuads(device, width, height);
        const std::array effects = {MakeEffect(device, false), MakeEffect(device, true)};
        Mat4 projection;
        Build2DProjection(projection, width, height);
        for (const auto& effect : effects) {
            SetEffectTexture(effect.get(), "Tex", domeTexture);
            SetEffectTexture(effect.get(), "Env", softBrushTexture);
            SetEffectMatrix(effect.get(), "PROJ", projection);
        }
        SetRenderState(device, renderCull, cullNone);
        SetRenderState(device, renderBlend, blendAlpha);
        const auto draw = [&](int effect) {
            SetCurrentEffectBuffer(device, effects[effect].get());
            SetCurrentVertexBuffer(device, quads.get());
            DrawVertexBuffer(device);
        };
        for (int round = 0; quads != nullptr && round < load.rounds; round++) {
            SetRenderState(device, renderDepth, depthOn);
            ClearTargetBlack(device);
            SetRenderState(device, renderDepth, depthOff);
            draw(0); // the first draws prepare the effects
            draw(1);
            const double time = TimeOfDraws(device, load.mixedDraws + load.slowDraws, [&](int i) {
                draw(i < load.mixedDraws ? mixture[i % mixture.size()] : 1);
            });
            if (time > longestRound) {
                break; // there is no GPU: the other rounds would be as slow
            }
            best = std::max(best, static_cast<int>(longestRound / std::max(time, 1.0)));
        }
    }
    SelectRenderTarget(device, screenTargetId);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, blendAlpha);
    return best;
}
