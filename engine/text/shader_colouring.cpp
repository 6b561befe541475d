#include "engine/text/shader_colouring.h"

#include <algorithm>
#include <unordered_map>

#include "engine/text/text_words.h"

const std::array<TextColour, 10> shaderColours = {{
    {1, 1, 1},
    {0, 0.75f, 0.75f},
    {1, 1, 0.6f},
    {0, 0.5f, 1},
    {1, 0.5f, 1},
    {1, 0.5f, 0},
    {1, 0.25f, 0.25f},
    {1, 1, 1},
    {1, 1, 1},
    {0.5f, 0.5f, 0.5f},
}};

namespace {

constexpr std::string_view typeWords[] = {
    "float",   "float2",  "float3",  "float4",  "vec2", "vec3",   "vec4",
    "vector2", "vector3", "vector4", "matrix4", "mat4", "matrix", "ZSCALE",
};

// Functions, inputs, outputs and the words of render states. The first one that fits completes a
// word, so the shorter and more common ones stand first.
constexpr std::string_view functionWords[] = {
    "sin",
    "cos",
    "tan",
    "asin",
    "acos",
    "atan2",
    "atan",
    "max",
    "min",
    "coord",
    "floor",
    "clamp",
    "saturate",
    "sat",
    "trunc",
    "round",
    "dotbx2",
    "dot",
    "dot4",
    "dot_sat",
    "borderize",
    "getImpostorPosition",
    "getImpostorRadius",
    "RGBToTwoValue16",
    "TwoValue16ToRGB",
    "sample",
    "samplesecondary",
    "samplesecondaryhalf",
    "samplehalf",
    "sampleVS",
    "sampleVShalf",
    "sampleVSOffset",
    "sampleVSOffsetClamp",
    "sampleLOD",
    "samplesecondaryVS",
    "samplesecondaryhalf16",
    "samplehalf16",
    "sampleVShalf16",
    "samplesecondaryVShalf16",
    "samplesecondaryVShalf",
    "halfValue16ToRGB",
    "EyePositionRelative",
    "DisplacementOffset",
    "AddDisplacementOffset",
    "mul_x4",
    "mul_x2",
    "mul_sat",
    "mul",
    "reciprocal",
    "rcp",
    "fractionnal",
    "fract",
    "frac",
    "frc",
    "FallOffRange",
    "FallOffRangeNorm",
    "FallOffRangeValue",
    "CompleteFallOffRange",
    "CompleteFallOffRangeValue",
    "ProcessShadowCoord",
    "CalculateShadowMapping",
    "CalculateShadowMappingIntegrate",
    "NormalReflection",
    "RelativeToNormal",
    "HalfScale",
    "HalfScaleNormalize",
    "HalfScaleNorm",
    "BoundsViewIntegrate",
    "cmp",
    "compare",
    "refract",
    "reflect",
    "mix_sat",
    "lerp_sat",
    "mix",
    "lerp",
    "smoothstep",
    "normalise",
    "normalize",
    "norm",
    "norme",
    "normal",
    "inv",
    "lit",
    "bx2",
    "log",
    "log2",
    "exp",
    "exp2",
    "abs",
    "tgt",
    "tangent",
    "cross",
    "mod",
    "degrees",
    "radians",
    "rsq",
    "rsqrt",
    "sqrt",
    "normal_interpolation",
    "interpolation",
    "normal_interpolate",
    "interpolate",
    "load",
    "scale",
    "QuarterInterpolate",
    "QuarterInterpolateSin",
    "Quarter",
    "GetPosition",
    "GetNormal",
    "GetPositionMatrix",
    "GetNormalMatrix",
    "SecondarySign",
    "ScaleToSecondary",
    "BoundsView",
    "BoundsViewAffect",
    "RGBToSignedValue16",
    "SignedValue16ToRGB",
    "RGBToValue16",
    "Value16ToRGB",
    "RGBToSignedValue",
    "SignedValueToRGB",
    "RGBToValue",
    "ValueToRGB",
    "equation",
    "plane",
    "pow",
    "sge",
    "slt",
    "Out",
    "Depth",
    "Version300",
    "Model3",
    "Model3NoFlow",
    "Model2X",
    "Model2x",
    "Shaders",
    "oTexture0",
    "oTexture1",
    "oTexture2",
    "oTexture3",
    "oTexture4",
    "oTexture5",
    "oTexture6",
    "oTexture7",
    "oDiffuse",
    "oSpecular",
    "oPos",
    "iPos",
    "iNorm",
    "iPos2",
    "iNorm2",
    "iTexture0",
    "iTexture1",
    "iTexture2",
    "iTexture3",
    "iTexture4",
    "iTexture5",
    "iTexture6",
    "iTexture7",
    "iDiffuse",
    "iSpecular",
    "iWeights",
    "iWIndices",
    "Tex0",
    "Tex1",
    "Tex2",
    "Tex3",
    "Tex4",
    "Tex5",
    "Tex6",
    "Tex7",
    "Diffuse",
    "Specular",
    "InvDstColor",
    "InvSrcColor",
    "InvDstAlpha",
    "InvSrcAlpha",
    "Current",
    "Texture",
    "TextureVS",
    "Smooth",
    "DstColor",
    "SrcColor",
    "DstAlpha",
    "SrcAlpha",
    "Render",
    "Stencil",
    "TwoSided",
    "ZBuffer",
    "Stencil_NoZTest",
    "Ccw",
    "Cw",
    "Cull",
    "BothZ",
    "Both",
    "Increment",
    "Decrement",
    "Set_One",
    "Equal_Zero",
    "Equal_One",
    "Always",
    "Not_One",
    "Not_Zero",
    "LEqual_One",
    "GEqual_One",
    "Flat",
    "Offset_0",
    "Offset_1",
    "Offset_2",
    "Offset_3",
    "Offset_4",
    "Offset_5",
    "Offset_6",
    "Offset_7",
    "Never",
    "Less",
    "Equal",
    "LEqual",
    "GEqual",
    "NotEqual",
    "Greater",
    "SelectArg1",
    "SelectArg2",
    "AddSigned",
    "AddSigned2x",
    "Modulate",
    "Modulate2x",
    "Add",
    "Blend",
    "SrcBlend",
    "DstBlend",
    "RenderTarget",
    "AlphaTest",
    "AlphaRef",
    "AlphaFunc",
    "Min",
    "Mag",
    "Mip",
    "ShadeMode",
    "TextureCoordinate",
    "ZBufferWrite",
    "ZBias",
    "ZFunc",
    "ColorOp",
    "AlphaOp",
    "ColorArg1",
    "ColorArg2",
    "AlphaArg1",
    "AlphaArg2",
    "Zero",
    "One",
    "Dot3",
    "True",
    "False",
    "Linear",
    "Point",
    "TexCoo0",
    "TexCoo1",
    "TexCoo2",
    "TexCoo3",
    "Enable",
    "Disable",
    "interpolate_base",
    "normal_interpolate_base",
};

constexpr std::string_view sectionWords[] = {
    "TEXTURE",      "TEXTUREVS",    "FLOAT",     "VECTOR",      "PSVECTOR", "MATRIX",
    "PSMATRIX",     "PSCONST",      "CONST",     "MAPPING0",    "MAPPING1", "MAPPING2",
    "MAPPING3",     "MAPPING4",     "MAPPING5",  "MAPPING6",    "MAPPING7", "DIFFUSE",
    "SPECULAR",     "SHADER",       "FUNCTIONS", "PSFUNCTIONS", "POSITION", "DEFINES",
    "VERTEXFORMAT", "RENDER_STATE", "PASS0",     "PASS1",       "PASS2",    "PASS3",
    "TECHNIQUE",    "XYZ",          "BLEND",     "NORMAL",      "MORPH",    "TEX0",
    "TEX1",         "TEX2",         "TEX3",      "END",
};

constexpr std::string_view controlWords[] = {
    "iter", "rep", "endrep", "break", "continue", "discard", "if", "else", "return",
};

// What the editor proposes, and what the debuggers do if it begins alike.
constexpr std::pair<std::string_view, std::string_view> debuggerWords[] = {
    {"BoundsViewIntegrate", "BoundsView"},
    {"BothZ", "Both"},
    {"QuarterInterpolate", "QuarterInterpolateSin"},
    {"RGBToSignedValue16", "RGBToSignedValue"},
    {"SignedValue16ToRGB", "SignedValueToRGB"},
    {"RGBToValue16", "RGBToValue"},
    {"Value16ToRGB", "ValueToRGB"},
};

using WordTable = std::unordered_map<std::string_view, ShaderColour>;

const WordTable& ShaderWords() {
    static const WordTable words = [] {
        WordTable table;
        for (const std::string_view word : typeWords) {
            table.try_emplace(word, ShaderColour::Type);
        }
        for (const std::string_view word : functionWords) {
            table.try_emplace(word, ShaderColour::Quoted);
        }
        for (const std::string_view word : sectionWords) {
            table.try_emplace(word, ShaderColour::Operator);
        }
        return table;
    }();
    return words;
}

} // namespace

