#include "engine/shader/hlsl_programs.h"

#include <algorithm>

#include "engine/shader/fsr_functions.h"
#include "engine/shader/operands.h"
#include "engine/shader/program_writer.h"
#include "engine/shader/shader_names.h"

namespace {

std::string Number(size_t number) {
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
        AddDeclaration(writer, "Texture2D " + textures[i] + " : register(t" + Number(i) + ");",
                       textures[i]);
    }
    AddLine(writer, "");
}

// What the pixel program gives.
void AddPixelStructure(ProgramWriter& writer) {
    const bool isModel3 = writer.state.target == EffectTarget::Direct3D9;
    AddLines(writer, {"struct PS_OUTPUT", "{",
                      isModel3 ? "float4 Out : COLOR0;" : "float4 Out : SV_Target;"});
    if (writer.state.depthOutput) {
        AddLine(writer, isModel3 ? "float Depth : DEPTH;" : "float Depth : SV_Depth;");
    }
    AddLines(writer, {"};", ""});
}

// What goes from the vertex program to the pixel program.
void AddOutputStructure(ProgramWriter& writer, int pass) {
    const bool isModel3 = writer.state.target == EffectTarget::Direct3D9;
    AddLines(writer, {"struct VS_OUTPUT" + Number(pass), "{",
                      isModel3 ? "float4 p0 : POSITION;" : "float4 p0 : SV_POSITION;"});
    for (const Interpolant& interpolant : Interpolants()) {
        if (writer.state.passes[pass].outputs & interpolant.bit) {
            AddLine(writer, "float4 " + std::string(interpolant.member) + " : " +
                                std::string(interpolant.semantic) + ";");
        }
    }
    AddLines(writer, {"};", ""});
}

void AddInputStructure(ProgramWriter& writer) {
    AddLines(writer, {"struct VS_INPUT", "{"});
    for (const VertexInput& input : VertexInputs(writer.state.vertexFormat)) {
        AddLine(writer, VectorType(input.components) + " " + std::string(input.member) + " : " +
                            std::string(input.semantic) + ";");
    }
    AddLines(writer, {"};", ""});
}

// ---- Entry points ----

void AddVertexEntry(ProgramWriter& writer, int pass) {
    const EffectPass& effectPass = writer.state.passes[pass];
    AddFunctions(writer, effectPass.vertex);
    const std::string structure = "VS_OUTPUT" + Number(pass);
    AddLine(writer, structure + " RenderPassVS" + Number(pass) + "(VS_INPUT i)");
    AddLines(writer, {"{", structure + " o;", ""});
    AddVertexBody(writer, effectPass);
    AddLines(writer, {"return o;", "}", ""});
}

// Members of the pixel program's inputs that its functions read, and so get copies of.
std::vector<std::string> CopiedInputs(const EffectPass& effectPass) {
    std::vector<std::string> copied;
    if (effectPass.pixel.functionsReadInputs) {
        copied.push_back("p0");
        for (const Interpolant& interpolant : Interpolants()) {
            if (effectPass.outputs & interpolant.bit) {
                copied.emplace_back(interpolant.member);
            }
        }
    }
    return copied;
}

void AddPixelEntry(ProgramWriter& writer, int pass) {
    const EffectPass& effectPass = writer.state.passes[pass];
    const StageProgram& program = effectPass.pixel;
    AddFunctions(writer, program);
    for (const std::string_view line : FsrFunctionLines(program.fsr)) {
        AddLine(writer, line);
    }
    AddLine(writer, "");
    AddLine(writer, "PS_OUTPUT RenderPassPS" + Number(pass) + "(VS_OUTPUT" + Number(pass) + " i)");
    AddLines(writer, {"{", "PS_OUTPUT o;"});
    for (const std::string& member : CopiedInputs(effectPass)) {
        AddLine(writer, "i" + member + " = i." + member + ";");
    }
    if (writer.state.depthOutput) {
        AddLine(writer, "o.Depth = i.p0.z;");
    }
    AddLine(writer, "");
    AddRegisters(writer, program.main);
    AddLine(writer, "");
    AddCode(writer, program.main);
    AddLines(writer, {"o.Out = r0;", "return o;", "}", ""});
}

