#include <algorithm>

#include "engine/script/function_compiler.h"
#include "platform/basics/convert.h"

namespace {

constexpr std::string_view wrongTypes = "unmatching structure type (vector matrix float)";

bool IsComputable(const ScriptOperand& value) {
    return value.kind == ValueKind::Number ||
           (value.kind == ValueKind::Structure && value.structIndex <= pixelStruct);
}

ScriptOperand NumberValue(const NumberOperand& number) {
    ScriptOperand value;
    value.kind = ValueKind::Number;
    value.number = number;
    return value;
}

// Floats of the types that can be computed with.
int Width(int structIndex) {
    return structIndex == vectorStruct ? 3 : structIndex == matrixStruct ? 16 : 2;
}

Address AllocateStructure(FunctionCompiler& c, int structIndex) {
    const int cell = AllocateCells(c, (Width(structIndex) + 1) / 2);
    return {c.function.frameCell, cell * static_cast<int32_t>(sizeof(ScriptCell))};
}

// [a + x] = [b + y] op [c + offset]
ScriptOperand EmitStructure(FunctionCompiler& c, int op, int structIndex, const Address& left,
                            const Address& right, int mark) {
    c.freeCell = mark;
    ScriptOperand result;
    result.kind = ValueKind::Structure;
    result.structIndex = structIndex;
    result.address = AllocateStructure(c, structIndex);
    ScriptInstruction& instruction = Emit(c, op, result.address.cell, left.cell, right.cell);
    instruction.x = result.address.offset;
    instruction.y = left.offset;
    instruction.offset = right.offset;
    return result;
}

ScriptOperand ReportTypes(FunctionCompiler& c, int node) {
    ReportNode(c, wrongTypes, NodeText(c, node));
    return {};
}

// Vectors and pixels, also one of each or with a number.
ScriptOperand EmitElementwise(FunctionCompiler& c, int node, Arithmetic arithmetic,
                              const ScriptOperand& left, const ScriptOperand& right, int mark) {
    const bool isProduct = arithmetic == Arithmetic::Multiply || arithmetic == Arithmetic::Divide;
    if (left.kind == ValueKind::Structure && right.kind == ValueKind::Structure) {
        if (isProduct && left.structIndex != right.structIndex) {
            return ReportTypes(c, node);
        }
        const int type = std::max(left.structIndex, right.structIndex);
        return EmitStructure(c, ElementwiseOp(arithmetic, Width(type), OperandShape::Both), type,
                             left.address, right.address, mark);
    }
    const bool isNumberLeft = left.kind == ValueKind::Number;
    if (isNumberLeft && !isProduct) {
        return ReportTypes(c, node);
    }
    const int type = isNumberLeft ? right.structIndex : left.structIndex;
    const int number = CellOfType(c, CellType::Float, isNumberLeft ? left.number : right.number);
    return EmitStructure(c,
                         ElementwiseOp(arithmetic, Width(type),
                                       isNumberLeft ? OperandShape::Right : OperandShape::Left),
                         type, isNumberLeft ? Address{number} : left.address,
                         isNumberLeft ? right.address : Address{number}, mark);
}

ScriptOperand EmitDot(FunctionCompiler& c, const ScriptOperand& left, const ScriptOperand& right,
                      int mark) {
    ScriptOperand result;
    result.kind = ValueKind::Number;
    const bool fits = left.structIndex == right.structIndex && left.structIndex >= 0 &&
                      left.structIndex != matrixStruct;
    if (fits) {
        c.freeCell = mark;
        result.number = {CellType::Number, AllocateCells(c)};
        ScriptInstruction& dot =
            Emit(c, left.structIndex == vectorStruct ? ScriptOp::Dot3 : ScriptOp::Dot2,
                 result.number.cell, left.address.cell, right.address.cell);
        dot.x = left.address.offset;
        dot.y = right.address.offset;
    }
    return result; // of other types it is 0
}

ScriptOperand EmitZeroVector(FunctionCompiler& c, int mark) {
    c.freeCell = mark;
    ScriptOperand zero;
    zero.kind = ValueKind::Structure;
    zero.structIndex = vectorStruct;
    zero.address = AllocateStructure(c, vectorStruct);
    for (int i = 0; i < Width(vectorStruct); i++) {
        Emit(c, StoreOp(CellType::Float, CellType::Constant), 0, zero.address.cell).x =
            zero.address.offset + 4 * i;
    }
    return zero;
}

ScriptOperand CombineStructures(FunctionCompiler& c, BinaryOperation operation,
                                const ScriptOperand& left, const ScriptOperand& right, int mark,
                                int index) {
    const bool hasMatrix = left.structIndex == matrixStruct || right.structIndex == matrixStruct;
    const bool areStructures =
        left.kind == ValueKind::Structure && right.kind == ValueKind::Structure;
    if (!IsComputable(left) || !IsComputable(right)) {
        ReportNode(c, "vector matrix pixel structures allowed", NodeText(c, index));
        return {};
    }
    if (operation == BinaryOperation::Dot) {
        return EmitDot(c, left, right, mark);
    }
    if (operation == BinaryOperation::Cross) {
        if (left.structIndex == vectorStruct && right.structIndex == vectorStruct) {
            return EmitStructure(c, static_cast<int>(ScriptOp::Cross), vectorStruct, left.address,
                                 right.address, mark);
        }
        return EmitZeroVector(c, mark); // of anything else
    }
    if (operation > BinaryOperation::Divide) {
        return ReportTypes(c, index);
    }
    if (!hasMatrix) {
        return EmitElementwise(c, index, static_cast<Arithmetic>(operation), left, right, mark);
    }
    if (operation != BinaryOperation::Multiply || !areStructures ||
        std::max(left.structIndex, right.structIndex) != matrixStruct) {
        return ReportTypes(c, index);
    }
    if (left.structIndex == right.structIndex) {
        return EmitStructure(c, static_cast<int>(ScriptOp::MultiplyMatrices), matrixStruct,
                             left.address, right.address, mark);
    }
    // Which side the matrix stands on makes no difference.
    const bool isMatrixLeft = left.structIndex == matrixStruct;
    return EmitStructure(c, static_cast<int>(ScriptOp::TransformVector), vectorStruct,
                         (isMatrixLeft ? right : left).address,
                         (isMatrixLeft ? left : right).address, mark);
}

ScriptOperand CompileVariable(FunctionCompiler& c, int index) {
    const int mark = c.freeCell;
    const Place place = ResolvePlace(c, index);
    ScriptOperand value;
    switch (place.kind) {
        case PlaceKind::None:
            break;
        case PlaceKind::Structure:
            value.kind = ValueKind::Structure;
            value.structIndex = place.structIndex;
            value.address = place.address;
            break;
        case PlaceKind::Text:
            value.kind = ValueKind::Text;
            break;
        default:
            c.freeCell = mark;
            value = NumberValue(Load(c, place));
    }
    return value;
}

// The size in bytes of a structure type, or of one element of a variable.
double SizeOf(const FunctionCompiler& c, std::string_view name) {
    const std::vector<ScriptStructDefinition>& structs = c.program.structs;
    const auto type = std::find_if(structs.rbegin(), structs.rend(),
                                   [&](const ScriptStructDefinition& d) { return d.name == name; });
    if (type != structs.rend()) {
        return type->byteSize;
    }
    const int global = FindGlobalVariableIndex(c.program, name);
    const int local = FindLocalVariableIndex(c.function, name);
    const int structIndex = global >= 0 && c.program.globals[global].structIndex >= 0
                                ? c.program.globals[global].structIndex
                            : local >= 0 ? c.function.variables[local].structIndex
                                         : -1;
    return structIndex < 0 ? 0 : structs[structIndex].byteSize;
}

ScriptOperand CompileNegation(FunctionCompiler& c, int index) {
    const int mark = c.freeCell;
    const ScriptOperand value = CompileValue(c, c.syntax.nodes[index].left);
    const NumberOperand zero = {};
    if (value.kind == ValueKind::Number) {
        return NumberValue(EmitArithmetic(c, BinaryOperation::Subtract, zero, value.number, mark));
    }
    if (value.kind == ValueKind::Structure && value.structIndex != matrixStruct &&
        IsComputable(value)) {
        const ScriptOperand minusOne = NumberValue({CellType::Constant, 0, -1});
        return EmitElementwise(c, index, Arithmetic::Multiply, minusOne, value, mark);
    }
    return value.kind == ValueKind::None ? value : ReportTypes(c, index);
}

} // namespace

