// Runs the resolved form of script functions.

#include <algorithm>
#include <cassert>
#include <cstring>

#include "engine/script/arithmetic.h"
#include "engine/script/call.h"
#include "engine/script/frames.h"
#include "engine/script/native_code.h"
#include "engine/script/parallel.h"

namespace {

char* AddressOf(const ScriptCell* cells, int cell, int64_t offset) {
    return static_cast<char*>(cells[cell].pointer) + offset;
}

template <typename T>
T Read(const char* address) {
    T value;
    std::memcpy(&value, address, sizeof(T));
    return value;
}

template <typename T>
void Write(char* address, T value) {
    std::memcpy(address, &value, sizeof(T));
}

// The operand in a cell of that type, or the instruction's constant.
template <CellType type>
double Operand(const ScriptCell& cell, const ScriptInstruction& instruction) {
    if constexpr (type == CellType::Int) {
        return cell.i;
    } else if constexpr (type == CellType::Float) {
        return cell.f;
    } else if constexpr (type == CellType::Number) {
        return cell.d;
    } else {
        return instruction.number;
    }
}

template <CellType to>
void SetCell(ScriptCell& cell, double value) {
    if constexpr (to == CellType::Int) {
        cell.i = ToScriptInt(value);
    } else if constexpr (to == CellType::Float) {
        cell.f = static_cast<float>(value);
    } else {
        cell.d = value;
    }
}

// An int goes to an int as it is.
template <CellType to, CellType from>
void Move(ScriptCell& cell, const ScriptCell& source, const ScriptInstruction& instruction) {
    if constexpr (to == CellType::Int && from == CellType::Int) {
        cell.i = source.i;
    } else {
        SetCell<to>(cell, Operand<from>(source, instruction));
    }
}

template <Arithmetic operation, CellType left, CellType right, CellType result>
void DoArithmetic(ScriptCell* cells, const ScriptInstruction& i) {
    if constexpr (left == CellType::Int && right == CellType::Int && result == CellType::Int &&
                  operation != Arithmetic::Divide) {
        cells[i.a].i = CalculateInt(operation, cells[i.b].i, cells[i.c].i);
    } else {
        SetCell<result>(cells[i.a], Calculate(operation, Operand<left>(cells[i.b], i),
                                              Operand<right>(cells[i.c], i)));
    }
}

template <Arithmetic operation, CellType operand, CellType result>
void DoConstantArithmetic(ScriptCell* cells, const ScriptInstruction& i) {
    SetCell<result>(cells[i.a], Calculate(operation, i.number, Operand<operand>(cells[i.b], i)));
}

template <Comparison comparison, CellType left, CellType right>
bool DoCompare(const ScriptCell* cells, const ScriptInstruction& i) {
    if constexpr (left == CellType::Int && right == CellType::Int) {
        return CompareInts(comparison, cells[i.b].i, cells[i.c].i);
    } else {
        return Compare(comparison, Operand<left>(cells[i.b], i), Operand<right>(cells[i.c], i));
    }
}

template <CellType to, CellType from>
void StoreValue(char* address, const ScriptCell& source, const ScriptInstruction& instruction) {
    ScriptCell value;
    if constexpr (to == CellType::Float) {
        Move<CellType::Float, from>(value, source, instruction);
        Write(address, value.f);
    } else {
        Move<CellType::Int, from>(value, source, instruction);
        if constexpr (to == CellType::Int) {
            Write(address, value.i);
        } else {
            Write(address, static_cast<uint8_t>(value.i));
        }
    }
}

template <Arithmetic operation, int width, OperandShape shape>
void DoElementwise(ScriptCell* cells, const ScriptInstruction& i) {
    float left[width], right[width], result[width];
    if constexpr (shape == OperandShape::Right) {
        std::fill_n(left, width, cells[i.b].f);
    } else {
        std::memcpy(left, AddressOf(cells, i.b, i.y), sizeof(left));
    }
    if constexpr (shape == OperandShape::Left) {
        std::fill_n(right, width, cells[i.c].f);
    } else {
        std::memcpy(right, AddressOf(cells, i.c, i.offset), sizeof(right));
    }
    for (int k = 0; k < width; k++) {
        result[k] = operation == Arithmetic::Add        ? left[k] + right[k]
                    : operation == Arithmetic::Subtract ? left[k] - right[k]
                    : operation == Arithmetic::Multiply ? left[k] * right[k]
                                                        : left[k] / right[k];
    }
    std::memcpy(AddressOf(cells, i.a, i.x), result, sizeof(result));
}

// Scripts keep a matrix by columns: element (row, column) stands at 4 * column + row.
void DoTransformVector(ScriptCell* cells, const ScriptInstruction& i) {
    float v[3], m[16], result[3];
    std::memcpy(v, AddressOf(cells, i.b, i.y), sizeof(v));
    std::memcpy(m, AddressOf(cells, i.c, i.offset), sizeof(m));
    for (int k = 0; k < 3; k++) {
        result[k] = m[4 * k] * v[0] + m[4 * k + 1] * v[1] + m[4 * k + 2] * v[2] + m[4 * k + 3];
    }
    std::memcpy(AddressOf(cells, i.a, i.x), result, sizeof(result));
}

void DoMultiplyMatrices(ScriptCell* cells, const ScriptInstruction& i) {
    float left[16], right[16], result[16];
    std::memcpy(left, AddressOf(cells, i.b, i.y), sizeof(left));
    std::memcpy(right, AddressOf(cells, i.c, i.offset), sizeof(right));
    for (int column = 0; column < 4; column++) {
        const float* r = &right[4 * column];
        for (int row = 0; row < 4; row++) {
            result[4 * column + row] = r[0] * left[row] + r[1] * left[4 + row] +
                                       r[2] * left[8 + row] + r[3] * left[12 + row];
        }
    }
    std::memcpy(AddressOf(cells, i.a, i.x), result, sizeof(result));
}

void DoCross(ScriptCell* cells, const ScriptInstruction& i) {
    const auto left = Read<Vec3>(AddressOf(cells, i.b, i.y));
    const auto right = Read<Vec3>(AddressOf(cells, i.c, i.offset));
    Write(AddressOf(cells, i.a, i.x), Cross(left, right));
}

double Dot(const ScriptCell* cells, const ScriptInstruction& i, int width) {
    double sum = 0;
    for (int k = 0; k < width; k++) {
        sum += static_cast<double>(Read<float>(AddressOf(cells, i.b, i.x + 4 * k))) *
               Read<float>(AddressOf(cells, i.c, i.y + 4 * k));
    }
    return sum;
}

int32_t FindCase(const ScriptJumpTable& table, int32_t value) {
    const auto found = std::lower_bound(table.cases.begin(), table.cases.end(), value,
                                        [](const auto& one, int32_t v) { return one.first < v; });
    return found != table.cases.end() && found->first == value ? found->second : table.otherwise;
}

void PointArgument(ScriptCell* cells, const ScriptInstruction& i) {
    ScriptTag tag = i.tag;
    if (tag.size == sizeInCell) {
        tag.size = cells[i.b + 1].i;
    }
    void* address = AddressOf(cells, i.b, i.x);
    cells[i.a].pointer = address;
    cells[i.a + 1].tag = tag;
}

// Families of operations: one case for each combination of types.
#define MOVE(to, from)                                                 \
    case MoveOp(CellType::to, CellType::from):                         \
        Move<CellType::to, CellType::from>(cells[i.a], cells[i.b], i); \
        break;
#define STORE(to, from)                                                                      \
    case StoreOp(CellType::to, CellType::from):                                              \
        StoreValue<CellType::to, CellType::from>(AddressOf(cells, i.b, i.x), cells[i.a], i); \
        break;
#define NAMED_STORE(to, from)                                                      \
    case NamedStoreOp(CellType::to, CellType::from):                               \
        StoreValue<CellType::to, CellType::from>(NamedVariable(i), cells[i.a], i); \
        break;
#define ELEMENT_STORE(to, from)                                                             \
    case ElementStoreOp(CellType::to, CellType::from): {                                    \
        const int32_t index = cells[i.c].i;                                                 \
        if (static_cast<uint32_t>(index) >= static_cast<uint32_t>(i.y)) [[unlikely]] {      \
            goto badIndex;                                                                  \
        }                                                                                   \
        constexpr int64_t size = CellType::to == CellType::Number ? 1 : 4;                  \
        StoreValue<CellType::to, CellType::from>(AddressOf(cells, i.b, i.x + size * index), \
                                                 cells[i.a], i);                            \
        break;                                                                              \
    }
#define FROM_CELLS(DO, to) DO(to, Int) DO(to, Float) DO(to, Number)
#define FROM_ALL(DO, to) FROM_CELLS(DO, to) DO(to, Constant)

#define INT_ARITHMETIC(operation)                                                              \
    case IntArithmeticOp(IntArithmetic::operation, false):                                     \
        cells[i.a].i = CalculateWrapped(IntArithmetic::operation, cells[i.b].i, cells[i.c].i); \
        break;                                                                                 \
    case IntArithmeticOp(IntArithmetic::operation, true):                                      \
        cells[i.a].i = CalculateWrapped(IntArithmetic::operation, cells[i.b].i, i.x);          \
        break;

#define ARITHMETIC(operation, left, right, result)                                               \
    case ArithmeticOp(Arithmetic::operation, CellType::left, CellType::right, CellType::result): \
        DoArithmetic<Arithmetic::operation, CellType::left, CellType::right, CellType::result>(  \
            cells, i);                                                                           \
        break;
#define ARITHMETIC_RESULTS(operation, left, right) \
    ARITHMETIC(operation, left, right, Int)        \
    ARITHMETIC(operation, left, right, Float)      \
    ARITHMETIC(operation, left, right, Number)
#define ARITHMETIC_RIGHTS(operation, left)      \
    ARITHMETIC_RESULTS(operation, left, Int)    \
    ARITHMETIC_RESULTS(operation, left, Float)  \
    ARITHMETIC_RESULTS(operation, left, Number) \
    ARITHMETIC_RESULTS(operation, left, Constant)
#define ARITHMETICS(operation)          \
    ARITHMETIC_RIGHTS(operation, Int)   \
    ARITHMETIC_RIGHTS(operation, Float) \
    ARITHMETIC_RIGHTS(operation, Number)

#define CONSTANT_ARITHMETIC(operation, operand, result)                                         \
    case ConstantArithmeticOp(Arithmetic::operation, CellType::operand, CellType::result):      \
        DoConstantArithmetic<Arithmetic::operation, CellType::operand, CellType::result>(cells, \
                                                                                         i);    \
        break;
#define CONSTANT_ARITHMETICS(operation, operand)   \
    CONSTANT_ARITHMETIC(operation, operand, Int)   \
    CONSTANT_ARITHMETIC(operation, operand, Float) \
    CONSTANT_ARITHMETIC(operation, operand, Number)

#define COMPARISON(comparison, left, right)                                                  \
    case JumpOp(Comparison::comparison, CellType::left, CellType::right, false):             \
        if (!DoCompare<Comparison::comparison, CellType::left, CellType::right>(cells, i)) { \
            next += i.x;                                                                     \
        }                                                                                    \
        break;                                                                               \
    case JumpOp(Comparison::comparison, CellType::left, CellType::right, true):              \
        if (DoCompare<Comparison::comparison, CellType::left, CellType::right>(cells, i)) {  \
            next += i.x;                                                                     \
            goto round;                                                                      \
        }                                                                                    \
        break;
#define COMPARISON_RIGHTS(comparison, left) \
    COMPARISON(comparison, left, Int)       \
    COMPARISON(comparison, left, Float)     \
    COMPARISON(comparison, left, Number)    \
    COMPARISON(comparison, left, Constant)
#define COMPARISONS(comparison)          \
    COMPARISON_RIGHTS(comparison, Int)   \
    COMPARISON_RIGHTS(comparison, Float) \
    COMPARISON_RIGHTS(comparison, Number)

#define ELEMENTWISE_SHAPE(operation, width, shape)                                  \
    case ElementwiseOp(Arithmetic::operation, width, OperandShape::shape):          \
        DoElementwise<Arithmetic::operation, width, OperandShape::shape>(cells, i); \
        break;
#define ELEMENTWISE(operation, width)         \
    ELEMENTWISE_SHAPE(operation, width, Both) \
    ELEMENTWISE_SHAPE(operation, width, Left) \
    ELEMENTWISE_SHAPE(operation, width, Right)

char* NamedVariable(const ScriptInstruction& i) {
    return static_cast<char*>(const_cast<void*>(i.pointer));
}

ScriptCall MakeCall(ScriptContext& context, ScriptCell* cells, const ScriptInstruction& i) {
    context.freeCells = cells + i.a + argumentCells * i.b;
    return {context,
            context.session,
            *static_cast<const ScriptFunction*>(i.pointer),
            cells + i.a,
            i.b,
            static_cast<uint32_t>(i.y)};
}

// The byte of a text at the index, or null.
char* TextByte(const ScriptText& text, int32_t index) {
    return static_cast<uint32_t>(index) < static_cast<uint32_t>(text.size) ? text.data + index
                                                                           : nullptr;
}

ScriptText TextOfVariable(ScriptCell* variable) {
    const ScriptBuffer* buffer = LoadBuffer(*variable);
    return buffer == nullptr ? ScriptText{} : ScriptText{buffer->bytes.get(), buffer->size, true};
}

// Runs the function that was just entered until it returns.
double RunFrame(ScriptContext& context) {
    const ScriptFrame* const bottom = context.frame;
    ScriptCell* cells = context.frame->cells;
    const ScriptInstruction* next = context.frame->function->code.data();
    double result = 0;
    ScriptText text;
    for (;;) {
        const ScriptInstruction& i = *next++;
        switch (i.op) {
            case static_cast<int>(ScriptOp::Jump):
                next += i.x;
                break;
            case static_cast<int>(ScriptOp::Loop):
                next += i.x;
                goto round;
            case static_cast<int>(ScriptOp::CountLoop): {
                const int32_t value = CalculateWrapped(IntArithmetic::Add, cells[i.a].i, i.y);
                if (value < cells[i.b].i) {
                    cells[i.a].i = value;
                    next += i.x;
                    goto round;
                }
                break;
            }
            case static_cast<int>(ScriptOp::CountLoopTo): {
                const int32_t value = CalculateWrapped(IntArithmetic::Add, cells[i.a].i, i.y);
                if (value < i.integer) {
                    cells[i.a].i = value;
                    next += i.x;
                    goto round;
                }
                break;
            }
            case static_cast<int>(ScriptOp::Switch):
                next = context.frame->function->code.data() +
                       FindCase(*static_cast<const ScriptJumpTable*>(i.pointer), cells[i.a].i);
                break;

            case static_cast<int>(ScriptOp::CallScript): {
                const auto& callee = *static_cast<const ScriptFunction*>(i.pointer);
                context.frame->next = next;
                context.wantsWhole = i.b;
                if ((i.y != 0 && context.failed) || !EnterFunction(context, callee, cells + i.a)) {
                    cells[i.a].d = 0;
                    goto called;
                }
                cells = context.frame->cells;
                next = callee.code.data();
                goto round;
            }
            case static_cast<int>(ScriptOp::StartParallel):
                context.frame->next = next;
                StartParallelFunction(context, *static_cast<const ScriptFunction*>(i.pointer));
                goto called;
            case static_cast<int>(ScriptOp::CallInt): {
                context.frame->next = next;
                ScriptCall call = MakeCall(context, cells, i);
                cells[i.c].i = call.function.intHandler(call);
                goto called;
            }
            case static_cast<int>(ScriptOp::CallIntToFloat): {
                context.frame->next = next;
                ScriptCall call = MakeCall(context, cells, i);
                cells[i.c].f = static_cast<float>(call.function.intHandler(call));
                goto called;
            }
            case static_cast<int>(ScriptOp::CallFloat): {
                context.frame->next = next;
                ScriptCall call = MakeCall(context, cells, i);
                cells[i.c].f = call.function.floatHandler(call);
                goto called;
            }
            case static_cast<int>(ScriptOp::CallFloatToInt): {
                context.frame->next = next;
                ScriptCall call = MakeCall(context, cells, i);
                cells[i.c].i = ToScriptInt(call.function.floatHandler(call));
                goto called;
            }
            case static_cast<int>(ScriptOp::CheckError):
                if (context.failed) {
                    goto failed;
                }
                break;

            case static_cast<int>(ScriptOp::CopyArgument): {
                const ScriptCell value = cells[i.b], tag = cells[i.b + 1];
                cells[i.a] = value;
                cells[i.a + 1] = tag;
                break;
            }
            case static_cast<int>(ScriptOp::Reference):
                PointArgument(cells, i);
                break;
            case static_cast<int>(ScriptOp::ReferenceLiteral):
                cells[i.a].pointer = const_cast<void*>(i.pointer);
                cells[i.a + 1].tag = {i.x, -1, ScriptKind::String, ScriptTextPlace::Literal};
                break;
            case static_cast<int>(ScriptOp::OwnText):
                if ((i.x == 0 || cells[i.a + 1].tag.size == 0) && !OwnText(context, cells + i.a)) {
                    goto failed;
                }
                break;

            case static_cast<int>(ScriptOp::LoadInt):
                cells[i.a].i = Read<int32_t>(AddressOf(cells, i.b, i.x));
                break;
            case static_cast<int>(ScriptOp::LoadFloat):
                cells[i.a].f = Read<float>(AddressOf(cells, i.b, i.x));
                break;
            case static_cast<int>(ScriptOp::LoadResultUse):
                cells[i.a].i = context.wantsWhole;
                break;
            case static_cast<int>(ScriptOp::LoadNamedInt):
                cells[i.a].i = Read<int32_t>(NamedVariable(i));
                break;
            case static_cast<int>(ScriptOp::LoadNamedFloat):
                cells[i.a].f = Read<float>(NamedVariable(i));
                break;
            case static_cast<int>(ScriptOp::LoadIntElement): {
                const int32_t index = cells[i.c].i;
                if (static_cast<uint32_t>(index) >= static_cast<uint32_t>(i.y)) [[unlikely]] {
                    cells[i.a].i = 0;
                    goto badIndex;
                }
                cells[i.a].i = Read<int32_t>(AddressOf(cells, i.b, i.x + int64_t{4} * index));
                break;
            }
            case static_cast<int>(ScriptOp::LoadFloatElement): {
                const int32_t index = cells[i.c].i;
                if (static_cast<uint32_t>(index) >= static_cast<uint32_t>(i.y)) [[unlikely]] {
                    cells[i.a].f = 0;
                    goto badIndex;
                }
                cells[i.a].f = Read<float>(AddressOf(cells, i.b, i.x + int64_t{4} * index));
                break;
            }
            case static_cast<int>(ScriptOp::LoadByteElement): {
                const int32_t index = cells[i.c].i;
                if (static_cast<uint32_t>(index) >= static_cast<uint32_t>(i.y)) [[unlikely]] {
                    cells[i.a].i = 0;
                    goto badIndex;
                }
                cells[i.a].i = Read<uint8_t>(AddressOf(cells, i.b, int64_t{i.x} + index));
                break;
            }
            case static_cast<int>(ScriptOp::LoadTextByte):
                text = TextOfVariable(reinterpret_cast<ScriptCell*>(AddressOf(cells, i.b, i.x)));
                goto loadText;
            case static_cast<int>(ScriptOp::LoadArgumentByte):
                text = TextOfArgument(cells + i.b);
                goto loadText;
            case static_cast<int>(ScriptOp::StoreTextByte):
                text = TextOfVariable(reinterpret_cast<ScriptCell*>(AddressOf(cells, i.b, i.x)));
                goto storeText;
            case static_cast<int>(ScriptOp::StoreArgumentByte):
                text = TextOfArgument(cells + i.b);
                goto storeText;
            case static_cast<int>(ScriptOp::IndexAddress): {
                const int32_t index = cells[i.c].i;
                char* const base = AddressOf(cells, i.b, i.x);
                if (static_cast<uint32_t>(index) >= static_cast<uint32_t>(i.y)) [[unlikely]] {
                    goto badAddress;
                }
                cells[i.a].pointer = base + i.offset * index;
                cells[i.a + 1].i = static_cast<int32_t>(i.offset) * (i.y - index);
                break;
            }
            case static_cast<int>(ScriptOp::IndexArgument): {
                const int64_t start = i.offset * cells[i.c].i;
                const int32_t bytes = cells[i.b + 1].tag.size;
                char* const base = AddressOf(cells, i.b, 0);
                if (start < 0 || start + i.offset > bytes) [[unlikely]] {
                    goto badAddress;
                }
                cells[i.a].pointer = base + start;
                cells[i.a + 1].i = static_cast<int32_t>(bytes - start);
                break;
            }

            case static_cast<int>(ScriptOp::Dot2):
                cells[i.a].d = Dot(cells, i, 2);
                break;
            case static_cast<int>(ScriptOp::Dot3):
                cells[i.a].d = Dot(cells, i, 3);
                break;
            case static_cast<int>(ScriptOp::Cross):
                DoCross(cells, i);
                break;
            case static_cast<int>(ScriptOp::TransformVector):
                DoTransformVector(cells, i);
                break;
            case static_cast<int>(ScriptOp::MultiplyMatrices):
                DoMultiplyMatrices(cells, i);
                break;
            case static_cast<int>(ScriptOp::CopyWords):
                std::memmove(AddressOf(cells, i.a, i.x), AddressOf(cells, i.b, i.y),
                             static_cast<size_t>(4 * i.offset));
                break;

            case static_cast<int>(ScriptOp::MathInt):
                cells[i.a].d = CalculateMath(static_cast<MathFunction>(i.x), cells[i.b].i);
                break;
            case static_cast<int>(ScriptOp::MathFloat):
                cells[i.a].d = CalculateMath(static_cast<MathFunction>(i.x), cells[i.b].f);
                break;
            case static_cast<int>(ScriptOp::MathNumber):
                cells[i.a].d = CalculateMath(static_cast<MathFunction>(i.x), cells[i.b].d);
                break;

            case static_cast<int>(ScriptOp::ReturnInt):
                result = cells[i.a].i;
                goto leave;
            case static_cast<int>(ScriptOp::ReturnFloat):
                result = cells[i.a].f;
                goto leave;
            case static_cast<int>(ScriptOp::ReturnNumber):
                result = cells[i.a].d;
                goto leave;
            case static_cast<int>(ScriptOp::ReturnConstant):
                result = i.number;
                goto leave;

                FROM_ALL(MOVE, Int)
                FROM_ALL(MOVE, Float)
                FROM_ALL(MOVE, Number)
                FROM_ALL(STORE, Int)
                FROM_ALL(STORE, Float)
                FROM_CELLS(NAMED_STORE, Int)
                FROM_CELLS(NAMED_STORE, Float)
                FROM_ALL(ELEMENT_STORE, Int)
                FROM_ALL(ELEMENT_STORE, Float)
                FROM_ALL(ELEMENT_STORE, Number)
                INT_ARITHMETIC(Add)
                INT_ARITHMETIC(Subtract)
                INT_ARITHMETIC(Multiply)
                INT_ARITHMETIC(Divide)
                INT_ARITHMETIC(Remainder)
                INT_ARITHMETIC(ShiftLeft)
                INT_ARITHMETIC(ShiftRight)
                ARITHMETICS(Add)
                ARITHMETICS(Subtract)
                ARITHMETICS(Multiply)
                ARITHMETICS(Divide)
                CONSTANT_ARITHMETICS(Subtract, Int)
                CONSTANT_ARITHMETICS(Subtract, Float)
                CONSTANT_ARITHMETICS(Subtract, Number)
                CONSTANT_ARITHMETICS(Divide, Int)
                CONSTANT_ARITHMETICS(Divide, Float)
                CONSTANT_ARITHMETICS(Divide, Number)
                COMPARISONS(Equal)
                COMPARISONS(NotEqual)
                COMPARISONS(Less)
                COMPARISONS(LessEqual)
                COMPARISONS(Greater)
                COMPARISONS(GreaterEqual)
                ELEMENTWISE(Add, 2)
                ELEMENTWISE(Add, 3)
                ELEMENTWISE(Subtract, 2)
                ELEMENTWISE(Subtract, 3)
                ELEMENTWISE(Multiply, 2)
                ELEMENTWISE(Multiply, 3)
                ELEMENTWISE(Divide, 2)
                ELEMENTWISE(Divide, 3)
            default:
                assert(false);
                __builtin_unreachable();
        }
        continue;

    round:
        if (--context.roundsUntilPoll < 0) [[unlikely]] {
            context.frame->next = next + 1; // the first of the round or call
            if (!ContinueLoop(context)) {
                goto failed;
            }
        }
        continue;

    called:
        if (context.failed && next[-1].x != 0) [[unlikely]] {
            goto failed;
        }
        continue;

    loadText : {
        const ScriptInstruction& load = next[-1];
        const char* const byte = TextByte(text, cells[load.c].i);
        cells[load.a].i = byte == nullptr ? 0 : static_cast<uint8_t>(*byte);
        if (byte == nullptr) [[unlikely]] {
            goto badText;
        }
        continue;
    }

    storeText : {
        const ScriptInstruction& store = next[-1];
        char* const byte = TextByte(text, cells[store.c].i);
        if (byte == nullptr) [[unlikely]] {
            goto badText;
        }
        if (text.writable) {
            *byte = static_cast<char>(cells[store.a].i);
        }
        continue;
    }

    badText:
        if (text.data == nullptr ? !TolerateMissingText(context, next[-1])
                                 : !TolerateBadIndex(context, next[-1])) {
            goto failed;
        }
        continue;

    badAddress:
        // Reads and writes go to the context's spare structure.
        cells[next[-1].a].pointer = SpareStructure(context, next[-1].offset);
        cells[next[-1].a + 1].i = static_cast<int32_t>(next[-1].offset);
    badIndex:
        if (!TolerateBadIndex(context, next[-1])) {
            goto failed;
        }
        continue;

    failed:
        StopFunction(context, next);
        result = 0;

    leave:
        const bool isDone = context.frame == bottom;
        LeaveFunction(context);
        if (isDone) {
            return result;
        }
        cells->d = result; // where the caller's arguments began
        cells = context.frame->cells;
        next = context.frame->next;
        goto called;
    }
}

} // namespace

double RunFunction(ScriptContext& context, const ScriptFunction& function, ScriptCell* cells) {
    if (function.nativeCode != nullptr) {
        return function.nativeCode->enter(&context, cells, function.nativeEntry);
    }
    return EnterFunction(context, function, cells) ? RunFrame(context) : 0;
}
