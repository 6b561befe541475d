#include "engine/shader/shader_names.h"

namespace {

constexpr Interpolant interpolants[] = {
    {vertexDiffuse, "oDiffuse", "Diffuse", "v0", "COLOR0"},
    {vertexSpecular, "oSpecular", "Specular", "v1", "COLOR1"},
    {vertexTexture0, "oTexture0", "Tex0", "t0", "TEXCOORD0"},
    {vertexTexture1, "oTexture1", "Tex1", "t1", "TEXCOORD1"},
    {vertexTexture2, "oTexture2", "Tex2", "t2", "TEXCOORD2"},
    {vertexTexture3, "oTexture3", "Tex3", "t3", "TEXCOORD3"},
    {vertexTexture4, "oTexture4", "Tex4", "t4", "TEXCOORD4"},
    {vertexTexture5, "oTexture5", "Tex5", "t5", "TEXCOORD5"},
    {vertexTexture6, "oTexture6", "Tex6", "t6", "TEXCOORD6"},
    {vertexTexture7, "oTexture7", "Tex7", "t7", "TEXCOORD7"},
};

constexpr VertexInput plainInputs[] = {
    {vertexPosition, "iPos", "v0", 4, "POSITION", "VertexPosition"},
    {vertexBlend, "", "v1", 4, "BLENDWEIGHT", "IWeights"},
    {vertexNormal, "iNorm", "v3", 3, "NORMAL", "VertexNormal"},
    {vertexDiffuse, "iDiffuse", "v5", 4, "COLOR0", "VertexColor"},
    {vertexSpecular, "iSpecular", "v6", 4, "COLOR1", "VertexSecondaryColor"},
    {vertexTexture0, "iTexture0", "v7", 2, "TEXCOORD0", "MultiTexCoord0"},
    {vertexTexture1, "iTexture1", "v8", 2, "TEXCOORD1", "MultiTexCoord1"},
    {vertexTexture2, "iTexture2", "v9", 2, "TEXCOORD2", "MultiTexCoord2"},
    {vertexTexture3, "iTexture3", "v10", 2, "TEXCOORD3", "MultiTexCoord3"},
};

constexpr VertexInput morphInputs[] = {
    {vertexMorph, "iPos", "v0", 4, "POSITION0", "VertexPosition"},
    {vertexMorph, "iNorm", "v3", 3, "NORMAL0", "VertexNormal"},
    {vertexMorph, "iTexture0", "v7", 2, "TEXCOORD0", "MultiTexCoord0"},
    {vertexMorph, "iPos2", "v1", 4, "POSITION1", "VertexPosition2"},
    {vertexMorph, "iNorm2", "v4", 3, "NORMAL1", "VertexNormal2"},
    {vertexMorph, "", "v8", 2, "TEXCOORD1", ""},
};

Operand Member(std::string_view structure, std::string_view member, int stored = 4) {
    Operand operand{std::string(structure) + std::string(member)};
    operand.stored = stored;
    return operand;
}

struct NumberName {
    std::string_view name;
    std::string_view constant;
    std::string_view component;
};

constexpr NumberName numberNames[] = {
    {"SCALAR_1DIV3", "trigo_cst3", "x"},  {"SCALAR_1DIV5", "trigo_cst4", "y"},
    {"SCALAR_1DIV10", "trigo_cst3", "w"}, {"SCALAR_1DIV4", "trigo_cst4", "w"},
    {"SCALAR_HALF", "trigo_cst2", "w"},   {"SCALAR_ZERO", "trigo_cst", "x"},
    {"SCALAR_ONE", "trigo_cst", "z"},     {"SCALAR_PI", "trigo_cst", "w"},
};

std::string ConstantText(const EffectCompilerState& state, std::string_view name) {
    return IsAssemblyTarget(state.target) ? MarkedConstant(name) : std::string(name);
}

// The effect's own names come before all others, and the first of two equal ones counts.
void AddConstants(ShaderNames& names, const EffectCompilerState& state,
                  std::span<const EffectConstant> constants) {
    for (size_t i = constants.size(); i-- > 0;) {
        ShaderName name{{ConstantText(state, constants[i].name)}, constants[i].arrayLength};
        if (constants[i].kind == ConstantKind::Matrix) {
            name.operand.form = OperandForm::Matrix;
        }
        names[constants[i].name] = std::move(name);
    }
}

void AddVertexNames(ShaderNames& names, const EffectCompilerState& state, int outputs,
                    bool inFunctions) {
    for (const VertexInput& input : plainInputs) {
        names[std::string(input.name)] = {};
    }
    for (const VertexInput& input : morphInputs) {
        names[std::string(input.name)] = {};
    }
    names.erase("");
    for (const VertexInput& input : VertexInputs(state.vertexFormat)) {
        if (!input.name.empty() && !inFunctions) {
            names[std::string(input.name)] = {Member("i.", input.member, input.components)};
        }
    }
    const bool hasBones = state.vertexFormat & vertexBlend;
    names["iWeights"] = {{hasBones ? "Weights" : ""}};
    names["iWIndices"] = {{hasBones ? "WInd" : ""}};
    names["oPos"] = {{inFunctions ? "" : "o.p0"}};
    for (const Interpolant& interpolant : interpolants) {
        const bool isWritten = (outputs & interpolant.bit) && !inFunctions;
        names[std::string(interpolant.output)] = {isWritten ? Member("o.", interpolant.member)
                                                            : Operand()};
    }
    AddConstants(names, state, state.constants);
}

void AddPixelNames(ShaderNames& names, const EffectCompilerState& state, int outputs,
                   bool inFunctions) {
    const std::string_view inputs = inFunctions ? "i" : "i.";
    names["Position"] = {Member(inputs, "p0"), 0, inFunctions};
    for (const Interpolant& interpolant : interpolants) {
        const bool isWritten = outputs & interpolant.bit;
        names[std::string(interpolant.input)] = {
            isWritten ? Member(inputs, interpolant.member) : Operand(), 0, inFunctions};
    }
    if (!inFunctions) {
        names["Out"] = {{"r0"}};
        if (state.depthOutput) {
            names["Depth"] = {NumberOperand("o.Depth")};
        }
    }
    AddConstants(names, state, state.pixelConstants);
    for (const std::string& vector : state.pixelVectors) {
        names[vector] = {{ConstantText(state, vector)}};
    }
}

} // namespace

