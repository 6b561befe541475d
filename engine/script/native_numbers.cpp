#include <bit>
#include <cmath>
#include <limits>

#include "engine/script/arithmetic.h"
#include "engine/script/native_translator.h"
#include "engine/script/whole_numbers.h"

using namespace asmjit;

namespace {

x86::Mem AddConstant(NativeBuilder& b, const void* data, size_t size) {
    size_t offset = 0;
    b.constants.add(data, size, offset);
    return x86::ptr(b.constantsLabel, static_cast<int32_t>(offset), static_cast<uint32_t>(size));
}

constexpr int32_t lowest = std::numeric_limits<int32_t>::min();

int FindRegister(const Translator& t, int cell, CellClass type) {
    return cell < 0 ? -1 : t.registers[cell * cellClasses + static_cast<int>(type)];
}

int FindReadRegister(const Translator& t, int read) {
    const bool isInMemory = (t.plan.readsFromMemory[t.position] >> read & 1) != 0;
    return isInMemory ? -1 : FindRegister(t, t.reads[read].cell, t.reads[read].type);
}

// The register's number; -1: there is none.
int HeldRead(const Translator& t, int read) {
    const int found = FindReadRegister(t, read);
    return found >= widened ? found - widened : found;
}

int HeldResult(const Translator& t) {
    const int found = FindRegister(t, t.d.result.cell, t.d.result.type);
    return found >= widened ? found - widened : found;
}

bool IsReadWidened(const Translator& t, int read) {
    return FindReadRegister(t, read) >= widened;
}

bool IsResultWidened(const Translator& t) {
    return FindRegister(t, t.d.result.cell, t.d.result.type) >= widened;
}

bool IsResultInMemory(const Translator& t) {
    return t.plan.writesToMemory[t.position] != 0 || HeldResult(t) < 0;
}

const DecodedOperand& Value(const Translator& t, int read) {
    return read == leftRead ? t.d.left : t.d.right;
}

// An int, or a constant that is one.
bool IsInt(const Translator& t, const DecodedOperand& operand) {
    return operand.type == CellClass::Int ||
           (operand.type == CellClass::Constant && IsIntConstant(t.i->number));
}

Operand IntOrConstant(const Translator& t, int read) {
    if (Value(t, read).type == CellClass::Constant) {
        return Imm(static_cast<int32_t>(t.i->number));
    }
    return IntSource(t, read);
}

// Sums, differences and products of ints that become an int: what overflows is the lowest int.
void TranslateIntResult(Translator& t) {
    const auto operation = static_cast<Arithmetic>(t.d.operation);
    const Operand left = IntOrConstant(t, leftRead), right = IntOrConstant(t, rightRead);
    const x86::Gp result = IntResult(t);
    const x86::Gp target = right == result ? x86::eax : result;
    if (left != target) {
        t.a.emit(x86::Inst::kIdMov, target, left);
    }
    if (operation == Arithmetic::Multiply && right.isImm()) {
        t.a.emit(x86::Inst::kIdImul, target, target, right);
    } else {
        t.a.emit(operation == Arithmetic::Add        ? x86::Inst::kIdAdd
                 : operation == Arithmetic::Subtract ? x86::Inst::kIdSub
                                                     : x86::Inst::kIdImul,
                 target, right);
    }
    const Label overflow = t.a.newLabel(), done = t.a.newLabel();
    t.a.jo(overflow);
    t.a.bind(done);
    {
        const RareCode rare(t.b);
        t.a.bind(overflow);
        t.a.mov(target, lowest);
        t.a.jmp(done);
    }
    SetInt(t, target);
}

// Sums, differences and products of whole numbers. They always have room in 64 bits.
void TranslateWholeResult(Translator& t) {
    const int held = HeldResult(t);
    const bool isWhole = t.d.result.type == CellClass::Whole;
    x86::Gp target = isWhole && held >= 0 ? x86::gpq(static_cast<uint32_t>(held)) : x86::rax;
    Operand right = t.d.right.type == CellClass::Constant
                        ? Operand(Imm(static_cast<int32_t>(t.i->number)))
                        : Operand(ReadWhole(t, rightRead, x86::rcx));
    if (right == target) {
        target = x86::rax;
    }
    if (t.d.left.type == CellClass::Constant) {
        t.a.mov(target, static_cast<int32_t>(t.i->number));
    } else {
        const x86::Gp left = ReadWhole(t, leftRead, target);
        if (left != target) {
            t.a.mov(target, left);
        }
    }
    const auto operation = static_cast<Arithmetic>(t.d.operation);
    if (operation == Arithmetic::Multiply && right.isImm()) {
        t.a.emit(x86::Inst::kIdImul, target, target, right);
    } else {
        t.a.emit(operation == Arithmetic::Add        ? x86::Inst::kIdAdd
                 : operation == Arithmetic::Subtract ? x86::Inst::kIdSub
                                                     : x86::Inst::kIdImul,
                 target, right);
    }
    if (!isWhole) {
        CutToInt(t, target);
        SetInt(t, target.r32());
        return;
    }
    if (held >= 0 && target.id() != static_cast<uint32_t>(held)) {
        t.a.mov(x86::gpq(static_cast<uint32_t>(held)), target);
    }
    if (IsResultInMemory(t)) {
        t.a.mov(CellMemory(t.d.result.cell, 8), target);
    }
}

// One operation on floats gives the same in floats: a number has more than twice their digits, so
// that rounding it once more changes nothing. It takes a third of the time.
void TranslateFloatResult(Translator& t) {
    constexpr VectorInstruction operations[] = {{x86::Inst::kIdAddss, x86::Inst::kIdVaddss},
                                                {x86::Inst::kIdSubss, x86::Inst::kIdVsubss},
                                                {x86::Inst::kIdMulss, x86::Inst::kIdVmulss},
                                                {x86::Inst::kIdDivss, x86::Inst::kIdVdivss}};
    const auto constant = static_cast<float>(t.i->number);
    Operand right;
    if (t.d.right.type == CellClass::Constant) {
        right = FloatMemory(t.b, constant);
    } else if (HeldRead(t, rightRead) < 0) {
        right = CellMemory(t.d.right.cell, 4);
    } else {
        right = ReadFloat(t, rightRead, x86::xmm1);
    }
    x86::Xmm left = x86::xmm0;
    if (t.d.left.type == CellClass::Constant) {
        t.a.movss(left, FloatMemory(t.b, constant));
    } else {
        left = ReadFloat(t, leftRead, left);
    }
    Calculate(t.b, operations[t.d.operation], NumberResult(t), left, right);
    SetFloat(t, NumberResult(t));
}

// By 0 and by -1, which the processor can't.
void TranslateDivision(Translator& t, bool isRemainder) {
    const Label special = t.a.newLabel(), done = t.a.newLabel();
    t.a.emit(x86::Inst::kIdMov, x86::ecx, IntSource(t, rightRead));
    t.a.emit(x86::Inst::kIdMov, x86::eax, IntSource(t, leftRead));
    t.a.lea(x86::edx, x86::ptr(x86::rcx, 1));
    t.a.cmp(x86::edx, 1);
    t.a.jbe(special);
    t.a.cdq();
    t.a.idiv(x86::ecx);
    if (isRemainder) {
        t.a.mov(x86::eax, x86::edx);
    }
    t.a.bind(done);
    {
        const RareCode rare(t.b);
        t.a.bind(special);
        if (isRemainder) {
            t.a.xor_(x86::eax, x86::eax);
        } else {
            t.a.neg(x86::eax);
            t.a.test(x86::ecx, x86::ecx);
            t.a.jnz(done);
            t.a.mov(x86::eax, divisionByZeroResult);
        }
        t.a.jmp(done);
    }
}

void TranslateDivisionBy(Translator& t, int32_t divisor, bool isRemainder) {
    t.a.emit(x86::Inst::kIdMov, x86::eax, IntSource(t, leftRead));
    if (divisor == 0 || divisor == -1) {
        if (isRemainder) {
            t.a.xor_(x86::eax, x86::eax);
        } else if (divisor == -1) {
            t.a.neg(x86::eax);
        } else {
            t.a.mov(x86::eax, divisionByZeroResult);
        }
    } else if (divisor > 0 && std::has_single_bit(static_cast<uint32_t>(divisor))) {
        // Negative numbers are made larger, as the bits are cut downwards.
        t.a.mov(x86::ecx, x86::eax);
        t.a.sar(x86::ecx, 31);
        t.a.and_(x86::ecx, divisor - 1);
        t.a.add(x86::eax, x86::ecx);
        if (isRemainder) {
            t.a.and_(x86::eax, divisor - 1);
            t.a.sub(x86::eax, x86::ecx);
        } else {
            t.a.sar(x86::eax, std::countr_zero(static_cast<uint32_t>(divisor)));
        }
    } else {
        t.a.mov(x86::ecx, divisor);
        t.a.cdq();
        t.a.idiv(x86::ecx);
        if (isRemainder) {
            t.a.mov(x86::eax, x86::edx);
        }
    }
}

} // namespace

