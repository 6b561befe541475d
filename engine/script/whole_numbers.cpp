#include "engine/script/whole_numbers.h"

#include <algorithm>
#include <cmath>

#include "engine/script/program.h"

namespace {

constexpr double intLimit = 2147483648.0;
constexpr double exactLimit = 9007199254740992.0;      // 2^53: floating point has all whole numbers
constexpr double integerLimit = 4611686018427387904.0; // 2^62: what becomes an int has room

// What is known about an instruction.
struct WholeResult {
    double limit = 0;          // the result is whole and not beyond it; 0: it may not be
    int writers[2] = {-1, -1}; // who computed its left and right operand, if these are numbers
    int reader = -1;           // who uses the result; several: none is known
    bool areWhole = false;     // its operands
    bool isWhole = false;
    bool isQuotient = false; // it only counts as whole where its fraction is dropped
};

bool IsSum(const DecodedInstruction& d) {
    return d.op == ScriptOp::Arithmetics && d.operation != static_cast<int>(Arithmetic::Divide);
}

// Floating point never rounds such a quotient up to the next whole number: it would take a dividend
// of more than 53 bits.
bool IsQuotient(const DecodedInstruction& d, double constant) {
    return d.op == ScriptOp::Arithmetics && d.operation == static_cast<int>(Arithmetic::Divide) &&
           d.right.type == CellClass::Constant && IsIntConstant(constant) && constant >= 2;
}

bool StoresInt(const DecodedInstruction& d) {
    const bool isStore =
        d.op == ScriptOp::Moves || d.op == ScriptOp::Stores || d.op == ScriptOp::ElementStores;
    return isStore && d.result.type != CellClass::Float &&
           (d.op == ScriptOp::ElementStores || d.result.type == CellClass::Int);
}

double LimitOf(const DecodedOperand& operand, double constant,
               const std::vector<WholeResult>& results, int writer) {
    switch (operand.type) {
        case CellClass::Int:
            return intLimit;
        case CellClass::Constant:
            return IsIntConstant(constant) ? std::max(1.0, std::fabs(constant)) : 0;
        case CellClass::Number:
            return writer < 0 ? 0 : results[writer].limit;
        default:
            return 0;
    }
}

} // namespace

bool IsIntConstant(double value) {
    return value == std::trunc(value) && std::fabs(value) < intLimit;
}

bool IsWholeArithmetic(const DecodedInstruction& d, double constant) {
    const auto isWhole = [&](const DecodedOperand& operand) {
        return operand.type == CellClass::Int || operand.type == CellClass::Whole ||
               (operand.type == CellClass::Constant && IsIntConstant(constant));
    };
    return (IsSum(d) || IsQuotient(d, constant)) && isWhole(d.left) && isWhole(d.right) &&
           isWhole(d.result);
}

void FindWholeNumbers(const ScriptFunction& function, int firstTemporary,
                      std::vector<DecodedInstruction>& instructions) {
    const int count = static_cast<int>(instructions.size());
    std::vector<WholeResult> results(instructions.size());
    std::vector<int> writers(static_cast<size_t>(function.frameCells + argumentCells), -1);

    // How large each number can be, and who uses it.
    for (int i = 0; i < count; i++) {
        const DecodedInstruction& d = instructions[i];
        WholeResult& result = results[i];
        const DecodedOperand* const operands[] = {&d.left, &d.right};
        double limits[2] = {};
        for (int k = 0; k < 2; k++) {
            if (operands[k]->type == CellClass::Number && operands[k]->cell >= firstTemporary) {
                const int writer = writers[operands[k]->cell];
                result.writers[k] = writer;
                if (writer >= 0) {
                    const bool fits =
                        results[writer].reader < 0 && (!results[writer].isQuotient || StoresInt(d));
                    results[writer].limit = fits ? results[writer].limit : 0;
                    results[writer].reader = i;
                }
            }
            limits[k] = LimitOf(*operands[k], function.code[i].number, results, result.writers[k]);
        }
        result.isQuotient = IsQuotient(d, function.code[i].number);
        const bool hasRight = IsSum(d) || result.isQuotient || d.op == ScriptOp::Jumps;
        result.areWhole = limits[0] > 0 && (hasRight ? limits[1] > 0 : StoresInt(d));
        if (result.areWhole && d.op == ScriptOp::Arithmetics) {
            const bool isProduct = d.operation == static_cast<int>(Arithmetic::Multiply);
            const double limit = isProduct ? limits[0] * limits[1] : limits[0] + limits[1];
            result.areWhole = limit <= integerLimit && d.result.type != CellClass::Float;
            result.limit = limit <= exactLimit && d.result.type == CellClass::Number ? limit : 0;
        }
        if (d.op == ScriptOp::Moves && function.code[i].x == 0 && d.left.type == CellClass::Int &&
            d.result.type == CellClass::Number) {
            result.limit = intLimit;
        }
        for (int k = 0; k < d.memoryRead.count; k++) {
            if (const int writer = writers[d.memoryRead.first + k]; writer >= 0) {
                results[writer].limit = 0;
            }
        }
        for (int k = 0; k < d.memoryWritten.count; k++) {
            writers[d.memoryWritten.first + k] = -1;
        }
        if (d.result.cell >= 0) {
            writers[d.result.cell] = i;
        }
    }

    // What turned out to be used several times, or as memory, takes its readers along.
    for (int i = 0; i < count; i++) {
        for (const int writer : results[i].writers) {
            if (writer >= 0 && results[writer].limit == 0) {
                results[i].areWhole = false;
                results[i].limit = 0;
            }
        }
    }
    // From the end on: a number is computed as an integer when its reader takes it so. A product
    // that became floating point later could have lost the sign of its zero.
    for (int i = count - 1; i >= 0; i--) {
        const int reader = results[i].reader;
        results[i].isWhole =
            results[i].limit > 0 && reader >= 0 && results[reader].areWhole &&
            (instructions[reader].op != ScriptOp::Arithmetics ||
             instructions[reader].result.type == CellClass::Int || results[reader].isWhole);
    }
    for (int i = 0; i < count; i++) {
        if (results[i].isWhole) {
            instructions[i].result.type = CellClass::Whole;
        }
        const auto follow = [&](DecodedOperand& operand, int writer) {
            if (writer >= 0 && results[writer].isWhole) {
                operand.type = CellClass::Whole;
            }
        };
        follow(instructions[i].left, results[i].writers[0]);
        follow(instructions[i].right, results[i].writers[1]);
    }
}
