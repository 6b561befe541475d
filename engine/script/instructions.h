#pragma once

// The resolved form of a script function: what the interpreter runs and what a native compiler
// translates. arithmetic.h holds the results of each operation, so that all ways to run agree.
//
// A call works on a frame of 8-byte cells:
//
//   | arguments, two cells each | initialCells: base addresses, scalar variables | temporaries |
//
// A callee's frame begins at the caller's temporary that holds its first argument, and its result
// comes back in that same cell. A variable's cell keeps one type for the whole call. Arrays,
// structures and texts lie in the data of the program or of the function; cells hold the addresses
// of both. Handlers may read and write any variable of the calling function by its name, so during
// a call of one with text arguments all variables must be in their cells.
//
// Native code also relies on this: in the order of the instructions a temporary is written before
// it is read, by the last instruction that names it or by one on each way there. No later round of
// a loop reads what an earlier one left in a temporary. Jumps back only go to where a loop begins.

#include <cstdint>

#include "engine/script/values.h"

// Types of cells: int32, float32, and the double in which expressions are computed. A constant
// stands in the instruction.
enum class CellType : uint8_t { Int, Float, Number, Constant };

enum class Arithmetic : uint8_t { Add, Subtract, Multiply, Divide };
enum class IntArithmetic : uint8_t {
    Add,
    Subtract,
    Multiply,
    Divide,
    Remainder,
    ShiftLeft,
    ShiftRight
};
enum class Comparison : uint8_t { Equal, NotEqual, Less, LessEqual, Greater, GreaterEqual };
enum class MathFunction : uint8_t {
    Sin,  // the quick parabola, refined
    Sinq, // the plain parabola
    Sinp, // exact
    Cos,
    Cosq,
    Cosp,
    Tan,
    Atan,
    Asin,
    Acos,
    Sqrt,
    Abs
};

// Which operands of a structure's arithmetic are structures; the other is a float cell.
enum class OperandShape : uint8_t { Both, Left, Right };

// a, b, c, x, y and the union are the instruction's fields; [b + x] is the memory x bytes behind
// the address in cell b. Jumps count instructions from the next one.
enum class ScriptOp : uint16_t {
    // Loops go round by Loop, CountLoop, CountLoopTo and the conditional jumps for true: these look
    // whether the run shall end, and so does CallScript.
    Jump,        // by x
    Loop,        // by x
    CountLoop,   // a + y < int cell b: store the sum and jump by x
    CountLoopTo, // a + y < integer: the same
    Switch,      // on int cell a, by the jump table at the pointer

    // Calls of the function at the pointer, with arguments from cell a. x: it ends the statement,
    // so the caller stops when it failed.
    // number cell a = result; y: not when an error is pending, the result is 0; b: it goes to an
    // int
    CallScript,
    StartParallel, // without arguments
    CallInt,       // int cell c = result of the int handler; b arguments, y: a bit for each number
    CallIntToFloat,
    CallFloat, // the same with a float handler
    CallFloatToInt,
    CheckError, // stop when an error is pending

    CopyArgument,     // both cells
    Reference,        // argument a points at [b + x], with the tag; sizeInCell: int cell b + 1
    ReferenceLiteral, // argument a points at the text at the pointer: x bytes and padding
    // Argument a gets a copy of its own when it points at a literal; x: only when it has no bytes.
    OwnText,

    LoadInt,       // int cell a = [b + x]
    LoadFloat,     // float cell a = [b + x]
    LoadResultUse, // int cell a = whether the result of this call goes to an int: CallScript's b
    LoadNamedInt,  // a = the value at the pointer
    LoadNamedFloat,
    LoadIntElement, // a = [b + x + 4 * int cell c], with 0 <= c < y
    LoadFloatElement,
    LoadByteElement,
    LoadTextByte,     // a = byte c of the string variable [b + x]
    StoreTextByte,    // the reverse, from int cell a
    LoadArgumentByte, // a = byte c of the text argument b
    StoreArgumentByte,
    // Address a of an element, and int cell a + 1 = the bytes from there to the array's end.
    IndexAddress,  // b + x + offset * int cell c, with 0 <= c < y
    IndexArgument, // b + offset * int cell c, inside the bytes of structure argument b