x86::Mem CellMemory(int cell, uint32_t size) {
    return x86::Mem(cellsRegister, cell * static_cast<int32_t>(sizeof(ScriptCell)), size);
}

x86::Mem ConstantMemory(NativeBuilder& b, double value) {
    return AddConstant(b, &value, sizeof(value));
}

x86::Mem FloatMemory(NativeBuilder& b, float value) {
    return AddConstant(b, &value, sizeof(value));
}

x86::Mem AbsoluteMask(NativeBuilder& b, int bytes) {
    const uint64_t half = bytes == 8 ? 0x7FFFFFFFFFFFFFFF : 0x7FFFFFFF7FFFFFFF;
    const uint64_t mask[] = {half, half};
    return AddConstant(b, mask, sizeof(mask));
}

void Calculate(NativeBuilder& b, const VectorInstruction& instruction, x86::Xmm target,
               x86::Xmm left, const Operand& right) {
    if (b.hasAvx) {
        b.a.emit(instruction.separate, target, left, right);
        return;
    }
    const x86::Xmm changed = right == target && left != target ? x86::xmm2 : target;
    if (changed != left) {
        b.a.movaps(changed, left);
    }
    b.a.emit(instruction.plain, changed, right);
    if (changed != target) {
        b.a.movaps(target, changed);
    }
}

