#include "engine/shader/hlsl_programs.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "engine/shader/fsr_functions.h"
#include "engine/shader/operands.h"
#include "engine/shader/shader_names.h"
#include "platform/basics/text_numbers.h"

namespace {

struct TextWriter {
    const EffectCompilerState& state;
    ShaderText result = {};
    int depth = 0; // of braces
};

// Indented by the braces around it.
void AddLine(TextWriter& writer, std::string_view line, int sourceLine = -1) {
    writer.depth -= line.starts_with('}');
    writer.result.text.append(2 * std::max(writer.depth, 0), ' ');
    writer.result.text += line;
    writer.result.text += '\n';
    writer.result.sourceLines.push_back(sourceLine);
    writer.depth += line.starts_with('{');
}

void AddLines(TextWriter& writer, std::initializer_list<std::string_view> lines) {
    for (const std::string_view line : lines) {
        AddLine(writer, line);
    }
}

// A line that declares what the source calls so.
void AddDeclaration(TextWriter& writer, std::string_view line, const std::string& name) {
    const auto found = writer.state.declarationLines.find(name);
    AddLine(writer, line, found == writer.state.declarationLines.end() ? -1 : found->second);
}

std::string Number(int number) {
    return std::to_string(number);
}

// ---- Declarations ----

// "float4x4 PALETTE[26];"
std::string Declaration(const EffectConstant& constant) {
    const std::string type = constant.kind == ConstantKind::Matrix ? "float4x4 " : "float4 ";
    const std::string size =
        constant.arrayLength > 0 ? "[" + Number(constant.arrayLength) + "]" : "";
    return type + constant.name + size + ";";
}

// "static const float4 one = { 1.00000000f,... };"
std::string Definition(const EffectConstant& constant) {
    std::string values;
    for (const float value : constant.values) {
        values += (values.empty() ? "" : ",") + FormatFixed(value, 8) + "f";
    }
    const std::string type = constant.kind == ConstantKind::Matrix ? "float4x4 " : "float4 ";
    return "static const " + type + constant.name + " = { " + values + " };";
}

void AddDefinitions(TextWriter& writer, std::span<const EffectConstant> constants,
                    const StageProgram& program) {
    bool any = false;
    const auto add = [&](const EffectConstant& constant) {
        AddDeclaration(writer, Definition(constant), constant.name);
        any = true;
    };
    for (const EffectConstant& constant : constants) {
        if (!constant.values.empty()) {
            add(constant);
        }
    }
    for (const EffectConstant& constant : CommonConstants()) {
        if (std::ranges::find(program.usedConstants, constant.name) !=
            program.usedConstants.end()) {
            add(constant);
        }
    }
    if (any) {
        AddLine(writer, "");
    }
}

void AddTextures(TextWriter& writer, const std::vector<std::string>& textures) {
    for (size_t i = 0; i < textures.size(); i++) {
        AddDeclaration(writer,
                       "Texture2D " + textures[i] + " : register(t" + std::to_string(i) + ");",
                       textures[i]);
    }
    AddLine(writer, "");
}

// What goes from the vertex program to the pixel program.
void AddOutputStructure(TextWriter& writer, const EffectPass& effectPass, int pass) {
    AddLines(writer, {"struct VS_OUTPUT" + Number(pass), "{", "float4 p0 : SV_POSITION;"});
    for (const Interpolant& interpolant : Interpolants()) {
        if (effectPass.outputs & interpolant.bit) {
            AddLine(writer, "float4 " + std::string(interpolant.member) + " : " +
                                std::string(interpolant.semantic) + ";");
        }
    }
    AddLines(writer, {"};", ""});
}

void AddInputStructure(TextWriter& writer, int vertexFormat) {
    AddLines(writer, {"struct VS_INPUT", "{"});
    for (const VertexInput& input : VertexInputs(vertexFormat)) {
        AddLine(writer, VectorType(input.components) + " " + std::string(input.member) + " : " +
                            std::string(input.semantic) + ";");
    }
    AddLines(writer, {"};", ""});
}

// ---- Code ----

void AddRegisters(TextWriter& writer, const ShaderCode& code) {
    constexpr std::string_view types[] = {"", "float4 r", "float r", "float4x4 r"};
    for (size_t i = 0; i < code.registers.size(); i++) {
        if (code.registers[i] != RegisterType::Unused) {
            AddLine(writer, std::string(types[static_cast<int>(code.registers[i])]) +
                                std::to_string(i) + ";");
        }
    }
}

void AddCode(TextWriter& writer, const ShaderCode& code) {
    for (const GeneratedLine& line : code.lines) {
        AddLine(writer, line.text, line.sourceLine);
    }
}

void AddFunctions(TextWriter& writer, const StageProgram& program) {
    for (const TranslatedFunction& function : program.functions) {
        AddLine(writer, function.header.text, function.header.sourceLine);
        AddLine(writer, "{");
        AddRegisters(writer, function.code);
        AddCode(writer, function.code);
        AddLines(writer, {"}", ""});
    }
}

// Each weight comes with the number of its bone: twice the number plus the weight.
void AddBoneDecoding(TextWriter& writer) {
    AddLine(writer, "float4 IWeights = i.v1;");
    for (const char component : std::string_view("wzyx")) {
        const std::string c(1, component);
        AddLine(writer, "WInd." + c + " = int(IWeights." + c + "/2.0f);");
        AddLine(writer, "Weights." + c + " = IWeights." + c + " - (float(WInd." + c + ")*2.0f);");
    }
}

} // namespace

