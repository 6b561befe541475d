#include "engine/shader/hlsl_programs.h"

#include "engine/shader/fsr_functions.h"
#include "engine/shader/operands.h"
#include "engine/shader/program_writer.h"
#include "engine/shader/shader_names.h"

namespace {

std::string Number(int number) {
    return std::to_string(number);
}

// "float4x4 PALETTE[26];"
std::string Declaration(const EffectConstant& constant) {
    const std::string type = constant.kind == ConstantKind::Matrix ? "float4x4 " : "float4 ";
    const std::string size =
        constant.arrayLength > 0 ? "[" + Number(constant.arrayLength) + "]" : "";
    return type + constant.name + size + ";";
}

void AddDefinitions(ProgramWriter& writer, const std::vector<EffectConstant>& constants,
                    const StageProgram& program) {
    const std::vector<const EffectConstant*> defined = DefinedConstants(constants, program);
    for (const EffectConstant* constant : defined) {
        const std::string type = constant->kind == ConstantKind::Matrix ? "float4x4 " : "float4 ";
        AddDeclaration(
            writer,
            "static const " + type + constant->name + " = { " + ValueText(*constant) + " };",
            constant->name);
    }
    if (!defined.empty()) {
        AddLine(writer, "");
    }
}

void AddTextures(ProgramWriter& writer, const std::vector<std::string>& textures) {
    for (size_t i = 0; i < textures.size(); i++) {
        AddDeclaration(writer,
                       "Texture2D " + textures[i] + " : register(t" + std::to_string(i) + ");",
                       textures[i]);
    }
    AddLine(writer, "");
}

// What goes from the vertex program to the pixel program.
void AddOutputStructure(ProgramWriter& writer, const EffectPass& effectPass, int pass) {
    AddLines(writer, {"struct VS_OUTPUT" + Number(pass), "{", "float4 p0 : SV_POSITION;"});
    for (const Interpolant& interpolant : Interpolants()) {
        if (effectPass.outputs & interpolant.bit) {
            AddLine(writer, "float4 " + std::string(interpolant.member) + " : " +
                                std::string(interpolant.semantic) + ";");
        }
    }
    AddLines(writer, {"};", ""});
}

void AddInputStructure(ProgramWriter& writer, int vertexFormat) {
    AddLines(writer, {"struct VS_INPUT", "{"});
    for (const VertexInput& input : VertexInputs(vertexFormat)) {
        AddLine(writer, VectorType(input.components) + " " + std::string(input.member) + " : " +
                            std::string(input.semantic) + ";");
    }
    AddLines(writer, {"};", ""});
}

} // namespace

ShaderText WriteHlslVertexShader(const EffectCompilerState& state, int pass) {
    const EffectPass& effectPass = state.passes[pass];
    ProgramWriter writer{state};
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
    if (HasBones(state)) {
        AddLines(writer, {"static int4 WInd;", "static float4 Weights;", ""});
    }
    AddInputStructure(writer, state.vertexFormat);
    AddOutputStructure(writer, effectPass, pass);
    AddFunctions(writer, effectPass.vertex);

    const std::string structure = "VS_OUTPUT" + Number(pass);
    AddLine(writer, structure + " RenderPassVS" + Number(pass) + "(VS_INPUT i)");
    AddLines(writer, {"{", structure + " o;", ""});
    AddVertexBody(writer, effectPass);
    AddLines(writer, {"return o;", "}", ""});
    return writer.result;
}

ShaderText WriteHlslPixelShader(const EffectCompilerState& state, int pass) {
    const EffectPass& effectPass = state.passes[pass];
    const StageProgram& program = effectPass.pixel;
    ProgramWriter writer{state};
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
