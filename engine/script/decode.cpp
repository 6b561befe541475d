#include "engine/script/decode.h"

#include <algorithm>

#include "engine/script/program.h"

namespace {

DecodedOperand Operand(int type, int cell) {
    const auto cellType = static_cast<CellClass>(type);
    return {cellType, cellType == CellClass::Constant ? -1 : cell};
}

void DecodeArithmetic(DecodedInstruction& d, const ScriptInstruction& i, int number) {
    d.op = ScriptOp::Arithmetics;
    d.operation = number / 36;
    d.left = Operand(number / 12 % 3, i.b);
    d.right = Operand(number / 3 % 4, i.c);
    d.result = Operand(number % 3, i.a);
}

// [a + x] = [b + y] and [c + offset]
void SetStructureBases(DecodedInstruction& d, const ScriptInstruction& i, int64_t bytes) {
    d.bases = {{{i.a, i.x}, {i.b, i.y}, {i.c, i.offset}}};
    d.writtenBytes = bytes;
}

void DecodeElementwise(DecodedInstruction& d, const ScriptInstruction& i, int number) {
    d.op = ScriptOp::Elementwise;
    d.operation = number / 6;
    d.width = number / 3 % 2 + 2;
    const auto shape = static_cast<OperandShape>(number % 3);
    SetStructureBases(d, i, 4 * d.width);
    if (shape == OperandShape::Right) {
        d.bases[1] = {};
        d.left = {CellClass::Float, i.b};
    } else if (shape == OperandShape::Left) {
        d.bases[2] = {};
        d.right = {CellClass::Float, i.c};
    }
}

// Operations that are a family of combinations.
void DecodeFamily(DecodedInstruction& d, const ScriptInstruction& i) {
    const auto numberIn = [&](ScriptOp family) { return i.op - static_cast<int>(family); };
    if (const int number = numberIn(ScriptOp::Elementwise); number >= 0) {
        DecodeElementwise(d, i, number);
    } else if (const int jump = numberIn(ScriptOp::Jumps); jump >= 0) {
        d.op = ScriptOp::Jumps;
        d.operation = jump / 24;
        d.left = Operand(jump / 8 % 3, i.b);
        d.right = Operand(jump / 2 % 4, i.c);
        d.when = jump % 2 != 0;
    } else if (const int constant = numberIn(ScriptOp::ConstantArithmetics); constant >= 0) {
        d.op = ScriptOp::Arithmetics;
        d.operation = static_cast<int>(constant >= 9 ? Arithmetic::Divide : Arithmetic::Subtract);
        d.right = Operand(constant / 3 % 3, i.b);
        d.result = Operand(constant % 3, i.a);
    } else if (const int arithmetic = numberIn(ScriptOp::Arithmetics); arithmetic >= 0) {
        DecodeArithmetic(d, i, arithmetic);
    } else if (const int whole = numberIn(ScriptOp::IntArithmetics); whole >= 0) {
        d.op = ScriptOp::IntArithmetics;
        d.operation = whole / 2;
        d.left = {CellClass::Int, i.b};
        d.right = whole % 2 != 0 ? DecodedOperand{} : DecodedOperand{CellClass::Int, i.c};
        d.result = {CellClass::Int, i.a};
    } else if (const int element = numberIn(ScriptOp::ElementStores); element >= 0) {
        d.op = ScriptOp::ElementStores;
        d.left = Operand(element % 4, i.a);
        d.result = Operand(element / 4, -1);
        d.bases[0] = {i.b, i.x};
        d.writtenBytes = (d.result.type == CellClass::Number ? int64_t{1} : int64_t{4}) * i.y;
        d.index = i.c;
    } else if (const int named = numberIn(ScriptOp::NamedStores); named >= 0) {
        d.op = ScriptOp::NamedStores;
        d.left = Operand(named % 3, i.a);
        d.result = Operand(named / 3, -1);
    } else if (const int store = numberIn(ScriptOp::Stores); store >= 0) {
        d.op = ScriptOp::Stores;
        d.left = Operand(store % 4, i.a);
        d.result = Operand(store / 4, -1);
        d.bases[0] = {i.b, i.x};
        d.writtenBytes = 4;
    } else {
        const int move = numberIn(ScriptOp::Moves);
        d.op = ScriptOp::Moves;
        d.left = Operand(move % 4, i.b);
        d.result = Operand(move / 4, i.a);
    }
}

} // namespace