// ---- Reading

Operand IntSource(const Translator& t, int read) {
    const int held = HeldRead(t, read);
    return held >= 0 ? Operand(x86::gpd(static_cast<uint32_t>(held)))
                     : Operand(CellMemory(t.reads[read].cell, 4));
}

x86::Gp ReadInt(Translator& t, int read, x86::Gp scratch) {
    const Operand source = IntSource(t, read);
    if (source.isReg()) {
        return source.as<x86::Gp>();
    }
    t.a.mov(scratch.r32(), source.as<x86::Mem>());
    return scratch.r32();
}

x86::Gp ReadWhole(Translator& t, int read, x86::Gp scratch) {
    const int held = HeldRead(t, read);
    if (Value(t, read).type == CellClass::Int) {
        t.a.emit(x86::Inst::kIdMovsxd, scratch.r64(), IntSource(t, read));
        return scratch.r64();
    }
    if (held >= 0) {
        return x86::gpq(static_cast<uint32_t>(held));
    }
    t.a.mov(scratch.r64(), CellMemory(t.reads[read].cell, 8));
    return scratch.r64();
}

x86::Gp ReadAsInt(Translator& t, int read, x86::Gp scratch) {
    switch (Value(t, read).type) {
        case CellClass::Int:
            return ReadInt(t, read, scratch);
        case CellClass::Whole: {
            const x86::Gp value = ReadWhole(t, read, scratch);
            if (value != scratch.r64()) {
                t.a.mov(scratch.r64(), value);
            }
            CutToInt(t, scratch.r64());
            break;
        }
        default:
            ConvertToInt(t, scratch.r32(), ReadNumber(t, read, x86::xmm0));
    }
    return scratch.r32();
}