ScriptOperand CompileValue(FunctionCompiler& c, int index) {
    const ExpressionNode& node = c.syntax.nodes[index];
    switch (node.kind) {
        case ExpressionKind::Number:
            return NumberValue({CellType::Constant, 0, node.value});
        case ExpressionKind::Sizeof:
            return NumberValue({CellType::Constant, 0, SizeOf(c, node.text)});
        case ExpressionKind::Text: {
            ScriptOperand value;
            value.kind = ValueKind::Text;
            return value;
        }
        case ExpressionKind::Variable:
            return CompileVariable(c, index);
        case ExpressionKind::Call:
            return NumberValue(CompileCall(c, index));
        case ExpressionKind::Method:
            return NumberValue(CompileMethod(c, index));
        case ExpressionKind::Negate:
            return CompileNegation(c, index);
        case ExpressionKind::Binary:
            break;
    }
    if (node.operation >= BinaryOperation::Equal) {
        return NumberValue(CompileNumber(c, index));
    }
    // Text functions compute their arguments when they are called.
    if (const auto folded =
            c.hasWholeArguments ? std::nullopt : FoldNumbers(c.syntax.nodes, index)) {
        return NumberValue({CellType::Constant, 0, folded->value});
    }
    const int mark = c.freeCell;
    const ScriptOperand left = CompileValue(c, node.left);
    const ScriptOperand right = CompileValue(c, node.right);
    return CombineValues(c, node.operation, left, right, mark, index);
}

ScriptOperand CombineValues(FunctionCompiler& c, BinaryOperation operation,
                            const ScriptOperand& left, const ScriptOperand& right, int mark,
                            int index) {
    if (left.kind == ValueKind::None || right.kind == ValueKind::None) {
        return {};
    }
    if (left.kind == ValueKind::Structure || right.kind == ValueKind::Structure) {
        return CombineStructures(c, operation, left, right, mark, index);
    }
    if (left.kind == ValueKind::Text || right.kind == ValueKind::Text ||
        operation == BinaryOperation::Cross || operation == BinaryOperation::Dot) {
        ReportNode(c, "unknown operand or variable not defined...", NodeText(c, index));
        return {};
    }
    return NumberValue(EmitArithmetic(c, operation, left.number, right.number, mark));
}