DecodedInstruction DecodeInstruction(const ScriptInstruction& i) {
    DecodedInstruction d;
    d.op = static_cast<ScriptOp>(i.op);
    switch (d.op) {
        case ScriptOp::Jump:
        case ScriptOp::Loop:
        case ScriptOp::StartParallel:
        case ScriptOp::CheckError:
        case ScriptOp::ReturnConstant:
            break;
        case ScriptOp::CountLoop:
            d.right = {CellClass::Int, i.b};
            [[fallthrough]];
        case ScriptOp::CountLoopTo:
            d.left = d.result = {CellClass::Int, i.a};
            break;
        case ScriptOp::Switch:
        case ScriptOp::ReturnInt:
            d.left = {CellClass::Int, i.a};
            break;
        case ScriptOp::ReturnFloat:
            d.left = {CellClass::Float, i.a};
            break;
        case ScriptOp::ReturnNumber:
            d.left = {CellClass::Number, i.a};
            break;

        case ScriptOp::CallScript: {
            const auto& callee = *static_cast<const ScriptFunction*>(i.pointer);
            d.memoryRead = {i.a, argumentCells * static_cast<int>(callee.parameters.size())};
            d.result = {CellClass::Number, i.a};
            break;
        }
        case ScriptOp::CallInt:
        case ScriptOp::CallFloatToInt:
            d.memoryRead = d.memoryWritten = {i.a, argumentCells * i.b};
            d.result = {CellClass::Int, i.c};
            break;
        case ScriptOp::CallFloat:
        case ScriptOp::CallIntToFloat:
            d.memoryRead = d.memoryWritten = {i.a, argumentCells * i.b};
            d.result = {CellClass::Float, i.c};
            break;

        case ScriptOp::CopyArgument:
            d.memoryRead = {i.b, argumentCells};
            d.memoryWritten = {i.a, argumentCells};
            break;
        case ScriptOp::Reference:
            d.bases[1] = {i.b, i.x};
            d.memoryRead = {i.b + 1, i.tag.size == sizeInCell ? 1 : 0};
            d.memoryWritten = {i.a, argumentCells};
            break;
        case ScriptOp::ReferenceLiteral:
            d.memoryWritten = {i.a, argumentCells};
            break;
        case ScriptOp::OwnText:
            d.memoryRead = d.memoryWritten = {i.a, argumentCells};
            break;

        case ScriptOp::LoadResultUse:
        case ScriptOp::LoadNamedInt:
            d.result = {CellClass::Int, i.a};
            break;
        case ScriptOp::LoadNamedFloat:
            d.result = {CellClass::Float, i.a};
            break;
        case ScriptOp::LoadIntElement:
        case ScriptOp::LoadByteElement:
        case ScriptOp::LoadTextByte:
            d.index = i.c;
            [[fallthrough]];
        case ScriptOp::LoadInt:
            d.bases[1] = {i.b, i.x};
            d.result = {CellClass::Int, i.a};
            break;
        case ScriptOp::LoadFloatElement:
            d.index = i.c;
            [[fallthrough]];
        case ScriptOp::LoadFloat:
            d.bases[1] = {i.b, i.x};
            d.result = {CellClass::Float, i.a};
            break;
        case ScriptOp::StoreTextByte:
            d.bases[1] = {i.b, i.x};
            d.index = i.c;
            d.left = {CellClass::Int, i.a};
            break;
        case ScriptOp::LoadArgumentByte:
            d.memoryRead = {i.b, argumentCells};
            d.index = i.c;
            d.result = {CellClass::Int, i.a};
            break;
        case ScriptOp::StoreArgumentByte:
            d.memoryRead = {i.b, argumentCells};
            d.index = i.c;
            d.left = {CellClass::Int, i.a};
            break;
        case ScriptOp::IndexAddress:
            d.bases[1] = {i.b, i.x};
            d.index = i.c;
            d.address = i.a;
            d.memoryWritten = {i.a + 1, 1};
            break;
        case ScriptOp::IndexArgument:
            d.memoryRead = {i.b, argumentCells};
            d.index = i.c;
            d.address = i.a;
            d.memoryWritten = {i.a + 1, 1};
            break;

        case ScriptOp::Dot2:
        case ScriptOp::Dot3:
            d.width = d.op == ScriptOp::Dot2 ? 2 : 3;
            d.bases = {{{}, {i.b, i.x}, {i.c, i.y}}};
            d.result = {CellClass::Number, i.a};
            break;
        case ScriptOp::Cross:
        case ScriptOp::TransformVector:
            d.width = 3;
            SetStructureBases(d, i, 12);
            break;
        case ScriptOp::MultiplyMatrices:
            SetStructureBases(d, i, 64);
            break;
        case ScriptOp::CopyWords:
            d.width = static_cast<int>(i.offset);
            SetStructureBases(d, i, 4 * i.offset);
            d.bases[2] = {};
            break;

        case ScriptOp::MathInt:
            d.left = {CellClass::Int, i.b};
            d.result = {CellClass::Number, i.a};
            break;
        case ScriptOp::MathFloat:
            d.left = {CellClass::Float, i.b};
            d.result = {CellClass::Number, i.a};
            break;
        case ScriptOp::MathNumber:
            d.left = {CellClass::Number, i.b};
            d.result = {CellClass::Number, i.a};
            break;
        default:
            DecodeFamily(d, i);
    }
    return d;
}