x86::Mem ReadBase(Translator& t, int base, x86::Gp scratch) {
    const DecodedBase& place = t.d.bases[base];
    const auto offset = static_cast<int32_t>(place.offset);
    if (place.cell == t.function.frameCell) {
        return x86::ptr(cellsRegister, offset);
    }
    const int held = HeldRead(t, firstBaseRead + base);
    if (held >= 0) {
        return x86::ptr(x86::gpq(static_cast<uint32_t>(held)), offset);
    }
    t.a.mov(scratch.r64(), CellMemory(place.cell, 8));
    return x86::ptr(scratch.r64(), offset);
}

void LoadNumber(Translator& t, int read, x86::Xmm target) {
    const int held = HeldRead(t, read);
    switch (Value(t, read).type) {
        case CellClass::Int:
            t.a.xorps(target, target);
            t.a.emit(x86::Inst::kIdCvtsi2sd, target, IntSource(t, read));
            break;
        case CellClass::Float:
            if (!IsReadWidened(t, read)) {
                LoadFloat(t, read, target);
                t.a.cvtss2sd(target, target);
                break;
            }
            [[fallthrough]];
        case CellClass::Number:
            if (held < 0) {
                t.a.movsd(target, CellMemory(t.reads[read].cell, 8));
            } else if (target.id() != static_cast<uint32_t>(held)) {
                t.a.movapd(target, x86::xmm(static_cast<uint32_t>(held)));
            }
            break;
        case CellClass::Whole:
        case CellClass::Address:
            break;
        case CellClass::Constant:
            if (t.i->number == 0 && !std::signbit(t.i->number)) {
                t.a.xorps(target, target);
            } else {
                t.a.movsd(target, ConstantMemory(t.b, t.i->number));
            }
    }
}

x86::Xmm ReadNumber(Translator& t, int read, x86::Xmm scratch) {
    const int held = HeldRead(t, read);
    const CellClass type = Value(t, read).type;
    if (held >= 0 && (type == CellClass::Number || IsReadWidened(t, read))) {
        return x86::xmm(static_cast<uint32_t>(held));
    }
    LoadNumber(t, read, scratch);
    return scratch;
}

void LoadFloat(Translator& t, int read, x86::Xmm target) {
    const int held = HeldRead(t, read);
    if (Value(t, read).type != CellClass::Float || IsReadWidened(t, read)) {
        LoadNumber(t, read, target);
        t.a.cvtsd2ss(target, target);
    } else if (held < 0) {
        t.a.movss(target, CellMemory(t.reads[read].cell, 4));
    } else if (target.id() != static_cast<uint32_t>(held)) {
        t.a.movaps(target, x86::xmm(static_cast<uint32_t>(held)));
    }
}

x86::Xmm ReadFloat(Translator& t, int read, x86::Xmm scratch) {
    const int held = HeldRead(t, read);
    if (held >= 0 && Value(t, read).type == CellClass::Float && !IsReadWidened(t, read)) {
        return x86::xmm(static_cast<uint32_t>(held));
    }
    LoadFloat(t, read, scratch);
    return scratch;
}

// ---- Results

x86::Gp IntResult(const Translator& t) {
    const int held = HeldResult(t);
    return held >= 0 && t.d.result.type == CellClass::Int
               ? x86::Gp(x86::gpd(static_cast<uint32_t>(held)))
               : x86::Gp(x86::eax);
}

