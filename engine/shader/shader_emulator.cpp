#include "engine/shader/shader_emulator.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string>

#include "engine/shader/direct3d_assembly.h"
#include "platform/basics/text_numbers.h"

namespace {

// By opcode.
constexpr std::string_view opcodes[] = {"mov", "add",  "sub",   "mul",  "rcp",   "rsq",      "sge",
                                        "slt", "m4x4", "m3x3",  "crs",  "max",   "min",      "dp3",
                                        "sin", "cos",  "tan",   "asin", "acos",  "atan",     "exp",
                                        "log", "tgt",  "trunc", "lit",  "plane", "equation", "abs"};

// Rows of registers, one after the other. Numbers that programs name come behind them.
struct Bank {
    std::string_view prefix;
    int count;
};

// The effect's own constants, then the few that every effect has.
constexpr int constantCount = maxConstantRegisters + 8;

constexpr Bank banks[] = {{"r", 32}, {"v", 10}, {"oPos", 1},         {"oD", 2},
                          {"oT", 8}, {"a", 1},  {"c", constantCount}};
constexpr size_t registerCount = 32 + 10 + 1 + 2 + 8 + 1 + constantCount;

// "-c[4+a0.x].xyz"; no value: it names no register.
std::optional<EmulatorOperand> ReadOperand(EmulatorProgram& program, std::string_view text) {
    constexpr std::string_view letters = "xyzw";
    EmulatorOperand operand;
    operand.isNegative = text.starts_with('-');
    text.remove_prefix(operand.isNegative);
    if (!text.empty() && text[0] >= '0' && text[0] <= '9') {
        const float value = ParseFloat(text);
        operand.place = static_cast<int>(program.registers.size());
        program.registers.push_back({value, value, value, value});
        return operand;
    }
    std::string name(text.substr(0, text.find_first_of("[.")));
    if (const size_t bracket = text.find('['); bracket != text.npos) {
        operand.isRelative = true;
        name += std::to_string(ParseInt(text.substr(bracket + 1)));
        text.remove_prefix(std::min(text.find(']'), text.size()));
    }
    operand.place = FindEmulatorRegister(name);
    if (operand.place < 0) {
        return std::nullopt;
    }
    const std::string_view selector = text.substr(std::min(text.find('.'), text.size() - 1) + 1);
    for (size_t i = 0; i < letters.size() && !selector.empty(); i++) {
        const size_t component = letters.find(selector[std::min(i, selector.size() - 1)]);
        if (component == letters.npos) {
            return std::nullopt;
        }
        operand.components[i] = static_cast<uint8_t>(component);
        operand.mask = i == 0 ? 0 : operand.mask;
        operand.mask |= 1 << component;
    }
    return operand;
}

EmulatorRegister Read(const EmulatorProgram& program, const EmulatorOperand& operand, int row = 0) {
    const float address = program.registers[FindEmulatorRegister("a0")][0];
    const float last = static_cast<float>(program.registers.size() - 1);
    const float place =
        static_cast<float>(operand.place + row) + (operand.isRelative ? address : 0);
    const EmulatorRegister& source =
        program.registers[place >= 0 && place <= last ? static_cast<size_t>(place) : 0];
    EmulatorRegister value;
    for (size_t i = 0; i < value.size(); i++) {
        value[i] = (operand.isNegative ? -1.0f : 1.0f) * source[operand.components[i]];
    }
    return value;
}

float Dot3(const EmulatorRegister& a, const EmulatorRegister& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

// How a surface reflects, from the cosines towards the light and the half vector and the power.
EmulatorRegister Lit(const EmulatorRegister& a) {
    const double power = std::clamp(a[3], -127.9961f, 127.9961f);
    const float shine = a[0] > 0 && a[1] > 0 ? static_cast<float>(std::pow(a[1], power)) : 0;
    return {1, a[0] > 0 ? a[0] : 0, shine, 1};
}

// Operations that go component by component, or give all components the same.
float Component(int opcode, size_t i, const EmulatorRegister& a, const EmulatorRegister& b) {
    switch (opcode) {
        case 0:
            return a[i];
        case 1:
            return a[i] + b[i];
        case 2:
            return a[i] - b[i];
        case 3:
            return a[i] * b[i];
        case 4:
            return 1 / a[3];
        case 5:
            return 1 / std::sqrt(std::abs(a[3]));
        case 6:
            return b[i] > a[i] ? 0 : 1;
        case 7:
            return b[i] > a[i] ? 1 : 0;
        case 11:
            return b[i] > a[i] ? b[i] : a[i];
        case 12:
            return b[i] < a[i] ? b[i] : a[i];
        case 13:
            return Dot3(a, b);
        case 14:
            return std::sin(a[0]);
        case 15:
            return std::cos(a[0]);
        case 16:
            return std::tan(a[0]);
        case 17:
            return std::asin(a[0]);
        case 18:
            return std::acos(a[0]);
        case 19:
            return std::atan(a[0]);
        case 20:
            return std::exp2(a[3]);
        case 21:
            return a[3] == 0 || std::isnan(a[3]) ? -1e9f : std::log2(std::abs(a[3]));
        case 23:
            return std::trunc(a[i]);
        case 25:
            return Dot3(a, b) + b[3];
        default:
            return std::abs(a[i]);
    }
}

EmulatorRegister Result(const EmulatorProgram& program, const EmulatorInstruction& instruction) {
    const EmulatorRegister a = Read(program, instruction.first);
    const EmulatorRegister b = Read(program, instruction.second);
    EmulatorRegister result{};
    switch (instruction.opcode) {
        case 8:
        case 9: {
            const int rows = instruction.opcode == 8 ? 4 : 3;
            for (int row = 0; row < rows; row++) {
                const EmulatorRegister values = Read(program, instruction.second, row);
                for (int column = 0; column < rows; column++) {
                    result[column] += a[row] * values[column];
                }
            }
            return result;
        }
        case 10:
            return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0],
                    0};
        case 22:
            return {a[0] - b[0] * Dot3(a, b), a[1] - b[1] * Dot3(a, b), a[2] - b[2] * Dot3(a, b),
                    0};
        case 24:
            return Lit(a);
        case 26:
            return {a[0], a[1], a[2], -Dot3(a, b)};
        default:
            for (size_t i = 0; i < result.size(); i++) {
                result[i] = Component(instruction.opcode, i, a, b);
            }
            return result;
    }
}

} // namespace

