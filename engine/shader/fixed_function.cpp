#include "engine/shader/fixed_function.h"

#include <algorithm>
#include <string>

#include "engine/shader/shader_names.h"
#include "platform/basics/text_numbers.h"

namespace {

void AddLine(EffectPass& pass, std::string text) {
    pass.pixel.main.lines.push_back({std::move(text)});
}

struct StageOperation {
    int value;
    const char* color;
    const char* alpha;
};

constexpr StageOperation operations[] = {
    {stateModulate, "r0.xyz = r1.xyz * r2.xyz;", "r0.w = r1.w * r2.w;"},
    {stateAdd, "r0.xyz = r1.xyz + r2.xyz;", "r0.w = r1.w + r2.w;"},
    {stateSubtract, "r0.xyz = r1.xyz - r2.xyz;", "r0.w = r1.w - r2.w;"},
    {stateSelectArg1, "r0.xyz = r1.xyz;", "r0.w = r1.w;"},
    {stateSelectArg2, "r0.xyz = r2.xyz;", "r0.w = r2.w;"},
    {stateModulate2x, "r0.xyz = 2.0f * r1.xyz * r2.xyz;", nullptr},
    {stateAddSigned, "r0.xyz = r1.xyz - 0.5f + (r2.xyz - 0.5f);", nullptr},
    {stateAddSigned2x, "r0.xyz = 2.0f * (r1.xyz - 0.5f + (r2.xyz - 0.5f));", nullptr},
    {stateDot3, "r0.xyz = float3(1.0f,1.0f,1.0f) * (2.0f * dot( r1.xyz - 0.5f , r2.xyz - 0.5f ));",
     nullptr},
};

// An input of the pixel program, or what counts when the vertex program doesn't write it.
std::string Input(const EffectPass& pass, int bit, const std::string& otherwise) {
    const auto input = std::ranges::find(Interpolants(), bit, &Interpolant::bit);
    return pass.outputs & bit ? "i." + std::string(input->member) : otherwise;
}

void AddArgument(EffectPass& pass, int stage, int source, const std::string& target) {
    constexpr int coordinates[] = {vertexTexture0, vertexTexture1, vertexTexture2, vertexTexture3};
    const std::string white = "float4(1.0f,1.0f,1.0f,1.0f)";
    const std::string black = "float4(0.0f,0.0f,0.0f,0.0f)";
    const std::string& texture = pass.renderStates.textures[stage];
    if (source == stateTexture) {
        const std::string place = Input(pass, coordinates[stage], black) + ".xy";
        AddLine(pass, target + " = " +
                          (texture.empty() ? white : texture + ".Sample(smp, " + place + ")") +
                          ";");
    } else if (source == stateDiffuse) {
        AddLine(pass, target + " = " + Input(pass, vertexDiffuse, white) + ";");
    } else if (source == stateSpecular) {
        AddLine(pass, target + " = " + Input(pass, vertexSpecular, black) + ";");
    } else if (source == stateCurrent && stage > 0) {
        AddLine(pass, target + " = r0;");
    }
}

} // namespace

void AddAlphaTest(EffectPass& pass) {
    const auto& slots = pass.renderStates.slots;
    if (slots[slotAlphaTest] != stateTrue || slots[slotAlphaFunc] == stateAlways) {
        return;
    }
    const int reference = slots[slotAlphaRef] == stateNotSet ? 16 : slots[slotAlphaRef];
    const std::string value = FormatFixed(reference * 0.003921569f, 3) + "f";
    // Pixels that fail. Equal means: the same in 256 steps.
    std::string failing = "r0.a<" + value;
    switch (slots[slotAlphaFunc]) {
        case stateLess:
            failing = "r0.a>=" + value;
            break;
        case stateLessEqual:
            failing = "r0.a>" + value;
            break;
        case stateGreater:
            failing = "r0.a<=" + value;
            break;
        case stateEqual:
            failing = "abs(r0.a-" + value + ")>0.002f";
            break;
        case stateNotEqual:
            failing = "abs(r0.a-" + value + ")<=0.002f";
            break;
        case stateNever:
            failing = "true";
            break;
        default:
            break;
    }
    AddLine(pass, "if (" + failing + ")");
    AddLine(pass, "{");
    AddLine(pass, "discard;");
    AddLine(pass, "}");
}

void AddTextureStages(EffectPass& pass) {
    constexpr int stages = 4;
    const auto& slots = pass.renderStates.slots;
    pass.pixel.main.registers.assign(3, RegisterType::Vector);
    // Without a first stage there are no later ones either.
    if (slots[slotColorOp0] == stateNotSet || slots[slotColorOp0] == stateDisable) {
        AddLine(pass, "r0 = float4(1.0f,1.0f,1.0f,1.0f);");
        return;
    }
    for (int stage = 0; stage < stages; stage++) {
        if (slots[slotColorOp0 + stage] == stateNotSet) {
            continue;
        }
        AddArgument(pass, stage, slots[slotColorArg1_0 + stage], "r1");
        AddArgument(pass, stage, slots[slotColorArg2_0 + stage], "r2");
        for (const StageOperation& operation : operations) {
            if (operation.value == slots[slotColorOp0 + stage]) {
                AddLine(pass, operation.color);
            }
        }
        for (const StageOperation& operation : operations) {
            if (operation.value == slots[slotAlphaOp0 + stage] && operation.alpha) {
                AddLine(pass, operation.alpha);
            }
        }
        const int alpha = slots[slotAlphaOp0];
        if (stage == 0 && (alpha == stateDisable || alpha == stateNotSet)) {
            AddLine(pass, "r0.w = 1.0f;");
        }
    }
}
