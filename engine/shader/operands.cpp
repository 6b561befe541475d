#include "engine/shader/operands.h"

#include <algorithm>

Operand NumberOperand(std::string text) {
    return {std::move(text), {}, OperandForm::Number, 1, 1};
}

int OperandWidth(const Operand& operand) {
    return operand.selector.empty() ? operand.components
                                    : static_cast<int>(operand.selector.size());
}

std::string NormalSelector(std::string_view letters) {
    std::string result;
    for (const char letter : letters) {
        const size_t index = std::string_view("xyzwrgba").find(letter);
        if (index == std::string_view::npos || result.size() == 4) {
            return {};
        }
        result += componentLetters[index % 4];
    }
    return result;
}

Operand SelectComponents(const Operand& operand, std::string_view letters) {
    const int width = OperandWidth(operand);
    Operand result = operand;
    if (operand.form == OperandForm::Number) {
        if (letters.size() > 1) { // a number has no letters to repeat
            const std::string number = OperandText(operand);
            result = {VectorType(static_cast<int>(letters.size())) + "(" + number};
            for (size_t i = 1; i < letters.size(); i++) {
                result.name += "," + number;
            }
            result.name += ")";
            result.components = result.stored = static_cast<int>(letters.size());
        }
        return result;
    }
    result.selector.clear();
    for (const char letter : letters) {
        const size_t index = std::min<size_t>(ComponentIndex(letter), width - 1);
        result.selector +=
            operand.selector.empty() ? componentLetters[index] : operand.selector[index];
    }
    return result;
}

Operand SizedOperand(const Operand& operand, int width) {
    return OperandWidth(operand) == width
               ? operand
               : SelectComponents(operand, componentLetters.substr(0, width));
}

std::string OperandText(const Operand& operand) {
    std::string text = operand.negative ? "-" : "";
    if (operand.form != OperandForm::Vector) {
        return text + operand.name;
    }
    const std::string_view selector = operand.selector.empty()
                                          ? componentLetters.substr(0, operand.components)
                                          : std::string_view(operand.selector);
    const auto isStored = [&](char letter) {
        return static_cast<int>(ComponentIndex(letter)) < operand.stored;
    };
    int stored = operand.stored;
    if (std::ranges::all_of(selector, isStored)) {
        text += operand.name;
    } else {
        text += "float4(" + operand.name;
        for (; stored < 4; stored++) {
            text += ",0.0f";
        }
        text += ")";
    }
    if (selector != componentLetters.substr(0, stored)) {
        text += ".";
        text += selector;
    }
    return text;
}

std::string VectorType(int width) {
    return width == 1 ? "float" : "float" + std::to_string(width);
}
