#include <algorithm>
#include <cmath>

#include "engine/script/arithmetic.h"
#include "engine/script/function_compiler.h"

namespace {

constexpr int maximumCells = 60000; // of a frame, as instructions number them in 16 bits

bool IsArithmetic(BinaryOperation operation) {
    return operation <= BinaryOperation::Divide;
}

bool IsWholeArithmetic(BinaryOperation operation) {
    return operation == BinaryOperation::Remainder || operation == BinaryOperation::ShiftLeft ||
           operation == BinaryOperation::ShiftRight;
}

IntArithmetic ToIntArithmetic(BinaryOperation operation) {
    switch (operation) {
        case BinaryOperation::Remainder:
            return IntArithmetic::Remainder;
        case BinaryOperation::ShiftLeft:
            return IntArithmetic::ShiftLeft;
        case BinaryOperation::ShiftRight:
            return IntArithmetic::ShiftRight;
        default:
            return static_cast<IntArithmetic>(operation);
    }
}

Comparison ToComparison(BinaryOperation operation) {
    return static_cast<Comparison>(static_cast<int>(operation) -
                                   static_cast<int>(BinaryOperation::Equal));
}

bool IsCondition(const ExpressionNode& node) {
    return node.kind == ExpressionKind::Binary && node.operation >= BinaryOperation::Equal;
}

// Makes the last instruction put its result where the value is wanted.
bool Redirect(FunctionCompiler& c, CellType type, int cell, const NumberOperand& value) {
    std::vector<ScriptInstruction>& code = c.function.code;
    if (value.cell < c.firstTemporary || code.empty() || c.lastLabel == code.size()) {
        return false;
    }
    ScriptInstruction& last = code.back();
    const int arithmetic = last.op - static_cast<int>(ScriptOp::Arithmetics);
    const int end = static_cast<int>(ScriptOp::Jumps) - static_cast<int>(ScriptOp::Arithmetics);
    if (arithmetic >= 0 && arithmetic < end) { // the result's type counts in steps of 1
        if (last.a != value.cell) {
            return false;
        }
        last.op = static_cast<uint16_t>(last.op - arithmetic % 3 + static_cast<int>(type));
        last.a = static_cast<uint16_t>(cell);
        return true;
    }
    switch (static_cast<ScriptOp>(last.op)) {
        case ScriptOp::CallInt:
        case ScriptOp::CallFloat: {
            const bool isInt = last.op == static_cast<uint16_t>(ScriptOp::CallInt);
            if (last.c != value.cell || type == CellType::Number) {
                return false;
            }
            const ScriptOp op = type == CellType::Int
                                    ? (isInt ? ScriptOp::CallInt : ScriptOp::CallFloatToInt)
                                    : (isInt ? ScriptOp::CallIntToFloat : ScriptOp::CallFloat);
            last.op = static_cast<uint16_t>(op);
            last.c = static_cast<uint16_t>(cell);
            return true;
        }
        case ScriptOp::LoadInt:
        case ScriptOp::LoadFloat:
        case ScriptOp::LoadNamedInt:
        case ScriptOp::LoadNamedFloat:
        case ScriptOp::LoadIntElement:
        case ScriptOp::LoadFloatElement:
        case ScriptOp::LoadByteElement:
        case ScriptOp::LoadTextByte:
        case ScriptOp::LoadArgumentByte:
        case ScriptOp::MathInt:
        case ScriptOp::MathFloat:
        case ScriptOp::MathNumber:
        case ScriptOp::Dot2:
        case ScriptOp::Dot3:
            break;
        default:
            if (last.op < static_cast<int>(ScriptOp::IntArithmetics) ||
                last.op >= static_cast<int>(ScriptOp::Arithmetics)) {
                return false;
            }
    }
    if (last.a != value.cell || type != value.type) {
        return false;
    }
    last.a = static_cast<uint16_t>(cell);
    return true;
}

NumberOperand Constant(double value) {
    return {CellType::Constant, 0, value};
}

int32_t ConstantInt(const NumberOperand& value) {
    return ToScriptInt(value.constant);
}

NumberOperand CompileLogic(FunctionCompiler& c, int node) {
    const int mark = c.freeCell;
    std::vector<size_t> jumps;
    CompileCondition(c, node, false, jumps);
    c.freeCell = mark;
    const int result = AllocateCells(c);
    Emit(c, MoveOp(CellType::Int, CellType::Constant), result).number = 1;
    const size_t end = c.function.code.size();
    Emit(c, ScriptOp::Jump);
    JumpHere(c, jumps);
    Emit(c, MoveOp(CellType::Int, CellType::Constant), result).number = 0;
    JumpHere(c, end);
    return {CellType::Int, result};
}

void CompileComparison(FunctionCompiler& c, Comparison comparison, NumberOperand left,
                       NumberOperand right, bool when, std::vector<size_t>& jumps) {
    if (left.type == CellType::Constant && right.type == CellType::Constant) {
        if (Compare(comparison, left.constant, right.constant) == when) {
            jumps.push_back(c.function.code.size());
            Emit(c, when ? ScriptOp::Loop : ScriptOp::Jump);
        }
        return;
    }
    if (left.type == CellType::Constant) {
        left = {CellType::Number, CellOfType(c, CellType::Number, left)};
    }
    EmitCheck(c);
    jumps.push_back(c.function.code.size());
    ScriptInstruction& jump =
        Emit(c, JumpOp(comparison, left.type, right.type, when), 0, left.cell, right.cell);
    jump.number = right.constant;
}

// Text functions have their own result for a division by zero.
NumberOperand EmitTextDivision(FunctionCompiler& c, const NumberOperand& left,
                               const NumberOperand& right, int mark) {
    constexpr double byZero = 99999999;
    if (right.type == CellType::Constant) {
        return ConstantInt(right) == 0
                   ? Constant(byZero)
                   : EmitWholeArithmetic(c, IntArithmetic::Divide, left, right, mark);
    }
    const NumberOperand divisor = {CellType::Int, CellOfType(c, CellType::Int, right)};
    const NumberOperand dividend = {CellType::Int, CellOfType(c, CellType::Int, left)};
    const size_t zero = c.function.code.size();
    Emit(c, JumpOp(Comparison::Equal, CellType::Int, CellType::Constant, true), 0, divisor.cell);
    const NumberOperand result =
        EmitWholeArithmetic(c, IntArithmetic::Divide, dividend, divisor, mark);
    const size_t end = c.function.code.size();
    Emit(c, ScriptOp::Jump);
    JumpHere(c, zero);
    Emit(c, MoveOp(CellType::Int, CellType::Constant), result.cell).number = byZero;
    JumpHere(c, end);
    return result;
}

// Jumps when the floats are equal, else goes on.
void CompileEquality(FunctionCompiler& c, const NumberOperand& left, const NumberOperand& right,
                     std::vector<size_t>& jumps) {
    std::vector<size_t> others;
    CompileComparison(c, Comparison::LessEqual, left, right, false, others);
    CompileComparison(c, Comparison::GreaterEqual, left, right, true, jumps);
    JumpHere(c, others);
}

} // namespace