    Dot2, // number a = [b + x] . [c + y]
    Dot3,
    Cross,            // [a + x] = [b + y] x [c + offset]; these four work on vectors and matrices
    TransformVector,  // vector at b by the matrix at c
    MultiplyMatrices, // b * c
    CopyWords,        // [a + x] = [b + y], offset words of 32 bits

    MathInt, // number a = function x of cell b
    MathFloat,
    MathNumber,

    ReturnInt, // cell a
    ReturnFloat,
    ReturnNumber,
    ReturnConstant,

    // Families, one operation for each combination: see the functions below.
    Moves,                  // cell a = cell b, converted; x: others may have written the same value
    Stores = Moves + 3 * 4, // [b + x] = cell a, or the constant
    NamedStores = Stores + 2 * 4,           // the value at the pointer = cell a
    ElementStores = NamedStores + 2 * 3,    // [b + x + 4 * int cell c] = cell a, with 0 <= c < y
    IntArithmetics = ElementStores + 3 * 4, // int cell a = b op c, wrapping; constant: x
    Arithmetics = IntArithmetics + 7 * 2,   // cell a = b op c
    ConstantArithmetics = Arithmetics + 4 * 3 * 4 * 3, // cell a = constant op b
    Jumps = ConstantArithmetics + 2 * 3 * 3, // by x when b compares with c as asked, or when not
    Elementwise = Jumps + 6 * 3 * 4 * 2,     // [a + x] = [b + y] op [c + offset], or a float cell
    End = Elementwise + 4 * 2 * 3,
};

struct ScriptInstruction {
    uint16_t op = 0;
    uint16_t a = 0, b = 0, c = 0;
    union {
        double number = 0;
        const void* pointer;
        int64_t integer;
        int64_t offset;
        ScriptTag tag;
    };
    int32_t x = 0, y = 0;
};
static_assert(sizeof(ScriptInstruction) == 24);

constexpr int32_t sizeInCell = -1;

constexpr int Combine(ScriptOp family, int number) {
    return static_cast<int>(family) + number;
}

constexpr int MoveOp(CellType to, CellType from) {
    return Combine(ScriptOp::Moves, static_cast<int>(to) * 4 + static_cast<int>(from));
}

// Into memory, which holds ints and floats.
constexpr int StoreOp(CellType to, CellType from) {
    return Combine(ScriptOp::Stores, static_cast<int>(to) * 4 + static_cast<int>(from));
}

// Not from a constant.
constexpr int NamedStoreOp(CellType to, CellType from) {
    return Combine(ScriptOp::NamedStores, static_cast<int>(to) * 3 + static_cast<int>(from));
}

// Elements of an array, or with Number the bytes of a text.
constexpr int ElementStoreOp(CellType to, CellType from) {
    return Combine(ScriptOp::ElementStores, static_cast<int>(to) * 4 + static_cast<int>(from));
}

constexpr int IntArithmeticOp(IntArithmetic operation, bool withConstant) {
    return Combine(ScriptOp::IntArithmetics, static_cast<int>(operation) * 2 + withConstant);
}

// The left operand is no constant, and neither is the result.
constexpr int ArithmeticOp(Arithmetic operation, CellType left, CellType right, CellType result) {
    return Combine(
        ScriptOp::Arithmetics,
        ((static_cast<int>(operation) * 3 + static_cast<int>(left)) * 4 + static_cast<int>(right)) *
                3 +
            static_cast<int>(result));
}

// A constant minus the operand, or divided by it.
constexpr int ConstantArithmeticOp(Arithmetic operation, CellType operand, CellType result) {
    return Combine(ScriptOp::ConstantArithmetics,
                   ((operation == Arithmetic::Divide ? 3 : 0) + static_cast<int>(operand)) * 3 +
                       static_cast<int>(result));
}

constexpr int JumpOp(Comparison comparison, CellType left, CellType right, bool when) {
    return Combine(ScriptOp::Jumps,
                   ((static_cast<int>(comparison) * 3 + static_cast<int>(left)) * 4 +
                    static_cast<int>(right)) *
                           2 +
                       when);
}

// Width 2 or 3.
constexpr int ElementwiseOp(Arithmetic operation, int width, OperandShape shape) {
    return Combine(ScriptOp::Elementwise,
                   (static_cast<int>(operation) * 2 + width - 2) * 3 + static_cast<int>(shape));
}
