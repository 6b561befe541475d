#pragma once

// What stands in a generated expression: a register, a constant, a number.

#include <string>
#include <string_view>

constexpr std::string_view componentLetters = "xyzw";
inline size_t ComponentIndex(char letter) {
    return componentLetters.find(letter);
}

enum class OperandForm {
    Vector,
    Number, // a literal or a float variable, which has no components to select
    Matrix
};

struct Operand {
    std::string name;          // "r5", "i.t0", "WORLD", "0.5f"
    std::string selector = {}; // components taken, of "xyzw"; empty: all
    OperandForm form = OperandForm::Vector;
    int components = 4; // without the selector
    int stored = 4;     // those that the name has itself; the rest is 0
    bool isLiteral = false;
    bool negative = false;
    bool isSpread = false; // one number went to all its components
};

Operand NumberOperand(std::string text); // a variable, unless isLiteral is set

// Components that the operand shows.
int OperandWidth(const Operand& operand);

// Letters of "xyzw" and "rgba" as those of "xyzw"; empty: they select nothing.
std::string NormalSelector(std::string_view letters);

// A part of what the operand shows. A single component serves for every letter.
Operand SelectComponents(const Operand& operand, std::string_view letters);

// The first components, or a single one this many times.
Operand SizedOperand(const Operand& operand, int width);

std::string OperandText(const Operand& operand);

// "float", "float2", ...
std::string VectorType(int width);