ShaderColour ClassifyShaderCharacter(std::string_view line, int column) {
    constexpr std::string_view operators = "(){}[];,.+*-/%$&|^><=!";
    const char c = line[column];
    if (!MemberWordAt(line, column).empty()) {
        return ShaderColour::Member;
    }
    if (std::ranges::find(controlWords, LetterWordAt(line, column)) != std::end(controlWords)) {
        return ShaderColour::Type;
    }
    if (operators.find(c) != operators.npos) {
        return ShaderColour::Operator;
    }
    if (c == '"' || c == '\'') {
        return ShaderColour::Quoted;
    }
    const WordTable& words = ShaderWords();
    if (const auto found = words.find(IdentifierAtIndex(line, column)); found != words.end()) {
        return found->second;
    }
    if (!IsDigit(c)) {
        return ShaderColour::Plain;
    }
    while (column > 0 && IsDigit(line[column - 1])) {
        column--;
    }
    return column > 0 && IsLetter(line[column - 1]) ? ShaderColour::Plain : ShaderColour::Number;
}

void ColourShaderLine(std::string_view line, std::vector<ShaderColour>& colours) {
    colours.assign(line.size(), ShaderColour::Comment);
    bool isQuoted = false, isApostrophed = false, isInReference = false;
    for (size_t i = 0; i < line.size(); i++) {
        const char c = line[i];
        isQuoted = isQuoted != (c == '"');
        isInReference = isInReference != (c == '$');
        isApostrophed = isApostrophed != (c == '\'');
        if (c == '#' || (!isQuoted && !isApostrophed && line.substr(i, 2) == "//")) {
            return;
        }
        if (isInReference) {
            colours[i] = ShaderColour::Operator;
        } else if (isQuoted || isApostrophed) {
            colours[i] = ShaderColour::Quoted;
        } else {
            colours[i] = ClassifyShaderCharacter(line, static_cast<int>(i));
        }
    }
}

std::string_view ShaderWordCompletion(std::string_view prefix, ShaderWordOrder order) {
    const auto fits = [&](std::string_view word) {
        return !prefix.empty() && word.starts_with(prefix);
    };
    for (const std::span<const std::string_view> words :
         {std::span<const std::string_view>(typeWords),
          std::span<const std::string_view>(functionWords),
          std::span<const std::string_view>(sectionWords)}) {
        const auto found = std::ranges::find_if(words, fits);
        if (found == words.end()) {
            continue;
        }
        for (const auto& [ofEditor, ofDebuggers] : debuggerWords) {
            if (order == ShaderWordOrder::Debuggers && *found == ofEditor && fits(ofDebuggers)) {
                return ofDebuggers;
            }
        }
        return *found;
    }
    return {};
}