// ---- Effect files ----

// Shader model 3 numbers its samplers, by the order of the textures.
std::string Model3Sample(const EffectCompilerState& state, const TextureSample& sample) {
    const std::vector<std::string>& textures =
        sample.inVertexProgram ? state.vertexTextures : state.textures;
    const size_t number = std::ranges::find(textures, sample.texture) - textures.begin();
    const std::string sampler = (sample.inVertexProgram ? "svs" : "s") + Number(number) + ", ";
    return sample.firstLevel ? "tex2Dlod(" + sampler + "float4(" + sample.place + ",0,0))"
                             : "tex2D(" + sampler + sample.place + ")";
}

void AddModel3Samplers(ProgramWriter& writer, const std::vector<std::string>& textures,
                       const std::string& prefix, const std::string& levelFilter) {
    for (size_t i = 0; i < textures.size(); i++) {
        AddLines(writer, {"sampler " + prefix + Number(i) + " = ", "sampler_state", "{",
                          "Texture = <" + textures[i] + ">;", "MipFilter = " + levelFilter + ";",
                          "MinFilter = LINEAR;", "MagFilter = LINEAR;", "};"});
    }
    AddLine(writer, "");
}

void AddEffectConstant(ProgramWriter& writer, const EffectConstant& constant,
                       const std::string& name) {
    const std::string type = constant.kind == ConstantKind::Matrix ? "float4x4 " : "float4 ";
    AddDeclaration(writer, type + name + " = { " + ValueText(constant) + " };", constant.name);
}

void AddTechnique(ProgramWriter& writer) {
    const bool isModel3 = writer.state.target == EffectTarget::Direct3D9;
    AddLines(writer, {"", isModel3 ? "TECHNIQUE T0" : "technique10 T0", "{"});
    for (size_t pass = 0; pass < writer.state.passes.size(); pass++) {
        const std::string entry = Number(pass) + "()";
        AddLines(writer, {"", (isModel3 ? "PASS P" : "pass P") + Number(pass), "{", ""});
        if (isModel3) {
            AddLines(writer, {"VertexShader = compile vs_3_0 RenderPassVS" + entry + ";", "",
                              "PixelShader  = compile ps_3_0 RenderPassPS" + entry + ";", ""});
            for (const std::string& line :
                 PassStateLines(writer.state.passes[pass].renderStates, true)) {
                AddLine(writer, line);
            }
        } else {
            AddLines(writer,
                     {"SetVertexShader(CompileShader(vs_4_0, RenderPassVS" + entry + "));", "",
                      "SetPixelShader(CompileShader(ps_4_0, RenderPassPS" + entry + "));", "",
                      "SetGeometryShader(NULL);", ""});
        }
        AddLines(writer, {"", "}"});
    }
    AddLines(writer, {"}", ""});
}

} // namespace

ShaderText WriteHlslVertexShader(const EffectCompilerState& state, int pass) {
    ProgramWriter writer{state};
    AddLines(writer, {"cbuffer vs_constants : register(b0)", "{"});
    for (const EffectConstant& constant : state.constants) {
        if (constant.values.empty()) {
            AddDeclaration(writer, Declaration(constant), constant.name);
        }
    }
    AddLines(writer, {"};", ""});
    AddDefinitions(writer, state.constants, state.passes[pass].vertex);
    AddTextures(writer, state.vertexTextures);
    if (!state.vertexTextures.empty()) {
        AddLines(writer, {"SamplerState smpvs : register(s0);", ""});
    }
    if (HasBones(state)) {
        AddLines(writer, {"static int4 WInd;", "static float4 Weights;", ""});
    }
    AddInputStructure(writer);
    AddOutputStructure(writer, pass);
    AddVertexEntry(writer, pass);
    return writer.result;
}

