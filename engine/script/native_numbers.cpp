// Arithmetic on ints, floats and numbers.

#include <algorithm>
#include <bit>
#include <limits>

#include "engine/script/arithmetic.h"
#include "engine/script/native_translator.h"
#include "engine/script/whole_numbers.h"

using namespace asmjit;

namespace {

constexpr int32_t lowest = std::numeric_limits<int32_t>::min();
constexpr InstId integerOperations[] = {x86::Inst::kIdAdd, x86::Inst::kIdSub, x86::Inst::kIdImul};

Operand IntOrConstant(const Translator& t, int read) {
    const DecodedOperand& operand = read == leftRead ? t.decoded.left : t.decoded.right;
    return operand.type == CellClass::Constant
               ? Operand(Imm(static_cast<int32_t>(t.instruction->number)))
               : IntSource(t, read);
}

enum class Flags { Unused, Needed };

// target = left op right. The right one doesn't stand in the target.
void CalculateInteger(Translator& t, const x86::Gp& target, const Operand& left,
                      const Operand& right, Flags flags) {
    const auto operation = static_cast<Arithmetic>(t.decoded.operation);
    if (operation == Arithmetic::Multiply && right.isImm()) {
        t.a.emit(x86::Inst::kIdImul, target, left, right);
        return;
    }
    if (operation == Arithmetic::Add && flags == Flags::Unused && left.isReg() && left != target &&
        !right.isMem()) {
        const x86::Gp base = left.as<x86::Gp>().r64();
        t.a.lea(target, right.isImm() ? x86::ptr(base, right.as<Imm>().valueAs<int32_t>())
                                      : x86::ptr(base, right.as<x86::Gp>().r64()));
        return;
    }
    if (left != target) {
        t.a.emit(x86::Inst::kIdMov, target, left);
    }
    t.a.emit(integerOperations[t.decoded.operation], target, right);
}

// Sums, differences and products of ints that become an int: what overflows is the lowest int.
void TranslateIntResult(Translator& t) {
    const Operand left = IntOrConstant(t, leftRead), right = IntOrConstant(t, rightRead);
    const x86::Gp target = right == IntResult(t) ? x86::Gp(x86::eax) : IntResult(t);
    if (FitsInt(Ranges(t).result)) {
        CalculateInteger(t, target, left, right, Flags::Unused);
        SetInt(t, target);
        return;
    }
    CalculateInteger(t, target, left, right, Flags::Needed);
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
    const auto constant = static_cast<int32_t>(t.instruction->number);
    const Operand right = t.decoded.right.type == CellClass::Constant
                              ? Operand(Imm(constant))
                              : Operand(ReadWhole(t, rightRead, x86::rcx));
    const x86::Gp target = right == WholeResult(t) ? x86::Gp(x86::rax) : WholeResult(t);
    const Operand left = t.decoded.left.type == CellClass::Constant
                             ? Operand(Imm(constant))
                             : Operand(ReadWhole(t, leftRead, target));
    CalculateInteger(t, target, left, right, Flags::Unused);
    SetWhole(t, target);
}

// One operation on floats gives the same in floats: a number has more than twice their digits, so
// that rounding it once more changes nothing. It takes a third of the time.
void TranslateFloatResult(Translator& t) {
    constexpr VectorInstruction operations[] = {{x86::Inst::kIdAddss, x86::Inst::kIdVaddss},
                                                {x86::Inst::kIdSubss, x86::Inst::kIdVsubss},
                                                {x86::Inst::kIdMulss, x86::Inst::kIdVmulss},
                                                {x86::Inst::kIdDivss, x86::Inst::kIdVdivss}};
    const Operand right = FloatSource(t, rightRead, x86::xmm1);
    const x86::Xmm left = ReadFloat(t, leftRead, x86::xmm0);
    Calculate(t.b, operations[t.decoded.operation], NumberResult(t), left, right);
    SetFloat(t, NumberResult(t));
}

void CalculateNumber(Translator& t, const x86::Xmm& target) {
    constexpr VectorInstruction operations[] = {{x86::Inst::kIdAddsd, x86::Inst::kIdVaddsd},
                                                {x86::Inst::kIdSubsd, x86::Inst::kIdVsubsd},
                                                {x86::Inst::kIdMulsd, x86::Inst::kIdVmulsd},
                                                {x86::Inst::kIdDivsd, x86::Inst::kIdVdivsd}};
    const Operand right = NumberSource(t, rightRead, x86::xmm1);
    const x86::Xmm left = ReadNumber(t, leftRead, x86::xmm0);
    Calculate(t.b, operations[t.decoded.operation], target, left, right);
}

// A float that a loop carries from round to round, as in "x = x * a + b", would wait in each one
// for two conversions and two operations. A fused multiplication and addition of floats takes a
// third of that time and nearly always gives the same: the product is exact in both, so they only
// differ when rounding the sum to a number makes a tie of it. The loop goes on with this guess
// while the processor computes the true result beside it.
constexpr x86::Xmm guessRegister = x86::xmm2;

// At the product, as long as its factors are there.
void GuessCarriedSum(Translator& t) {
    const int position = t.position, product = t.decoded.result.cell;
    SelectInstruction(t, position + 1);
    const bool isProductFirst = t.decoded.left.cell == product;
    const InstId fused = t.decoded.operation == static_cast<int>(Arithmetic::Add)
                             ? x86::Inst::kIdVfmadd231ss
                         : isProductFirst ? x86::Inst::kIdVfmsub231ss
                                          : x86::Inst::kIdVfnmadd231ss;
    LoadFloat(t, isProductFirst ? rightRead : leftRead, guessRegister);
    SelectInstruction(t, position);
    const x86::Xmm factor = ReadFloat(t, leftRead, x86::xmm0);
    t.a.emit(fused, guessRegister, factor, FloatSource(t, rightRead, x86::xmm1));
}

void TranslateCarriedSum(Translator& t) {
    const Label wrong = t.a.newLabel(), done = t.a.newLabel();
    CalculateNumber(t, x86::xmm0);
    t.a.cvtsd2ss(x86::xmm0, x86::xmm0);
    t.a.ucomiss(x86::xmm0, guessRegister); // NaNs count as equal
    t.a.jne(wrong);
    t.a.bind(done);
    SetFloat(t, guessRegister);

    const RareCode rare(t.b);
    t.a.bind(wrong);
    t.a.movaps(guessRegister, x86::xmm0);
    t.a.jmp(done);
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

uint32_t SizeOf(int32_t divisor) {
    return divisor < 0 ? 0u - static_cast<uint32_t>(divisor) : static_cast<uint32_t>(divisor);
}

// The functions from here on divide eax by a constant. None jumps on its sign: where the processor
// can't foresee that, it takes three times as long.

// Bits are cut downwards, so negative numbers are made larger first: by what ecx then holds.
void RaiseNegative(Translator& t, uint32_t power) {
    t.a.mov(x86::ecx, x86::eax);
    t.a.sar(x86::ecx, 31);
    t.a.and_(x86::ecx, power - 1);
    t.a.add(x86::eax, x86::ecx);
}

// Multiplying by 2^n / size, rounded up, gives the quotient, but one less for negative numbers
// (Granlund and Montgomery, Division by Invariant Integers using Multiplication).
void DivideBy(Translator& t, int32_t divisor) {
    const uint32_t size = SizeOf(divisor);
    const bool isSigned = Ranges(t).left.low < 0;
    if (divisor == 0) {
        t.a.mov(x86::eax, divisionByZeroResult);
    } else if (std::has_single_bit(size)) {
        if (isSigned) {
            RaiseNegative(t, size);
        }
        t.a.sar(x86::eax, std::countr_zero(size));
    } else {
        const int shift = 31 + static_cast<int>(std::bit_width(size));
        if (isSigned) {
            t.a.cdq();
            t.a.movsxd(x86::rax, x86::eax);
        }
        t.a.mov(x86::rcx, (int64_t{1} << shift) / size + 1);
        t.a.imul(x86::rax, x86::rcx);
        t.a.sar(x86::rax, shift);
        if (isSigned) {
            t.a.sub(x86::eax, x86::edx);
        }
    }
    if (divisor < 0) {
        t.a.neg(x86::eax);
    }
}

// The fraction of the quotient times the size is the remainder, but size - 1 more for negative
// numbers (Lemire, Kaser and Kurz, Faster Remainder by Direct Computation): 7 cycles, not 10.
void TakeRemainderBy(Translator& t, int32_t divisor) {
    const uint32_t size = std::max(1u, SizeOf(divisor));
    const bool isSigned = Ranges(t).left.low < 0;
    if (std::has_single_bit(size)) {
        if (isSigned) {
            RaiseNegative(t, size);
        }
        t.a.and_(x86::eax, size - 1);
    } else {
        if (isSigned) {
            t.a.movsxd(x86::rax, x86::eax);
            t.a.mov(x86::ecx, x86::eax);
            t.a.sar(x86::ecx, 31);
            t.a.and_(x86::ecx, size - 1);
        }
        const uint64_t numbers[] = {std::numeric_limits<uint64_t>::max() / size + 1, size};
        t.a.imul(x86::rax, AddConstant(t.b, &numbers[0], sizeof(uint64_t)));
        t.a.mul(AddConstant(t.b, &numbers[1], sizeof(uint64_t)));
        t.a.mov(x86::eax, x86::edx);
    }
    if (isSigned) {
        t.a.sub(x86::eax, x86::ecx);
    }
}

// An int or a whole number by a constant, when only the whole part of the quotient counts. It takes
// a quarter of the time of floating point, which is left for what is too large for an int.
void TranslateQuotient(Translator& t) {
    const bool isInt = t.decoded.result.type == CellClass::Int;
    const Label tooLarge = t.a.newLabel(), done = t.a.newLabel();
    if (t.decoded.left.type == CellClass::Int) {
        t.a.emit(x86::Inst::kIdMov, x86::eax, IntSource(t, leftRead));
    } else {
        const x86::Gp value = ReadWhole(t, leftRead, x86::rcx);
        t.a.mov(x86::eax, value.r32());
        if (!FitsInt(Ranges(t).left)) {
            t.a.movsxd(x86::rdx, x86::eax);
            t.a.cmp(x86::rdx, value);
            t.a.jne(tooLarge);
            const RareCode rare(t.b);
            t.a.bind(tooLarge);
            t.a.cvtsi2sd(x86::xmm0, value);
            t.a.divsd(x86::xmm0, ConstantMemory(t.b, t.instruction->number));
            t.a.cvttsd2si(isInt ? x86::Gp(x86::eax) : x86::Gp(x86::rax), x86::xmm0);
            t.a.jmp(done);
        }
    }
    DivideBy(t, static_cast<int32_t>(t.instruction->number));
    if (isInt) {
        t.a.bind(done);
        SetInt(t, x86::eax);
        return;
    }
    if (Ranges(t).left.low < 0) {
        t.a.movsxd(x86::rax, x86::eax);
    }
    t.a.bind(done);
    SetWhole(t, x86::rax);
}

// Shifts and what wraps around.
void TranslateWrapping(Translator& t) {
    const bool hasConstant = t.decoded.right.type == CellClass::Constant;
    const auto operation = static_cast<IntArithmetic>(t.decoded.operation);
    const Operand right = hasConstant ? Operand(Imm(t.instruction->x)) : IntSource(t, rightRead);
    const x86::Gp target = right == IntResult(t) ? x86::Gp(x86::eax) : IntResult(t);
    const Operand left = IntSource(t, leftRead);
    if (operation != IntArithmetic::ShiftLeft && operation != IntArithmetic::ShiftRight) {
        CalculateInteger(t, target, left, right, Flags::Unused);
        SetInt(t, target);
        return;
    }
    if (!hasConstant) {
        t.a.emit(x86::Inst::kIdMov, x86::ecx, right);
    }
    if (left != target) {
        t.a.emit(x86::Inst::kIdMov, target, left);
    }
    t.a.emit(operation == IntArithmetic::ShiftLeft ? x86::Inst::kIdShl : x86::Inst::kIdSar, target,
             hasConstant ? Operand(Imm(t.instruction->x & 31)) : Operand(x86::cl));
    SetInt(t, target);
}

} // namespace

void TranslateArithmetic(Translator& t) {
    const DecodedInstruction& d = t.decoded;
    if (IsWholeArithmetic(d, t.instruction->number)) {
        if (d.operation == static_cast<int>(Arithmetic::Divide)) {
            TranslateQuotient(t);
        } else if (d.left.type == CellClass::Whole || d.right.type == CellClass::Whole ||
                   d.result.type == CellClass::Whole) {
            TranslateWholeResult(t);
        } else {
            TranslateIntResult(t);
        }
    } else if (ComputesInFloats(t)) {
        TranslateFloatResult(t);
    } else if (t.plan.isCarriedSum[t.position] != 0) {
        TranslateCarriedSum(t);
    } else {
        if (t.plan.isCarriedSum[t.position + 1] != 0) {
            GuessCarriedSum(t);
        }
        CalculateNumber(t, NumberResult(t));
        SetNumber(t, NumberResult(t));
    }
}

void TranslateIntArithmetic(Translator& t) {
    const auto operation = static_cast<IntArithmetic>(t.decoded.operation);
    const bool isRemainder = operation == IntArithmetic::Remainder;
    if (!isRemainder && operation != IntArithmetic::Divide) {
        TranslateWrapping(t);
        return;
    }
    if (t.decoded.right.type != CellClass::Constant) {
        TranslateDivision(t, isRemainder);
    } else {
        t.a.emit(x86::Inst::kIdMov, x86::eax, IntSource(t, leftRead));
        if (isRemainder) {
            TakeRemainderBy(t, t.instruction->x);
        } else {
            DivideBy(t, t.instruction->x);
        }
    }
    SetInt(t, x86::eax);
}

void TranslateMove(Translator& t) {
    if (t.decoded.result.type == CellClass::Int && t.decoded.left.type == CellClass::Constant) {
        t.a.mov(IntResult(t), ToScriptInt(t.instruction->number));
        SetInt(t, IntResult(t));
        return;
    }
    if (t.decoded.result.type == CellClass::Int) {
        SetInt(t, ReadAsInt(t, leftRead, IntResult(t)));
        return;
    }
    if (t.decoded.result.type == CellClass::Float && t.decoded.left.type == CellClass::Float) {
        SetFloat(t, ReadFloat(t, leftRead, x86::xmm0));
        return;
    }
    if (t.decoded.result.type == CellClass::Whole) {
        SetWhole(t, ReadWhole(t, leftRead, WholeResult(t)));
        return;
    }
    const x86::Xmm target = NumberResult(t);
    LoadNumber(t, leftRead, target);
    SetNumber(t, target);
}