ShaderText WriteHlslVertexShader(const EffectCompilerState& state, int pass) {
    const EffectPass& effectPass = state.passes[pass];
    const bool hasBones = (state.vertexFormat & vertexBlend) && !(state.vertexFormat & vertexMorph);
    TextWriter writer{state};
    AddLines(writer, {"cbuffer vs_constants : register(b0)", "{"});
    for (const EffectConstant& constant : state.constants) {
        if (constant.values.empty()) {
            AddDeclaration(writer, Declaration(constant), constant.name);
        }
    }
    AddLines(writer, {"};", ""});
    AddDefinitions(writer, state.constants, effectPass.vertex);
    AddTextures(writer, state.vertexTextures);
    if (!state.vertexTextures.empty()) {
        AddLines(writer, {"SamplerState smpvs : register(s0);", ""});
    }
    if (hasBones) {
        AddLines(writer, {"static int4 WInd;", "static float4 Weights;", ""});
    }
    AddInputStructure(writer, state.vertexFormat);
    AddOutputStructure(writer, effectPass, pass);
    AddFunctions(writer, effectPass.vertex);

    const std::string structure = "VS_OUTPUT" + Number(pass);
    AddLine(writer, structure + " RenderPassVS" + Number(pass) + "(VS_INPUT i)");
    AddLines(writer, {"{", structure + " o;", ""});
    AddRegisters(writer, effectPass.vertex.main);
    for (const Interpolant& interpolant : Interpolants()) { // outputs may be written in pieces
        if (effectPass.outputs & interpolant.bit) {
            AddLine(writer,
                    "o." + std::string(interpolant.member) + " = float4(0.0f,0.0f,0.0f,0.0f);");
        }
    }
    AddLine(writer, "");
    if (hasBones) {
        AddBoneDecoding(writer);
    }
    AddCode(writer, effectPass.vertex.main);
    AddLine(writer, "");
    if (effectPass.outputs & vertexDiffuse) {
        AddLine(writer, "o.v0 = clamp( o.v0, 0.0f, 1.0f);");
    }
    AddLines(writer, {"return o;", "}", ""});
    return writer.result;
}

ShaderText WriteHlslPixelShader(const EffectCompilerState& state, int pass) {
    const EffectPass& effectPass = state.passes[pass];
    const StageProgram& program = effectPass.pixel;
    TextWriter writer{state};
    if (!state.pixelVectors.empty()) {
        AddLines(writer, {"cbuffer ps_constants : register(b0)", "{"});
        for (const std::string& vector : state.pixelVectors) {
            AddDeclaration(writer, "float4 " + vector + ";", vector);
        }
        AddLines(writer, {"};", ""});
    }
    AddTextures(writer, state.textures);
    AddLines(writer, {"struct PS_OUTPUT", "{", "float4 Out : SV_Target;"});
    if (state.depthOutput) {
        AddLine(writer, "float Depth : SV_Depth;");
    }
    AddLines(writer, {"};", ""});
    AddOutputStructure(writer, effectPass, pass);
    if (!state.textures.empty()) {
        AddLines(writer, {"SamplerState smp : register(s0);", ""});
    }
    AddDefinitions(writer, state.pixelConstants, program);
    std::vector<std::string> copied; // inputs that functions read
    if (program.functionsReadInputs) {
        copied.push_back("p0");
        for (const Interpolant& interpolant : Interpolants()) {
            if (effectPass.outputs & interpolant.bit) {
                copied.emplace_back(interpolant.member);
            }
        }
        for (const std::string& member : copied) {
            AddLine(writer, "static float4 i" + member + ";");
        }
        AddLine(writer, "");
    }
    AddFunctions(writer, program);
    for (const std::string_view line : FsrFunctionLines(program.fsr)) {
        AddLine(writer, line);
    }
    AddLine(writer, "");

    AddLine(writer, "PS_OUTPUT RenderPassPS" + Number(pass) + "(VS_OUTPUT" + Number(pass) + " i)");
    AddLines(writer, {"{", "PS_OUTPUT o;"});
    for (const std::string& member : copied) {
        AddLine(writer, "i" + member + " = i." + member + ";");
    }
    if (state.depthOutput) {
        AddLine(writer, "o.Depth = i.p0.z;");
    }
    AddLine(writer, "");
    AddRegisters(writer, program.main);
    AddLine(writer, "");
    AddCode(writer, program.main);
    AddLines(writer, {"o.Out = r0;", "return o;", "}", ""});
    return writer.result;
}

int MapGeneratedLineToScript(const ShaderText& text, int line) {
    const int last = std::min(line, static_cast<int>(text.sourceLines.size()));
    for (int i = last - 1; i >= 0; i--) {
        if (text.sourceLines[i] >= 0) {
            return text.sourceLines[i];
        }
    }
    return -1;
}
