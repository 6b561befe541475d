#pragma once

// Finds numbers that are whole and small enough to be computed in 64-bit integers, with the results
// that floating point gives: k * 3 + i or (a + b) / 2 on its way into an int.

#include <vector>

#include "engine/script/decode.h"

struct ScriptFunction;

// Changes their operands and results to CellClass::Whole.
void FindWholeNumbers(const ScriptFunction& function, int firstTemporary,
                      std::vector<DecodedInstruction>& instructions);

// Whether the instruction computes an int or a whole number from such ones, in integers.
bool IsWholeArithmetic(const DecodedInstruction& instruction, double constant);

// Whether the constant is an int.
bool IsIntConstant(double value);