ShaderNames NamesOfStage(const EffectCompilerState& state, EffectStage stage, int outputs,
                         bool inFunctions) {
    ShaderNames names;
    AddConstants(names, state, CommonConstants());
    for (const NumberName& number : numberNames) {
        names[std::string(number.name)] = {
            {ConstantText(state, number.constant), std::string(number.component)}};
    }
    for (auto& [name, common] : names) {
        common.isCommon = true;
    }
    names["SPRITEZVALUE"] = names["ZSCALE"] = {NumberOperand("0.00002f")};
    // The way that secondary textures run, which were drawn by the GPU: up only in OpenGL.
    names["SecondarySign"] = {NumberOperand(state.target == EffectTarget::Glsl ? "1.0f" : "-1.0f")};
    if (stage == EffectStage::Vertex) {
        AddVertexNames(names, state, outputs, inFunctions);
    } else {
        AddPixelNames(names, state, outputs, inFunctions);
    }
    return names;
}

bool IsAssemblyTarget(EffectTarget target) {
    return target == EffectTarget::Direct3D9Assembly || target == EffectTarget::ArbAssembly ||
           target == EffectTarget::Emulator;
}

std::string MarkedConstant(std::string_view name) {
    return "c." + std::string(name);
}

std::span<const EffectConstant> CommonConstants() {
    static const std::vector<EffectConstant> constants = [] {
        std::vector<EffectConstant> list;
        const auto add = [&](const char* name, std::vector<float> values) {
            list.push_back({.name = name, .values = std::move(values)});
        };
        add("trigo_mod", {3.14159274f, 0.159154937f, 6.28318548f, 4.71238899f});
        add("trigo_cst", {0, 1.57079637f, 1, 3.14159274f});
        add("trigo_cst2", {1 / 6.0f, 1 / 120.0f, 1 / 5040.0f, 0.5f});
        add("trigo_cst3", {1 / 3.0f, 2 / 15.0f, 17 / 315.0f, 0.1f});
        add("trigo_cst4", {-1 / 3.0f, 1 / 5.0f, -1 / 7.0f, 0.25f});
        add("zerocinq", {0.5f, 0.5f, 0.5f, 0});
        return list;
    }();
    return constants;
}

std::span<const Interpolant> Interpolants() {
    return interpolants;
}

std::vector<VertexInput> VertexInputs(int vertexFormat) {
    std::vector<VertexInput> inputs;
    if (vertexFormat & vertexMorph) {
        inputs.assign(std::begin(morphInputs), std::end(morphInputs));
    } else {
        for (const VertexInput& input : plainInputs) {
            if (vertexFormat & input.bit) {
                inputs.push_back(input);
            }
        }
    }
    return inputs;
}