void SetInt(Translator& t, x86::Gp value) {
    if (IsResultInMemory(t)) {
        t.a.mov(CellMemory(t.d.result.cell, 4), value);
    }
    if (HeldResult(t) >= 0 && IntResult(t) != value) {
        t.a.mov(IntResult(t), value);
    }
}

void SetFloat(Translator& t, x86::Xmm value) {
    if (IsResultInMemory(t)) {
        t.a.movss(CellMemory(t.d.result.cell, 4), value);
    }
    if (HeldResult(t) >= 0 && NumberResult(t) != value) {
        t.a.movaps(NumberResult(t), value);
    }
    if (IsResultWidened(t)) {
        t.a.cvtss2sd(NumberResult(t), NumberResult(t));
    }
}

void SetAddress(Translator& t, x86::Gp value) {
    const int held = FindRegister(t, t.d.address, CellClass::Address);
    if (held >= 0) {
        t.a.mov(x86::gpq(static_cast<uint32_t>(held)), value);
    }
    if (held < 0 || t.plan.writesToMemory[t.position] != 0) {
        t.a.mov(CellMemory(t.d.address, 8), value);
    }
}

x86::Xmm NumberResult(const Translator& t) {
    const int held = HeldResult(t);
    return held >= 0 && t.d.result.type != CellClass::Int ? x86::xmm(static_cast<uint32_t>(held))
                                                          : x86::xmm0;
}

void CutToInt(Translator& t, x86::Gp value) {
    const Label tooLarge = t.a.newLabel(), done = t.a.newLabel();
    t.a.movsxd(x86::rdx, value.r32());
    t.a.cmp(x86::rdx, value);
    t.a.jne(tooLarge);
    t.a.mov(value.r32(), value.r32()); // ints are held with zeros above them
    t.a.bind(done);
    const RareCode rare(t.b);
    t.a.bind(tooLarge);
    t.a.mov(value.r32(), lowest);
    t.a.jmp(done);
}

void ConvertToInt(Translator& t, x86::Gp target, x86::Xmm value) {
    const Label special = t.a.newLabel(), done = t.a.newLabel();
    t.a.cvttsd2si(target, value);
    t.a.cmp(target, 1); // overflows for the lowest int, which stands for all that doesn't fit
    t.a.jo(special);
    t.a.bind(done);
    const RareCode rare(t.b);
    t.a.bind(special);
    t.a.movq(target.r64(), value);
    t.a.shl(target.r64(), 1);
    t.a.shr(target.r64(), 53);
    t.a.cmp(target, 0x7FF); // the exponent of infinities and NaNs
    t.a.mov(target, divisionByZeroResult);
    t.a.je(done);
    t.a.mov(target, lowest);
    t.a.jmp(done);
}

void SetNumber(Translator& t, x86::Xmm value) {
    if (t.d.result.type == CellClass::Int) {
        const x86::Gp target = IntResult(t);
        ConvertToInt(t, target, value);
        SetInt(t, target);
        return;
    }
    if (t.d.result.type == CellClass::Float) {
        t.a.cvtsd2ss(value, value);
        SetFloat(t, value);
        return;
    }
    if (IsResultInMemory(t)) {
        t.a.movsd(CellMemory(t.d.result.cell, 8), value);
    }
    if (HeldResult(t) >= 0 && NumberResult(t) != value) {
        t.a.movapd(NumberResult(t), value);
    }
}

// ---- Instructions

