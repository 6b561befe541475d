#pragma once

// Takes instructions apart for those who translate them: which cells they read and write, and as
// what.

#include <array>

#include "engine/script/instructions.h"

struct ScriptFunction;

enum class TextOperation : uint8_t;

// What a cell holds. The first four are those of CellType.
enum class CellClass : uint8_t {
    Int,
    Float,
    Number,
    Constant,
    Whole, // a number that is computed in 64-bit integers, see whole_numbers.h
    Address,
};
constexpr int cellClasses = 6;

// A value in a cell, or the instruction's constant.
struct DecodedOperand {
    CellClass type = CellClass::Constant;
    int cell = -1;
};

// Memory behind the address in a cell; -1: none.
struct DecodedBase {
    int cell = -1;
    int64_t offset = 0;
};

// Neighbouring cells.
struct CellRange {
    int first = 0, count = 0;
};

struct DecodedInstruction {
    ScriptOp op = ScriptOp::End; // the first of its family stands for all of a family
    int operation = 0;           // its Arithmetic, IntArithmetic or Comparison
    DecodedOperand left, right;  // the values that it reads
    DecodedOperand result;       // what it computes; of a store the type in memory, without a cell
    int index = -1;              // the int cell with the index of an element
    std::array<DecodedBase, 3> bases = {}; // it writes to the first one and reads the others
    int64_t writtenBytes = 0;              // behind the first base; of an array all elements
    int address = -1;                      // the cell that gets an address

    // Cells that it reads and writes as they are, like the arguments of a call.
    CellRange memoryRead, memoryWritten;

    bool when = false; // a conditional jump for true
    int width = 0;     // of a structure, in floats
};

DecodedInstruction DecodeInstruction(const ScriptInstruction& instruction);

// A float, or the instruction's constant if a float can hold it.
bool IsFloat(const DecodedOperand& operand, double constant);

// Whether an arithmetic operation or a comparison needs nothing but floats.
bool WorksOnFloats(const DecodedInstruction& instruction, double constant);

// Of a call that passes just the texts that the operation takes; else none.
TextOperation TextOperationOf(const ScriptInstruction& instruction);

// The instruction that points the argument of a call at its text or structure; -1: it is a number.
int FindReference(const ScriptFunction& function, int call, int argument);

// Whether other code runs in the middle of the instruction, which leaves nothing in registers.
bool CallsOtherCode(const ScriptInstruction& instruction);

// Whether it calls a handler that may look for variables of the caller by their names.
bool LendsVariables(const ScriptInstruction& instruction);
bool WorksOnVariables(const ScriptFunction& callee);
