#include "engine/scene/plants/vegetation_drawing.h"

#include <algorithm>
#include <string>

#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"

namespace {

constexpr std::string_view stillPlace = "place = iPos *4 WORLD; normal = iNorm *3 WORLD; ";
constexpr std::string_view swayingPlace =
    "place = iWeights.xxxx*iPos *4 WORLD + iWeights.yyyy*iPos *4 DISTORT; "
    "normal = iWeights.xxxx*iNorm *3 WORLD + iWeights.yyyy*iNorm *3 DISTORT; ";

std::string EffectSource(bool isLeaf, bool sways) {
    std::string source = "[VERTEXFORMAT] XYZ NORMAL ";
    source += sways ? "BLEND TEX0 " : "TEX0 ";
    source +=
        "[DEFINES] TEXTURE Tex; MATRIX WORLD; MATRIX VIEWPROJ; VECTOR Light; VECTOR Ambient; "
        "VECTOR Color; VECTOR Lamp; VECTOR LampColor; VECTOR LampReach; "
        "CONST zero; CONST one=1.0,1.0,1.0,1.0; ";
    source += sways ? "MATRIX DISTORT; " : "";
    source += "[TECHNIQUE] Model3 [PASS0] [POSITION] ";
    source += sways ? swayingPlace : stillPlace;
    source +=
        "place.w = 1.0; oPos = place *4 VIEWPROJ; "
        "[DIFFUSE] normal = normalize(normal); sun = normalize(Light); share.x = (sun | normal); "
        "lit = Color * share.xxxx; lit = max(lit,zero); lit += Ambient; "
        "ray = Lamp - place; far.x = max(norm(ray.xyz),0.01); "
        "fade.x = LampReach.x - far.x; fade.x = fade.x * LampReach.y; "
        "fade.x = min(fade.x,1.0); fade.x = max(fade.x,0.0); "
        "toward.x = (ray | normal); toward.x = max(toward.x,0.0); toward.x = toward.x/far.x; "
        "power.x = LampReach.z/far.x; power.x = power.x * fade.x; power.x = power.x * toward.x; "
        "lit += LampColor * power.xxxx; oDiffuse = min(lit,one); "
        "[MAPPING0] oTexture0.xy = iTexture0.xy; "
        "[SHADER] Out = sample(0,Tex0); ";
    source += isLeaf ? "if (Out.a<0.504) discard; " : ""; // up to 128 of 255
    return source +
           "Out.rgb = Out.rgb * Diffuse.rgb; "
           "[RENDER_STATE] Blend False ZBuffer True ZBufferWrite True Texture[0] Tex "
           "TextureCoordinate[0] TexCoo0 Min[0] Linear Mag[0] Linear Mip[0] Linear [END]";
}

VertexBuffer& EnsureEffect(RenderDevice& device, VegetationEffects& effects, bool isLeaf,
                           bool sways) {
    std::unique_ptr<VertexBuffer>& buffer = effects.buffers[2 * sways + isLeaf];
    if (buffer == nullptr || buffer->device != &device) {
        buffer = std::make_unique<VertexBuffer>();
        VertexBufferSetDevice(*buffer, device);
        buffer->name = isLeaf ? "_gen_vegetal_effect_feuilles" : "_gen_vegetal_effect_tronc";
        buffer->name += sways ? "_blend" : "";
        WriteRenderLog(device, buffer->name);
        SetProgramEffect(*buffer, EffectSource(isLeaf, sways));
    }
    return *buffer;
}

// A plant may have the buffers of one that stands still.
bool HasWeights(const VegetationObject& plant) {
    return std::ranges::any_of(plant.levelBuffers, [](const auto& buffer) {
        return buffer != nullptr && (buffer->flags & bufferBones) != 0;
    });
}

} // namespace

void DrawVegetation(RenderDevice& device, VegetationEffects& effects, const VegetationObject& plant,
                    const VegetationLight& light) {
    const int last = std::clamp(plant.params.depth, 0, maximumVegetationLevels - 1);
    const bool sways = plant.windMode == 1 && HasWeights(plant);
    Mat4 distort;
    if (sways) {
        Mat4RotateEulerDegreesVec(distort, plant.swayDegrees);
        Mat4PostMultiply(distort, device.effectWorld);
    }
    SetRenderState(device, renderCull, cullBack);
    SetRenderState(device, renderBlend, blendOff);
    for (int level = plant.drawLastLevelOnly ? last : 0; level <= last; level++) {
        if (plant.levelBuffers[level] == nullptr) {
            continue;
        }
        const int texture = plant.levelTextures[level];
        const bool isLeaf = texture == plant.levelTextures[last];
        VertexBuffer* effect = &EnsureEffect(device, effects, isLeaf, sways);
        // An effect keeps the texture of the last plant where a number has none.
        const bool hasTexture = texture < 0 || TextureExists(device, texture);
        SetEffectTexture(effect, "Tex", hasTexture ? texture : whiteTexture);
        SetEffectConstant(effect, "Light", -light.direction);
        SetEffectConstant(effect, "Color", light.color);
        SetEffectConstant(effect, "Ambient", light.ambient);
        SetEffectConstant(effect, "Lamp", light.lamp - EffectCentre(device));
        SetEffectConstant(effect, "LampColor", light.lampColor);
        SetEffectConstant(effect, "LampReach",
                          {light.lampRange, 1 / (0.3f * light.lampRange), light.lampPower});
        SetEffectViewProj(effect, "VIEWPROJ");
        SetEffectWorld(effect, "WORLD");
        SetEffectPlacement(effect, "DISTORT", distort);
        SetCurrentEffectBuffer(device, effect);
        SetCurrentVertexBuffer(device, plant.levelBuffers[level].get());
        DrawVertexBuffer(device);
    }
    SetCurrentEffectBuffer(device, nullptr);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
}