void TranslateArithmetic(Translator& t) {
    const auto operation = static_cast<Arithmetic>(t.d.operation);
    if (t.d.result.type == CellClass::Int && operation != Arithmetic::Divide &&
        IsInt(t, t.d.left) && IsInt(t, t.d.right)) {
        TranslateIntResult(t);
        return;
    }
    if (t.d.left.type == CellClass::Whole || t.d.right.type == CellClass::Whole ||
        t.d.result.type == CellClass::Whole) {
        TranslateWholeResult(t);
        return;
    }
    if (IsFloatArithmetic(t.d, t.i->number) && !IsReadWidened(t, leftRead) &&
        !IsReadWidened(t, rightRead)) {
        TranslateFloatResult(t);
        return;
    }
    constexpr VectorInstruction operations[] = {{x86::Inst::kIdAddsd, x86::Inst::kIdVaddsd},
                                                {x86::Inst::kIdSubsd, x86::Inst::kIdVsubsd},
                                                {x86::Inst::kIdMulsd, x86::Inst::kIdVmulsd},
                                                {x86::Inst::kIdDivsd, x86::Inst::kIdVdivsd}};
    Operand right;
    if (t.d.right.type == CellClass::Constant) {
        right = ConstantMemory(t.b, t.i->number);
    } else if (t.d.right.type == CellClass::Number && HeldRead(t, rightRead) < 0) {
        right = CellMemory(t.d.right.cell, 8);
    } else {
        right = ReadNumber(t, rightRead, x86::xmm1);
    }
    const x86::Xmm left = ReadNumber(t, leftRead, x86::xmm0);
    Calculate(t.b, operations[t.d.operation], NumberResult(t), left, right);
    SetNumber(t, NumberResult(t));
}

void TranslateIntArithmetic(Translator& t) {
    const auto operation = static_cast<IntArithmetic>(t.d.operation);
    const bool hasConstant = t.d.right.type == CellClass::Constant;
    if (operation == IntArithmetic::Divide || operation == IntArithmetic::Remainder) {
        const bool isRemainder = operation == IntArithmetic::Remainder;
        if (hasConstant) {
            TranslateDivisionBy(t, t.i->x, isRemainder);
        } else {
            TranslateDivision(t, isRemainder);
        }
        SetInt(t, x86::eax);
        return;
    }
    const Operand right = hasConstant ? Operand(Imm(t.i->x)) : IntSource(t, rightRead);
    const x86::Gp target = right == IntResult(t) ? x86::Gp(x86::eax) : IntResult(t);
    const Operand left = IntSource(t, leftRead);
    if (operation == IntArithmetic::Multiply && hasConstant) {
        t.a.emit(x86::Inst::kIdImul, target, left, right);
        SetInt(t, target);
        return;
    }
    const bool isShift =
        operation == IntArithmetic::ShiftLeft || operation == IntArithmetic::ShiftRight;
    if (isShift && !hasConstant) {
        t.a.emit(x86::Inst::kIdMov, x86::ecx, right);
    }
    if (left != target) {
        t.a.emit(x86::Inst::kIdMov, target, left);
    }
    if (isShift) {
        const InstId shift =
            operation == IntArithmetic::ShiftLeft ? x86::Inst::kIdShl : x86::Inst::kIdSar;
        if (hasConstant) {
            t.a.emit(shift, target, Imm(t.i->x & 31));
        } else {
            t.a.emit(shift, target, x86::cl);
        }
    } else {
        t.a.emit(operation == IntArithmetic::Add        ? x86::Inst::kIdAdd
                 : operation == IntArithmetic::Subtract ? x86::Inst::kIdSub
                                                        : x86::Inst::kIdImul,
                 target, right);
    }
    SetInt(t, target);
}

void TranslateMove(Translator& t) {
    if (t.d.result.type == CellClass::Int && t.d.left.type == CellClass::Constant) {
        t.a.mov(IntResult(t), ToScriptInt(t.i->number));
        SetInt(t, IntResult(t));
        return;
    }
    if (t.d.result.type == CellClass::Int) {
        SetInt(t, ReadAsInt(t, leftRead, IntResult(t)));
        return;
    }
    if (t.d.result.type == CellClass::Float && t.d.left.type == CellClass::Float) {
        SetFloat(t, ReadFloat(t, leftRead, x86::xmm0));
        return;
    }
    const x86::Xmm target = NumberResult(t);
    LoadNumber(t, leftRead, target);
    SetNumber(t, target);
}