ShaderText WriteHlslPixelShader(const EffectCompilerState& state, int pass) {
    ProgramWriter writer{state};
    if (!state.pixelVectors.empty()) {
        AddLines(writer, {"cbuffer ps_constants : register(b0)", "{"});
        for (const std::string& vector : state.pixelVectors) {
            AddDeclaration(writer, "float4 " + vector + ";", vector);
        }
        AddLines(writer, {"};", ""});
    }
    AddTextures(writer, state.textures);
    AddPixelStructure(writer);
    AddOutputStructure(writer, pass);
    if (!state.textures.empty()) {
        AddLines(writer, {"SamplerState smp : register(s0);", ""});
    }
    AddDefinitions(writer, state.pixelConstants, state.passes[pass].pixel);
    const std::vector<std::string> copied = CopiedInputs(state.passes[pass]);
    for (const std::string& member : copied) {
        AddLine(writer, "static float4 i" + member + ";");
    }
    if (!copied.empty()) {
        AddLine(writer, "");
    }
    AddPixelEntry(writer, pass);
    return writer.result;
}

ShaderText WriteHlslEffect(const EffectCompilerState& state) {
    const bool isModel3 = state.target == EffectTarget::Direct3D9;
    ShaderWords vertexWords;
    if (isModel3) {
        vertexWords.sample = [&](const TextureSample& each) { return Model3Sample(state, each); };
    }
    ShaderWords pixelWords = vertexWords;
    ProgramWriter writer{state};
    for (const std::vector<std::string>* textures : {&state.textures, &state.vertexTextures}) {
        for (const std::string& texture : *textures) {
            AddDeclaration(writer, (isModel3 ? "Texture " : "Texture2D ") + texture + ";", texture);
        }
    }
    for (const EffectConstant& constant : state.constants) {
        if (constant.values.empty()) {
            AddDeclaration(writer, Declaration(constant), constant.name);
        }
    }
    for (const EffectConstant* constant : VertexDefinitions(state)) {
        AddEffectConstant(writer, *constant, constant->name);
    }
    if (HasBones(state)) {
        AddLines(writer, {"static int4 WInd;", "static float4 Weights;"});
    }
    std::vector<std::string> copied;
    for (const EffectPass& pass : state.passes) {
        for (const std::string& member : CopiedInputs(pass)) {
            if (std::ranges::find(copied, member) == copied.end()) {
                copied.push_back(member);
                AddLine(writer, "static float4 i" + member + ";");
            }
        }
    }
    AddLine(writer, "");
    for (const EffectConstant* constant : PixelDefinitions(state)) {
        const std::string name = PixelConstantName(state, constant->name);
        AddEffectConstant(writer, *constant, name);
        pixelWords.members.emplace_back(constant->name, name);
    }
    for (const std::string& vector : state.pixelVectors) {
        AddDeclaration(writer, "float4 " + vector + ";", vector);
    }
    AddLine(writer, "");
    AddPixelStructure(writer);
    for (size_t pass = 0; pass < state.passes.size(); pass++) {
        AddOutputStructure(writer, static_cast<int>(pass));
    }
    if (isModel3) {
        AddModel3Samplers(writer, state.textures, "s", "LINEAR");
        AddModel3Samplers(writer, state.vertexTextures, "svs", "POINT");
    } else {
        AddLines(writer, {"SamplerState smp", "{", "Filter = MIN_MAG_MIP_LINEAR;",
                          "AddressU = Wrap;", "AddressV = Wrap;", "};", "", "SamplerState smpvs",
                          "{", "Filter = MIN_MAG_LINEAR_MIP_POINT;", "AddressU = Wrap;",
                          "AddressV = Wrap;", "};", ""});
    }
    AddInputStructure(writer);
    for (size_t pass = 0; pass < state.passes.size(); pass++) {
        writer.words = &vertexWords;
        AddVertexEntry(writer, static_cast<int>(pass));
        writer.words = &pixelWords;
        AddPixelEntry(writer, static_cast<int>(pass));
    }
    AddTechnique(writer);
    return writer.result;
}
