#include "engine/shader/assembly_text.h"

#include <algorithm>

#include "platform/basics/text_scan.h"

namespace {

AssemblyOperand ReadOperand(std::string_view text) {
    AssemblyOperand operand;
    if (text.starts_with('-')) {
        operand.sign = "-";
        text.remove_prefix(1);
    }
    const bool isMember =
        text.starts_with("i.") || text.starts_with("o.") || text.starts_with("c.");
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

} // namespace

AssemblyInstruction ReadInstruction(std::string_view line) {
    const size_t blank = line.find(' ');
    AssemblyInstruction instruction{std::string(line.substr(0, blank)), {}};
    size_t position = blank + 1;
    while (const std::optional<std::string_view> piece = NextTokenUntil(line, position, ',')) {
        instruction.operands.push_back(ReadOperand(*piece));
    }
    return instruction;
}

std::vector<EffectConstant> AssemblyConstants(const EffectCompilerState& state, EffectStage stage) {
    const bool isVertex = stage == EffectStage::Vertex;
    std::vector<EffectConstant> constants = isVertex ? state.constants : state.pixelConstants;
    for (const std::string& vector : state.pixelVectors) {
        if (!isVertex) {
            constants.push_back({.name = vector});
        }
    }
    const std::span<const EffectConstant> common = CommonConstants();
    constants.insert(constants.end(), common.begin(), common.end());
    return constants;
}
