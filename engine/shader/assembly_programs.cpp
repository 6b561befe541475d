#include "engine/shader/assembly_programs.h"

#include <algorithm>

#include "engine/shader/operands.h"
#include "engine/shader/program_writer.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

std::string Number(size_t number) {
    return std::to_string(number);
}

// "-PALETTE[a0.x].xyz" in its pieces.
struct AssemblyOperand {
    std::string sign;
    std::string name;
    std::string index; // without its brackets
    std::string selector;
};

AssemblyOperand ReadOperand(std::string_view text) {
    AssemblyOperand operand;
    if (text.starts_with('-')) {
        operand.sign = "-";
        text.remove_prefix(1);
    }
    const bool isMember = text.starts_with("i.") || text.starts_with("o.");
    const bool isNumber = !text.empty() && text[0] >= '0' && text[0] <= '9';
    const size_t end =
        isNumber ? text.size() : std::min(text.find_first_of("[.", isMember ? 2 : 0), text.size());
    operand.name = text.substr(0, end);
    text.remove_prefix(end);
    if (text.starts_with('[')) {
        operand.index = text.substr(1, text.find(']') - 1);
        text.remove_prefix(text.find(']') + 1);
    }
    operand.selector = text;
    return operand;
}

// Opcode first.
std::vector<std::string> ReadInstruction(std::string_view line) {
    const size_t blank = std::min(line.find(' '), line.size());
    std::vector<std::string> pieces = {std::string(line.substr(0, blank))};
    line.remove_prefix(std::min(blank + 1, line.size()));
    size_t position = 0;
    while (const std::optional<std::string_view> piece = NextTokenUntil(line, position, ',')) {
        pieces.emplace_back(*piece);
    }
    return pieces;
}

// ---- Direct3D 9 ----

// "v2": the inputs of the vertex format, one after the other. Bones take two.
std::string Direct3DInput(int vertexFormat, std::string_view member) {
    size_t number = 0;
    for (const VertexInput& input : VertexInputs(vertexFormat)) {
        if (input.member == member) {
            break;
        }
        number += input.bit == vertexBlend ? 2 : 1;
    }
    return "v" + Number(number);
}

std::string Direct3DRegister(const EffectCompilerState& state, EffectStage stage,
                             const std::string& name) {
    if (name.starts_with("i.")) {
        return stage == EffectStage::Vertex ? Direct3DInput(state.vertexFormat, name.substr(2))
                                            : name.substr(2);
    }
    if (name.starts_with("o.")) {
        const std::string member = name.substr(2);
        return member == "p0"     ? "oPos"
               : member[0] == 'v' ? "oD" + member.substr(1)
               : member[0] == 't' ? "oT" + member.substr(1)
                                  : "o" + member;
    }
    return name == "Weights" ? Direct3DInput(state.vertexFormat, "v1")
           : name == "WInd"
               ? "v" + Number(1 + ParseInt(Direct3DInput(state.vertexFormat, "v1").substr(1)))
               : name;
}

std::string Direct3DOperand(const EffectCompilerState& state, EffectStage stage,
                            std::string_view text) {
    const AssemblyOperand operand = ReadOperand(text);
    int number = 0;
    for (const EffectConstant& constant : AssemblyConstants(state, stage)) {
        if (constant.name != operand.name) {
            number += ConstantRegisters(constant);
            continue;
        }
        const bool isMatrices = constant.kind == ConstantKind::Matrix && constant.arrayLength > 0;
        number += (isMatrices ? 4 : 1) * ParseInt(operand.index);
        const std::string place = operand.index.starts_with('a')
                                      ? "c[" + Number(number) + "+" + operand.index + "]"
                                      : "c" + Number(number);
        return operand.sign + place + operand.selector;
    }
    return operand.sign + Direct3DRegister(state, stage, operand.name) + operand.selector;
}

void AddDirect3DCode(ProgramWriter& writer, EffectStage stage, const ShaderCode& code) {
    for (const GeneratedLine& line : code.lines) {
        const std::vector<std::string> pieces = Direct3DInstruction(writer.state, stage, line.text);
        std::string text = pieces[1] == "a0.x" ? "mova" : pieces[0];
        for (size_t i = 1; i < pieces.size(); i++) {
            text += (i == 1 ? " " : ",") + pieces[i];
        }
        AddLine(writer, text, line.sourceLine);
    }
}