bool IsFloat(const DecodedOperand& operand, double constant) {
    return operand.type == CellClass::Float ||
           (operand.type == CellClass::Constant &&
            constant == static_cast<double>(static_cast<float>(constant)));
}

bool WorksOnFloats(const DecodedInstruction& d, double constant) {
    const bool isOrder =
        d.op == ScriptOp::Jumps && d.operation >= static_cast<int>(Comparison::Less);
    return (isOrder || (d.op == ScriptOp::Arithmetics && d.result.type == CellClass::Float)) &&
           IsFloat(d.left, constant) && IsFloat(d.right, constant);
}

TextOperation TextOperationOf(const ScriptInstruction& instruction) {
    const auto op = static_cast<ScriptOp>(instruction.op);
    if (op != ScriptOp::CallInt && op != ScriptOp::CallIntToFloat) {
        return TextOperation::None;
    }
    const TextOperation operation =
        static_cast<const ScriptFunction*>(instruction.pointer)->textOperation;
    const int texts = operation < TextOperation::Compare ? 1 : 2;
    return instruction.b == texts && instruction.y == 0 ? operation : TextOperation::None;
}

int FindReference(const ScriptFunction& function, int call, int argument) {
    const int cell = function.code[call].a + argumentCells * argument;
    for (int position = call - 1; position >= 0; position--) {
        const ScriptInstruction& i = function.code[position];
        const auto op = static_cast<ScriptOp>(i.op);
        if (op >= ScriptOp::CopyArgument && op <= ScriptOp::ReferenceLiteral && i.a == cell) {
            return position;
        }
    }
    return -1;
}

bool CallsOtherCode(const ScriptInstruction& instruction) {
    if (const TextOperation text = TextOperationOf(instruction); text != TextOperation::None) {
        return text == TextOperation::Copy; // it may write over what registers hold
    }
    const auto op = static_cast<ScriptOp>(instruction.op);
    if (op >= ScriptOp::MathInt && op <= ScriptOp::MathNumber) {
        switch (static_cast<MathFunction>(instruction.x)) {
            case MathFunction::Sin:
            case MathFunction::Sinq:
            case MathFunction::Cos:
            case MathFunction::Cosq:
            case MathFunction::Sqrt:
            case MathFunction::Abs:
                return false;
            default:
                return true;
        }
    }
    return (op >= ScriptOp::CallScript && op <= ScriptOp::CallFloatToInt) ||
           op == ScriptOp::OwnText;
}

bool LendsVariables(const ScriptInstruction& instruction) {
    const auto op = static_cast<ScriptOp>(instruction.op);
    if (op < ScriptOp::CallInt || op > ScriptOp::CallFloatToInt ||
        TextOperationOf(instruction) != TextOperation::None) {
        return false;
    }
    return WorksOnVariables(*static_cast<const ScriptFunction*>(instruction.pointer));
}

bool WorksOnVariables(const ScriptFunction& callee) {
    // These reach them without a name.
    constexpr std::string_view others[] = {"ResetProgram", "cleanAllFuncs", "cleanMainFuncs",
                                           "setMemoryi",   "setMemoryf",    "copyMemory"};
    return callee.isVariadic || callee.callMode == ScriptCallMode::Program ||
           std::ranges::find(others, callee.name) != std::end(others) ||
           std::any_of(callee.parameters.begin(), callee.parameters.end(),
                       [](const ScriptParameter& p) { return p.kind == ScriptKind::String; });
}
