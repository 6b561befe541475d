#include "engine/shader/arb_programs.h"

#include <algorithm>
#include <map>
#include <set>

#include "engine/shader/assembly_text.h"
#include "engine/shader/program_writer.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

using Names = std::map<std::string, std::string>;

std::string Number(size_t number) {
    return std::to_string(number);
}

bool IsRegister(std::string_view name) {
    return name == "A0" || (name.size() > 1 && name[0] == 'r' &&
                            name.find_first_not_of("0123456789", 1) == name.npos);
}

// Constants keep their names, unless the program has something else of that name.
void AddConstantNames(Names& names, const std::vector<EffectConstant>& constants) {
    std::set<std::string> taken;
    for (const auto& [name, text] : names) {
        taken.insert(text);
    }
    std::set<std::string> own;
    for (const EffectConstant& constant : constants) {
        own.insert(constant.name);
    }
    for (const EffectConstant& constant : constants) {
        std::string text = constant.name;
        while (IsRegister(text) || taken.contains(text) ||
               (text != constant.name && own.contains(text))) {
            text += "_";
        }
        names[MarkedConstant(constant.name)] = text;
    }
}

// What the program calls its inputs, outputs and constants.
Names NamesOf(const EffectCompilerState& state, EffectStage stage) {
    Names names = {{"o.p0", "oPos"}, {"Weights", "iWeights"}, {"WInd", "iWIndices"}};
    for (const Interpolant& interpolant : Interpolants()) {
        const std::string member(interpolant.member);
        names["o." + member] = interpolant.output;
        names["i." + member] = member == "v0"   ? "fragment.color"
                               : member == "v1" ? "fragment.color.secondary"
                                                : "fragment.texcoord[" + member.substr(1) + "]";
    }
    for (const VertexInput& input : VertexInputs(state.vertexFormat)) {
        if (stage == EffectStage::Vertex) {
            names["i." + std::string(input.member)] = input.name;
        }
    }
    AddConstantNames(names, AssemblyConstants(state, stage));
    return names;
}

// The row counts from the matrix that the operand means; -1: it is a vector.
std::string OperandText(const Names& names, const AssemblyOperand& operand, int row = -1) {
    const auto found = names.find(operand.name);
    std::string text = operand.sign + (found == names.end() ? operand.name : found->second);
    if (operand.name[0] >= '0' && operand.name[0] <= '9') {
        return text.substr(0, text.find('f'));
    }
    if (operand.index.starts_with('a')) {
        text += "[A0.x" + (row > 0 ? "+" + Number(row) : "") + "]";
    } else if (row >= 0) {
        text += "[" + Number(4 * ParseInt(operand.index) + row) + "]";
    } else if (!operand.index.empty()) {
        text += "[" + operand.index + "]";
    }
    return text + operand.selector;
}

std::string InstructionText(const Names& names, AssemblyInstruction instruction) {
    constexpr std::pair<std::string_view, std::string_view> opcodes[] = {
        {"exp", "EX2"}, {"log", "LG2"}, {"texkill", "KIL"}};
    std::vector<AssemblyOperand>& operands = instruction.operands;
    if (operands[0].name == "a0") {
        return "ARL A0.x," + OperandText(names, operands[1]) + ";";
    }
    if (instruction.opcode == "texld") {
        return "TEX " + OperandText(names, operands[0]) + "," + OperandText(names, operands[1]) +
               ",texture[" + operands[2].name.substr(1) + "],2D;";
    }
    if (instruction.opcode == "cmp") { // here it asks for less than 0
        std::swap(operands[2], operands[3]);
    }
    const auto opcode = std::ranges::find(opcodes, instruction.opcode,
                                          &std::pair<std::string_view, std::string_view>::first);
    std::string text = opcode == std::end(opcodes) ? UpperCaseText(instruction.opcode)
                                                   : std::string(opcode->second);
    for (const AssemblyOperand& operand : operands) {
        text += &operand == operands.data() ? " " : ",";
        text += OperandText(names, operand);
    }
    return text + ";";
}