void AddVertexAssembly(ProgramWriter& writer, const EffectPass& pass) {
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
    for (const VertexInput& input : VertexInputs(state.vertexFormat)) {
        std::string semantic(input.semantic);
        std::ranges::transform(semantic, semantic.begin(),
                               [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
        AddLine(writer, "dcl_" + semantic + " " + Direct3DInput(state.vertexFormat, input.member));
        if (input.bit == vertexBlend) {
            AddLine(writer,
                    "dcl_blendindices " + Direct3DRegister(state, EffectStage::Vertex, "WInd"));
        }
    }
    AddDirect3DCode(writer, EffectStage::Vertex, pass.vertex.main);
    AddLines(writer, {"};", ""});
}

void AddPixelAssembly(ProgramWriter& writer, const EffectPass& pass) {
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
    AddDirect3DCode(writer, EffectStage::Pixel, pass.pixel.main);
    AddLines(writer, {"mov oC0,r0", "};"});
}

// ---- ARB ----

std::string ArbName(const EffectCompilerState& state, EffectStage stage, const std::string& name) {
    const std::string_view member = std::string_view(name).substr(std::min<size_t>(name.size(), 2));
    if (name == "o.p0") {
        return "oPos";
    }
    for (const VertexInput& input : VertexInputs(state.vertexFormat)) {
        if (stage == EffectStage::Vertex && name.starts_with("i.") && input.member == member) {
            return std::string(input.name);
        }
    }
    for (const Interpolant& interpolant : Interpolants()) {
        if (interpolant.member == member && name.starts_with("o.")) {
            return std::string(interpolant.output);
        }
        if (interpolant.member == member && name.starts_with("i.")) {
            return member == "v0"   ? "fragment.color"
                   : member == "v1" ? "fragment.color.secondary"
                                    : "fragment.texcoord[" + std::string(member.substr(1)) + "]";
        }
    }
    return name == "Weights" ? "iWeights" : name == "WInd" ? "iWIndices" : name;
}

// A row counts from the first one that the operand means; -1: the operand is a vector.
std::string ArbOperand(const EffectCompilerState& state, EffectStage stage, std::string_view text,
                       int row = -1) {
    const AssemblyOperand operand = ReadOperand(text);
    std::string name = ArbName(state, stage, operand.name);
    if (operand.index.starts_with('a')) {
        name += "[A0.x" + (row > 0 ? "+" + Number(row) : "") + "]";
    } else if (row >= 0) {
        name += "[" + Number(4 * ParseInt(operand.index) + row) + "]";
    } else if (!operand.index.empty()) {
        name += "[" + operand.index + "]";
    }
    const bool isNumber = name[0] >= '0' && name[0] <= '9';
    return operand.sign + (isNumber ? name.substr(0, name.find('f')) : name) + operand.selector;
}

void AddArbCode(ProgramWriter& writer, EffectStage stage, const ShaderCode& code) {
    constexpr std::pair<std::string_view, std::string_view> opcodes[] = {
        {"exp", "EX2"}, {"log", "LG2"}, {"texld", "TEX"}, {"texkill", "KIL"}};
    const auto operand = [&](const std::string& text) {
        return ArbOperand(writer.state, stage, text);
    };
    for (const GeneratedLine& line : code.lines) {
        std::vector<std::string> pieces = ReadInstruction(line.text);
        if (pieces[0] == "m4x4" || pieces[0] == "m3x3") { // a dot product for each component
            const AssemblyOperand target = ReadOperand(pieces[1]);
            for (int row = 0; row < pieces[0][1] - '0'; row++) {
                const char letter = componentLetters[row];
                if (target.selector.empty() || target.selector.find(letter) != std::string::npos) {
                    AddLine(writer,
                            "DP" + pieces[0].substr(1, 1) + " " + operand(target.name) + "." +
                                letter + "," + operand(pieces[2]) + "," +
                                ArbOperand(writer.state, stage, pieces[3], row) + ";",
                            line.sourceLine);
                }
            }
            continue;
        }
        const auto opcode = std::ranges::find(
            opcodes, pieces[0], &std::pair<std::string_view, std::string_view>::first);
        std::string text =
            opcode == std::end(opcodes) ? UpperCaseText(pieces[0]) : std::string(opcode->second);
        if (pieces[0] == "cmp") { // by less than 0 here
            std::swap(pieces[3], pieces[4]);
        }
        if (pieces[1] == "a0.x") {
            text = "ARL A0.x," + operand(pieces[2]);
        } else if (pieces[0] == "texld") {
            text += " " + operand(pieces[1]) + "," + operand(pieces[2]) + ",texture[" +
                    pieces[3].substr(1) + "],2D";
        } else {
            for (size_t i = 1; i < pieces.size(); i++) {
                text += (i == 1 ? " " : ",") + operand(pieces[i]);
            }
        }
        AddLine(writer, text + ";", line.sourceLine);
    }
}

// Matrices are the program's own ones, vectors stand in its environment, in their order.
void AddArbParameters(ProgramWriter& writer, EffectStage stage) {
    int matrix = 0;
    int vector = 0;
    for (const EffectConstant& constant : AssemblyConstants(writer.state, stage)) {
        const int count = ConstantRegisters(constant);
        std::string value;
        if (!constant.values.empty()) {
            value = ValueText(constant);
            std::erase(value, 'f');
            value = " = { " + value + " };";
        } else if (constant.kind == ConstantKind::Matrix && constant.arrayLength == 0) {
            value = "[4] = { state.matrix.program[" + Number(matrix++) + "] };";
        } else if (constant.arrayLength > 0) {
            value = "[" + Number(count) + "] = { program.env[" + Number(vector) + ".." +
                    Number(vector + count - 1) + "] };";
            vector += count;
        } else {
            value = " = program.env[" + Number(vector++) + "];";
        }
        AddDeclaration(writer, "PARAM " + constant.name + value, constant.name);
    }
}

void AddArbRegisters(ProgramWriter& writer, const ShaderCode& code) {
    for (size_t i = 0; i < code.registers.size(); i++) {
        if (code.registers[i] != RegisterType::Unused) {
            AddLine(writer, "TEMP r" + Number(i) + ";");
        }
    }
    AddLine(writer, "");
}

} // namespace

std::vector<EffectConstant> AssemblyConstants(const EffectCompilerState& state, EffectStage stage) {
    std::vector<EffectConstant> constants =
        stage == EffectStage::Vertex ? state.constants : state.pixelConstants;
    for (const std::string& vector : state.pixelVectors) {
        if (stage == EffectStage::Pixel) {
            constants.push_back({.name = vector});
        }
    }
    const std::span<const EffectConstant> common = CommonConstants();
    constants.insert(constants.end(), common.begin(), common.end());
    return constants;
}

std::vector<std::string> Direct3DInstruction(const EffectCompilerState& state, EffectStage stage,
                                             std::string_view line) {
    std::vector<std::string> pieces = ReadInstruction(line);
    for (size_t i = 1; i < pieces.size(); i++) {
        pieces[i] = Direct3DOperand(state, stage, pieces[i]);
    }
    return pieces;
}

ShaderText WriteDirect3DAssembly(const EffectCompilerState& state) {
    ProgramWriter writer{state};
    for (const std::string& texture : state.textures) {
        AddDeclaration(writer, "TEXTURE " + texture + ";", texture);
    }
    for (const EffectConstant& constant : state.constants) {
        constexpr std::string_view kinds[] = {"MATRIX ", "VECTOR ", "DWORD "};
        if (constant.values.empty()) {
            AddDeclaration(
                writer, std::string(kinds[static_cast<int>(constant.kind)]) + constant.name + ";",
                constant.name);
        }
    }
    AddLines(writer, {"", "TECHNIQUE T0", "{"});
    for (size_t pass = 0; pass < state.passes.size(); pass++) {
        AddLines(writer, {"", "PASS P" + Number(pass), "{"});
        for (const std::string& line : PassStateLines(state.passes[pass].renderStates, false)) {
            AddLine(writer, line);
        }
        AddLine(writer, "");
        AddVertexAssembly(writer, state.passes[pass]);
        if (!state.passes[pass].pixel.main.lines.empty()) {
            AddPixelAssembly(writer, state.passes[pass]);
        }
        AddLines(writer, {"", "}"});
    }
    AddLines(writer, {"}", ""});
    return writer.result;
}

ShaderText WriteArbVertexProgram(const EffectCompilerState& state, int pass) {
    const EffectPass& effectPass = state.passes[pass];
    constexpr std::pair<std::string_view, int> attributes[] = {
        {"iPos", 0},      {"iPos2", 1},     {"iNorm", 2},     {"iNorm2", 3},     {"iDiffuse", 3},
        {"iSpecular", 4}, {"iTexture0", 8}, {"iTexture1", 9}, {"iTexture2", 10}, {"iTexture3", 11}};
    ProgramWriter writer{state};
    AddLine(writer, "!!ARBvp1.0");
    AddArbParameters(writer, EffectStage::Vertex);
    for (const VertexInput& input : VertexInputs(state.vertexFormat)) {
        for (const auto& [name, number] : attributes) {
            if (name == input.name) {
                AddLine(writer, "ATTRIB " + std::string(name) + " = vertex.attrib[" +
                                    Number(number) + "];");
            }
        }
    }
    if (state.vertexFormat & vertexBlend) {
        AddLines(writer,
                 {"ATTRIB iWeights = vertex.attrib[1];", "ATTRIB iWIndices = vertex.attrib[6];"});
    }
    AddLine(writer, "OUTPUT oPos = result.position;");
    for (const Interpolant& interpolant : Interpolants()) {
        if (effectPass.outputs & interpolant.bit) {
            const std::string place =
                interpolant.bit == vertexDiffuse ? "color.primary"
                : interpolant.bit == vertexSpecular
                    ? "color.secondary"
                    : "texcoord[" + std::string(interpolant.member.substr(1)) + "]";
            AddLine(writer,
                    "OUTPUT " + std::string(interpolant.output) + " = result." + place + ";");
        }
    }
    AddLine(writer, "ADDRESS A0;");
    AddArbRegisters(writer, effectPass.vertex.main);
    AddArbCode(writer, EffectStage::Vertex, effectPass.vertex.main);
    AddLine(writer, "END");
    return writer.result;
}

ShaderText WriteArbFragmentProgram(const EffectCompilerState& state, int pass) {
    const ShaderCode& code = state.passes[pass].pixel.main;
    ProgramWriter writer{state};
    if (code.lines.empty()) {
        return writer.result;
    }
    AddLine(writer, "!!ARBfp1.0");
    AddArbParameters(writer, EffectStage::Pixel);
    AddArbRegisters(writer, code);
    AddArbCode(writer, EffectStage::Pixel, code);
    AddLines(writer, {"MOV result.color,r0;", "END"});
    return writer.result;
}