ScriptInstruction& Emit(FunctionCompiler& c, int op, int a, int b, int cell) {
    ScriptInstruction instruction;
    instruction.op = static_cast<uint16_t>(op);
    instruction.a = static_cast<uint16_t>(a);
    instruction.b = static_cast<uint16_t>(b);
    instruction.c = static_cast<uint16_t>(cell);
    c.function.code.push_back(instruction);
    return c.function.code.back();
}

int AllocateCells(FunctionCompiler& c, int count) {
    const int first = c.freeCell;
    c.freeCell += count;
    c.highestCell = std::max(c.highestCell, c.freeCell);
    if (c.highestCell > maximumCells) {
        ReportNode(c, "syntax error...", "");
        c.freeCell = c.highestCell = c.firstTemporary + count;
        return c.firstTemporary;
    }
    return first;
}

void JumpTo(FunctionCompiler& c, size_t jump, size_t target) {
    c.function.code[jump].x = static_cast<int32_t>(target) - static_cast<int32_t>(jump) - 1;
    c.lastLabel = std::max(c.lastLabel, target);
}

void JumpHere(FunctionCompiler& c, size_t jump) {
    JumpTo(c, jump, c.function.code.size());
}

void JumpHere(FunctionCompiler& c, const std::vector<size_t>& jumps) {
    for (const size_t jump : jumps) {
        JumpHere(c, jump);
    }
}