// A vector through a matrix: a dot product for each component that is written.
void AddTransform(ProgramWriter& writer, const Names& names, const AssemblyInstruction& instruction,
                  int sourceLine) {
    const std::string size = instruction.opcode.substr(1, 1);
    AssemblyOperand target = instruction.operands[0];
    const std::string selector = target.selector.empty() ? ".xyzw" : target.selector;
    for (int row = 0; row < ParseInt(size); row++) {
        const char letter = "xyzw"[row];
        if (selector.find(letter) != std::string::npos) {
            target.selector = std::string(".") + letter;
            AddLine(writer,
                    "DP" + size + " " + OperandText(names, target) + "," +
                        OperandText(names, instruction.operands[1]) + "," +
                        OperandText(names, instruction.operands[2], row) + ";",
                    sourceLine);
        }
    }
}

void AddInstructions(ProgramWriter& writer, EffectStage stage, const ShaderCode& code) {
    for (size_t i = 0; i < code.registers.size(); i++) {
        if (code.registers[i] != RegisterType::Unused) {
            AddLine(writer, "TEMP r" + Number(i) + ";");
        }
    }
    AddLine(writer, "");
    const Names names = NamesOf(writer.state, stage);
    for (const GeneratedLine& line : code.lines) {
        const AssemblyInstruction instruction = ReadInstruction(line.text);
        if (instruction.opcode == "m4x4" || instruction.opcode == "m3x3") {
            AddTransform(writer, names, instruction, line.sourceLine);
        } else {
            AddLine(writer, InstructionText(names, instruction), line.sourceLine);
        }
    }
}

// Matrices are the program's own ones, vectors stand in its environment, in their order.
void AddParameters(ProgramWriter& writer, EffectStage stage) {
    const Names names = NamesOf(writer.state, stage);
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
        AddDeclaration(writer, "PARAM " + names.at(MarkedConstant(constant.name)) + value,
                       constant.name);
    }
}

void AddAttributes(ProgramWriter& writer) {
    constexpr std::pair<std::string_view, int> attributes[] = {
        {"iPos", 0},      {"iPos2", 1},     {"iNorm", 2},     {"iNorm2", 3},     {"iDiffuse", 3},
        {"iSpecular", 4}, {"iTexture0", 8}, {"iTexture1", 9}, {"iTexture2", 10}, {"iTexture3", 11}};
    for (const VertexInput& input : VertexInputs(writer.state.vertexFormat)) {
        for (const auto& [name, number] : attributes) {
            if (name == input.name) {
                AddLine(writer, "ATTRIB " + std::string(name) + " = vertex.attrib[" +
                                    Number(number) + "];");
            }
        }
        if (input.bit == vertexBlend) {
            AddLines(writer, {"ATTRIB iWeights = vertex.attrib[1];",
                              "ATTRIB iWIndices = vertex.attrib[6];"});
        }
    }
}

} // namespace

ShaderText WriteArbVertexProgram(const EffectCompilerState& state, int pass) {
    const EffectPass& effectPass = state.passes[pass];
    ProgramWriter writer{state};
    AddLine(writer, "!!ARBvp1.0");
    AddParameters(writer, EffectStage::Vertex);
    AddAttributes(writer);
    AddLine(writer, "OUTPUT oPos = result.position;");
    for (const Interpolant& interpolant : Interpolants()) {
        if (effectPass.outputs & interpolant.bit) {
            const std::string member(interpolant.member);
            const std::string place = member == "v0"   ? "color.primary"
                                      : member == "v1" ? "color.secondary"
                                                       : "texcoord[" + member.substr(1) + "]";
            AddLine(writer,
                    "OUTPUT " + std::string(interpolant.output) + " = result." + place + ";");
        }
    }
    AddLine(writer, "ADDRESS A0;");
    AddInstructions(writer, EffectStage::Vertex, effectPass.vertex.main);
    AddLine(writer, "END");
    return writer.result;
}

ShaderText WriteArbFragmentProgram(const EffectCompilerState& state, int pass) {
    const ShaderCode& code = state.passes[pass].pixel.main;
    ProgramWriter writer{state};
    if (!code.lines.empty()) {
        AddLine(writer, "!!ARBfp1.0");
        AddParameters(writer, EffectStage::Pixel);
        AddInstructions(writer, EffectStage::Pixel, code);
        AddLines(writer, {"MOV result.color,r0;", "END"});
    }
    return writer.result;
}
