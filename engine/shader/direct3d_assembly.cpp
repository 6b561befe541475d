#include "engine/shader/direct3d_assembly.h"

#include <algorithm>

#include "engine/shader/program_writer.h"
#include "platform/basics/text_numbers.h"

namespace {

std::string Number(size_t number) {
    return std::to_string(number);
}

void AddInstructions(ProgramWriter& writer, EffectStage stage, const ShaderCode& code) {
    const Direct3DRegisters registers = FindDirect3DRegisters(writer.state, stage);
    for (const GeneratedLine& line : code.lines) {
        const AssemblyInstruction instruction = ReadInstruction(line.text);
        const bool isAddress = instruction.operands[0].name == "a0";
        std::string text = isAddress ? "mova" : instruction.opcode;
        for (const AssemblyOperand& operand : instruction.operands) {
            text += &operand == instruction.operands.data() ? " " : ",";
            text += Direct3DOperand(registers, operand);
        }
        AddLine(writer, text, line.sourceLine);
    }
}

void AddVertexProgram(ProgramWriter& writer, const EffectPass& pass) {
    const EffectCompilerState& state = writer.state;
    int number = 0;
    for (const EffectConstant& constant : AssemblyConstants(state, EffectStage::Vertex)) {
        const std::string value =
            constant.values.empty() ? "<" + constant.name + ">" : "{ " + ValueText(constant) + " }";
        AddDeclaration(writer,
                       "VertexShaderConstant" + Number(ConstantRegisters(constant)) + "[" +
                           Number(number) + "] = " + value + ";",
                       constant.name);
        number += ConstantRegisters(constant);
    }
    AddLines(writer, {"", "VertexShader =", "decl", "{", "}", "asm", "{", "vs.2.x"});
    const Direct3DRegisters registers = FindDirect3DRegisters(state, EffectStage::Vertex);
    for (const VertexInput& input : VertexInputs(state.vertexFormat)) {
        std::string semantic(input.semantic);
        std::ranges::transform(semantic, semantic.begin(),
                               [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
        AddLine(writer,
                "dcl_" + semantic + " " + registers.at("i." + std::string(input.member)).name);
        if (input.bit == vertexBlend) {
            AddLine(writer, "dcl_blendindices " + registers.at("WInd").name);
        }
    }
    AddInstructions(writer, EffectStage::Vertex, pass.vertex.main);
    AddLines(writer, {"};", ""});
}

void AddPixelProgram(ProgramWriter& writer, const EffectPass& pass) {
    AddLines(writer, {"PixelShader =", "asm", "{", "ps.2.x", ""});
    int number = 0;
    for (const EffectConstant& constant : AssemblyConstants(writer.state, EffectStage::Pixel)) {
        if (!constant.values.empty()) {
            AddDeclaration(writer, "def  c" + Number(number) + ", " + ValueText(constant),
                           constant.name);
        }
        number += ConstantRegisters(constant);
    }
    AddLine(writer, "");
    for (const Interpolant& interpolant : Interpolants()) {
        if (pass.outputs & interpolant.bit) {
            AddLine(writer, "dcl " + std::string(interpolant.member));
        }
    }
    AddLine(writer, "");
    for (int i = 0; i < renderStateTextures; i++) {
        if (!pass.renderStates.textures[i].empty()) {
            AddLine(writer, "dcl_2d s" + Number(i));
        }
    }
    AddLine(writer, "");
    AddInstructions(writer, EffectStage::Pixel, pass.pixel.main);
    AddLines(writer, {"mov oC0,r0", "};"});
}

} // namespace

ShaderText WriteDirect3DAssembly(const EffectCompilerState& state) {
    constexpr std::string_view kinds[] = {"MATRIX ", "VECTOR ", "DWORD "};
    ProgramWriter writer{state};
    for (const std::string& texture : state.textures) {
        AddDeclaration(writer, "TEXTURE " + texture + ";", texture);
    }
    for (const EffectConstant& constant : state.constants) {
        if (constant.values.empty()) {
            const std::string kind(kinds[static_cast<int>(constant.kind)]);
            AddDeclaration(writer, kind + constant.name + ";", constant.name);
        }
    }
    AddLines(writer, {"", "TECHNIQUE T0", "{"});
    for (size_t i = 0; i < state.passes.size(); i++) {
        const EffectPass& pass = state.passes[i];
        AddLines(writer, {"", "PASS P" + Number(i), "{"});
        for (const std::string& line : PassStateLines(pass.renderStates, false)) {
            AddLine(writer, line);
        }
        AddLine(writer, "");
        AddVertexProgram(writer, pass);
        if (!pass.pixel.main.lines.empty()) {
            AddPixelProgram(writer, pass);
        }
        AddLines(writer, {"", "}"});
    }
    AddLines(writer, {"}", ""});
    return writer.result;
}

Direct3DRegisters FindDirect3DRegisters(const EffectCompilerState& state, EffectStage stage) {
    Direct3DRegisters registers;
    int number = 0;
    for (const EffectConstant& constant : AssemblyConstants(state, stage)) {
        const bool isMatrices = constant.kind == ConstantKind::Matrix && constant.arrayLength > 0;
        registers.try_emplace(MarkedConstant(constant.name), "c", number, isMatrices ? 4 : 1);
        number += ConstantRegisters(constant);
    }
    for (const Interpolant& interpolant : Interpolants()) {
        const std::string member(interpolant.member);
        registers["i." + member] = {member};
        registers["o." + member] = {(member[0] == 'v' ? "oD" : "oT") + member.substr(1)};
    }
    registers["o.p0"] = {"oPos"};
    registers["o.Depth"] = {"oDepth"};
    int input = 0; // of vertices, one after the other; bones take two
    for (const VertexInput& each : VertexInputs(state.vertexFormat)) {
        if (stage == EffectStage::Vertex) {
            registers["i." + std::string(each.member)] = {"v" + Number(input++)};
        }
        if (each.bit == vertexBlend) {
            registers["Weights"] = {"v" + Number(input - 1)};
            registers["WInd"] = {"v" + Number(input++)};
        }
    }
    return registers;
}

std::string Direct3DOperand(const Direct3DRegisters& registers, const AssemblyOperand& operand) {
    const auto found = registers.find(operand.name);
    if (found == registers.end()) {
        return operand.sign + operand.name + operand.selector;
    }
    const Direct3DRegister& place = found->second;
    std::string text = operand.sign + place.name;
    if (place.number >= 0) {
        const int number = place.number + place.elementSize * ParseInt(operand.index);
        text += operand.index.starts_with('a') ? "[" + Number(number) + "+" + operand.index + "]"
                                               : Number(number);
    }
    return text + operand.selector;
}