void EmitCheck(FunctionCompiler& c) {
    if (c.needsCheck) {
        Emit(c, ScriptOp::CheckError);
        c.needsCheck = false;
    }
}

void MoveTo(FunctionCompiler& c, CellType type, int cell, const NumberOperand& value) {
    if (value.type == CellType::Constant) {
        Emit(c, MoveOp(type, CellType::Constant), cell).number = value.constant;
    } else if ((value.cell != cell || value.type != type) && !Redirect(c, type, cell, value)) {
        Emit(c, MoveOp(type, value.type), cell, value.cell);
    }
}

void ComputeAs(FunctionCompiler& c, CellType type, NumberOperand& value) {
    if (value.type == CellType::Number && Redirect(c, type, value.cell, value)) {
        value.type = type;
    }
}

int CellOfType(FunctionCompiler& c, CellType type, const NumberOperand& value) {
    if (value.type == type) {
        return value.cell;
    }
    const bool isTemporary = value.type != CellType::Constant && value.cell >= c.firstTemporary;
    const int cell = isTemporary ? value.cell : AllocateCells(c);
    MoveTo(c, type, cell, value);
    return cell;
}

NumberOperand EmitWholeArithmetic(FunctionCompiler& c, IntArithmetic operation,
                                  const NumberOperand& left, const NumberOperand& right, int mark) {
    if (left.type == CellType::Constant && right.type == CellType::Constant) {
        return Constant(CalculateWrapped(operation, ConstantInt(left), ConstantInt(right)));
    }
    // The right one first: what was computed last is cheap to convert.
    const bool isConstant = right.type == CellType::Constant;
    const int rightCell = isConstant ? 0 : CellOfType(c, CellType::Int, right);
    const int leftCell = CellOfType(c, CellType::Int, left);
    c.freeCell = mark;
    const int result = AllocateCells(c);
    ScriptInstruction& instruction =
        Emit(c, IntArithmeticOp(operation, isConstant), result, leftCell, rightCell);
    instruction.x = isConstant ? ConstantInt(right) : 0;
    return {CellType::Int, result};
}

NumberOperand EmitArithmetic(FunctionCompiler& c, BinaryOperation operation, NumberOperand left,
                             NumberOperand right, int mark) {
    if (IsWholeArithmetic(operation)) {
        return EmitWholeArithmetic(c, ToIntArithmetic(operation), left, right, mark);
    }
    const auto arithmetic = static_cast<Arithmetic>(operation);
    if (left.type == CellType::Constant && right.type == CellType::Constant) {
        return Constant(Calculate(arithmetic, left.constant, right.constant));
    }
    const bool commutes = arithmetic == Arithmetic::Add || arithmetic == Arithmetic::Multiply;
    if (left.type == CellType::Constant && commutes) {
        std::swap(left, right);
    }
    c.freeCell = mark;
    const int result = AllocateCells(c);
    if (left.type == CellType::Constant) {
        Emit(c, ConstantArithmeticOp(arithmetic, right.type, CellType::Number), result, right.cell)
            .number = left.constant;
    } else {
        Emit(c, ArithmeticOp(arithmetic, left.type, right.type, CellType::Number), result,
             left.cell, right.cell)
            .number = right.constant;
    }
    return {CellType::Number, result};
}