EmulatorProgram BuildEmulatorProgram(const EffectCompilerState& state, int pass) {
    EmulatorProgram program;
    program.registers.resize(registerCount);
    size_t place = FindEmulatorRegister("c0");
    for (const EffectConstant& constant : AssemblyConstants(state, EffectStage::Vertex)) {
        for (size_t i = 0; i < constant.values.size(); i++) {
            program.registers[place + i / 4][i % 4] = constant.values[i];
        }
        if (constant.kind == ConstantKind::Matrix && constant.values.empty()) {
            for (int row = 0; row < ConstantRegisters(constant); row++) {
                program.registers[place + row][row % 4] = 1; // until somebody sets it
            }
        }
        place += ConstantRegisters(constant);
    }
    const Direct3DRegisters registers = FindDirect3DRegisters(state, EffectStage::Vertex);
    for (const GeneratedLine& line : state.passes[pass].vertex.main.lines) {
        const AssemblyInstruction instruction = ReadInstruction(line.text);
        std::string operands[3];
        for (size_t i = 0; i < instruction.operands.size() && i < std::size(operands); i++) {
            operands[i] = Direct3DOperand(registers, instruction.operands[i]);
        }
        static_cast<void>(AddEmulatorRecord(program, EmulatorOpcode(instruction.opcode),
                                            operands[0], operands[1], operands[2]));
    }
    return program;
}

int EmulatorOpcode(std::string_view name) {
    const auto found = std::ranges::find(opcodes, name);
    return found == std::end(opcodes) ? -1 : static_cast<int>(found - std::begin(opcodes));
}

int FindEmulatorRegister(std::string_view name) {
    int place = 0;
    for (const Bank& bank : banks) {
        const std::string_view digits = name.substr(std::min(bank.prefix.size(), name.size()));
        const bool isNumbered = digits.find_first_not_of("0123456789") == digits.npos;
        const int number = ParseInt(digits);
        if (name.starts_with(bank.prefix) && isNumbered && digits.size() < 5 &&
            number < bank.count) {
            return place + number;
        }
        place += bank.count;
    }
    return -1;
}

bool AddEmulatorRecord(EmulatorProgram& program, int opcode, std::string_view destination,
                       std::string_view first, std::string_view second) {
    const std::optional<EmulatorOperand> target = ReadOperand(program, destination);
    const std::optional<EmulatorOperand> a = ReadOperand(program, first);
    const std::optional<EmulatorOperand> b = ReadOperand(program, second.empty() ? first : second);
    if (!target || !a || !b || opcode < 0 || opcode >= static_cast<int>(std::size(opcodes))) {
        return false;
    }
    program.records.push_back({opcode, *target, *a, *b});
    return true;
}

void RunEmulatorProgram(EmulatorProgram& program) {
    for (const EmulatorInstruction& instruction : program.records) {
        const EmulatorRegister result = Result(program, instruction);
        for (size_t i = 0; i < result.size(); i++) {
            if (instruction.destination.mask & (1 << i)) {
                program.registers[instruction.destination.place][i] = result[i];
            }
        }
    }
}