NumberOperand CompileNumber(FunctionCompiler& c, int index) {
    if (IsCondition(c.syntax.nodes[index])) {
        return CompileLogic(c, index);
    }
    const ScriptOperand value = CompileValue(c, index);
    if (value.kind == ValueKind::Number) {
        return value.number;
    }
    if (value.kind == ValueKind::Structure) {
        const ExpressionNode& node = c.syntax.nodes[index];
        const bool isVariable = node.kind == ExpressionKind::Variable;
        ReportNode(c, "invalid expression...structure used as single",
                   isVariable ? std::string(node.text) : NodeText(c, index));
    } else if (value.kind == ValueKind::Text &&
               c.syntax.nodes[index].kind == ExpressionKind::Variable) {
        return CompileHasText(c, index);
    } else if (value.kind == ValueKind::Text) {
        ReportNode(c, "unknown operand or variable not defined...", NodeText(c, index));
    }
    return Constant(0);
}

namespace {

bool IsWhole(const FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    switch (node.kind) {
        case ExpressionKind::Number:
            return node.isWhole;
        case ExpressionKind::Variable:
            return HoldsInt(c, index);
        case ExpressionKind::Call:
            return GivesInt(c, node);
        case ExpressionKind::Negate:
            return IsWhole(c, node.left);
        case ExpressionKind::Binary:
            return IsCondition(node) || (node.operation != BinaryOperation::Cross &&
                                         node.operation != BinaryOperation::Dot &&
                                         IsWhole(c, node.left) && IsWhole(c, node.right));
        case ExpressionKind::Method:
        case ExpressionKind::Sizeof:
            return true;
        case ExpressionKind::Text:
            break;
    }
    return false;
}

// The last division may have a fraction, as the int drops it. Sums and products may be out of
// range.
bool HasOtherWhole(const ScriptProgram& program, const std::vector<ExpressionNode>& nodes,
                   int index, bool isLast) {
    const ExpressionNode& node = nodes[index];
    if (node.kind == ExpressionKind::Call) {
        const auto found = program.functionIndices.find(node.text);
        return found != program.functionIndices.end() &&
               program.functions[found->second]->hasWholeResult;
    }
    if (node.kind == ExpressionKind::Negate) {
        return HasOtherWhole(program, nodes, node.left, false);
    }
    return node.kind == ExpressionKind::Binary && !IsCondition(node) &&
           (node.operation <= BinaryOperation::Multiply ||
            (node.operation == BinaryOperation::Divide && !isLast) ||
            HasOtherWhole(program, nodes, node.left, false) ||
            HasOtherWhole(program, nodes, node.right, false));
}

} // namespace

bool DiffersAsWhole(const FunctionCompiler& c, int index) {
    return HasOtherWhole(c.program, c.syntax.nodes, index, true) &&
           (c.syntax.nodes[index].kind == ExpressionKind::Call || IsWhole(c, index));
}

bool MayHaveFraction(const FunctionCompiler& c, int index) {
    return !IsWhole(c, index) || HasOtherWhole(c.program, c.syntax.nodes, index, false);
}

NumberOperand CompileWhole(FunctionCompiler& c, int index) {
    const bool isInt = c.syntax.nodes[index].kind == ExpressionKind::Call || IsWhole(c, index);
    return isInt ? CompileInt(c, index) : CompileNumber(c, index);
}

NumberOperand CompileInt(FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    const int mark = c.freeCell;
    if (node.kind == ExpressionKind::Number && node.isWhole) {
        return Constant(WrapToInt(node.value));
    }
    if (node.kind == ExpressionKind::Negate) {
        return EmitWholeArithmetic(c, IntArithmetic::Multiply, CompileInt(c, node.left),
                                   Constant(-1), mark);
    }
    if (node.kind == ExpressionKind::Binary &&
        (IsArithmetic(node.operation) || IsWholeArithmetic(node.operation))) {
        // What stands for a text function is computed when it is called, else numbers come first.
        const std::optional<FoldedNumber> folded =
            c.hasWholeArguments ? std::nullopt : FoldNumbers(c.syntax.nodes, index);
        if (folded) {
            return Constant(ToScriptInt(folded->value));
        }
        const NumberOperand left = CompileInt(c, node.left);
        const NumberOperand right = CompileInt(c, node.right);
        if (c.hasWholeArguments && node.operation == BinaryOperation::Divide) {
            return EmitTextDivision(c, left, right, mark);
        }
        return EmitWholeArithmetic(c, ToIntArithmetic(node.operation), left, right, mark);
    }
    const NumberOperand value =
        node.kind == ExpressionKind::Call ? CompileCall(c, index, true) : CompileNumber(c, index);
    if (value.type == CellType::Constant) {
        return Constant(ConstantInt(value));
    }
    return {CellType::Int, CellOfType(c, CellType::Int, value)};
}

void CompileCondition(FunctionCompiler& c, int index, bool when, std::vector<size_t>& jumps,
                      NaNs nans) {
    const ExpressionNode& node = c.syntax.nodes[index];
    const int mark = c.freeCell;
    if (!IsCondition(node)) {
        CompileComparison(c, Comparison::NotEqual, CompileNumber(c, index), Constant(0), when,
                          jumps);
    } else if (node.operation < BinaryOperation::And) {
        const NumberOperand left = CompileNumber(c, node.left);
        const NumberOperand right = CompileNumber(c, node.right);
        const Comparison comparison = ToComparison(node.operation);
        if (nans == NaNs::AreGreater && comparison == Comparison::Greater) {
            CompileComparison(c, Comparison::LessEqual, left, right, !when, jumps);
        } else if (nans == NaNs::AreGreater && comparison == Comparison::GreaterEqual) {
            CompileComparison(c, Comparison::Less, left, right, !when, jumps);
        } else {
            CompileComparison(c, comparison, left, right, when, jumps);
        }
    } else if ((node.operation == BinaryOperation::Or) == when) {
        // Either side can decide.
        CompileCondition(c, node.left, when, jumps, nans);
        CompileCondition(c, node.right, when, jumps, nans);
    } else {
        std::vector<size_t> others;
        CompileCondition(c, node.left, !when, others, nans);
        CompileCondition(c, node.right, when, jumps, nans);
        JumpHere(c, others);
    }
    c.freeCell = mark;
}

// Two plain floats are compared with their fractions. But the left one also equals what the right
// one is without its fraction, except for != of an if.
void CompileHeadCondition(FunctionCompiler& c, StatementKind statement, int index, bool when,
                          std::vector<size_t>& jumps) {
    const ExpressionNode& node = c.syntax.nodes[index];
    const bool isEqual = node.operation == BinaryOperation::Equal;
    if (statement == StatementKind::For || node.kind != ExpressionKind::Binary ||
        (!isEqual && node.operation != BinaryOperation::NotEqual) ||
        !IsPlain(c, node.left, CellType::Float) || !IsPlain(c, node.right, CellType::Float)) {
        CompileCondition(c, index, when, jumps,
                         statement == StatementKind::If ? NaNs::AreGreater : NaNs::AreUnordered);
        return;
    }
    const int mark = c.freeCell;
    NumberOperand left = CompileNumber(c, node.left);
    if (left.type == CellType::Constant) {
        left = {CellType::Number, CellOfType(c, CellType::Number, left)};
    }
    const NumberOperand right = CompileNumber(c, node.right);
    std::vector<size_t> equal;
    CompileEquality(c, left, right, equal);
    if (isEqual || statement != StatementKind::If) {
        NumberOperand whole = right;
        whole.constant = std::trunc(right.constant);
        if (right.type != CellType::Constant) {
            whole = {CellType::Int, AllocateCells(c)};
            MoveTo(c, CellType::Int, whole.cell, right);
        }
        CompileEquality(c, left, whole, equal);
    }
    if (isEqual == when) {
        jumps.insert(jumps.end(), equal.begin(), equal.end());
    } else {
        jumps.push_back(c.function.code.size());
        Emit(c, when ? ScriptOp::Loop : ScriptOp::Jump);
        JumpHere(c, equal);
    }
    c.freeCell = mark;
}
