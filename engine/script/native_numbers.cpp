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

// An int, or a constant that is one.
bool IsInt(const Translator& t, const DecodedOperand& operand) {
    return operand.type == CellClass::Int ||
           (operand.type == CellClass::Constant && IsIntConstant(t.instruction->number));
}

Operand IntOrConstant(const Translator& t, int read) {
    const DecodedOperand& operand = read == leftRead ? t.decoded.left : t.decoded.right;
    return operand.type == CellClass::Constant
               ? Operand(Imm(static_cast<int32_t>(t.instruction->number)))
               : IntSource(t, read);
}

// target = target op right
void CalculateInteger(Translator& t, int operation, const x86::Gp& target, const Operand& right) {
    if (operation == static_cast<int>(Arithmetic::Multiply) && right.isImm()) {
        t.a.emit(x86::Inst::kIdImul, target, target, right);
    } else {
        t.a.emit(integerOperations[operation], target, right);
    }
}

// Sums, differences and products of ints that become an int: what overflows is the lowest int.
void TranslateIntResult(Translator& t) {
    const Operand left = IntOrConstant(t, leftRead), right = IntOrConstant(t, rightRead);
    const x86::Gp target = right == IntResult(t) ? x86::Gp(x86::eax) : IntResult(t);
    if (left != target) {
        t.a.emit(x86::Inst::kIdMov, target, left);
    }
    CalculateInteger(t, t.decoded.operation, target, right);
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
    if (t.decoded.left.type == CellClass::Constant) {
        t.a.mov(target, constant);
    } else if (const x86::Gp left = ReadWhole(t, leftRead, target); left != target) {
        t.a.mov(target, left);
    }
    CalculateInteger(t, t.decoded.operation, target, right);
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

void TranslateNumberResult(Translator& t) {
    constexpr VectorInstruction operations[] = {{x86::Inst::kIdAddsd, x86::Inst::kIdVaddsd},
                                                {x86::Inst::kIdSubsd, x86::Inst::kIdVsubsd},
                                                {x86::Inst::kIdMulsd, x86::Inst::kIdVmulsd},
                                                {x86::Inst::kIdDivsd, x86::Inst::kIdVdivsd}};
    const Operand right = NumberSource(t, rightRead, x86::xmm1);
    const x86::Xmm left = ReadNumber(t, leftRead, x86::xmm0);
    Calculate(t.b, operations[t.decoded.operation], NumberResult(t), left, right);
    SetNumber(t, NumberResult(t));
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

// Divides eax by a power of two. Negative numbers are made larger, as the bits are cut downwards.
void DivideByPower(Translator& t, int32_t divisor, bool isRemainder) {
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
}

// Divides eax by 2 or more, or by -2 or less. Multiplying by 2^n / divisor, rounded up, gives the
// quotient, but one less for negative numbers (Granlund and Montgomery, Division by Invariant
// Integers using Multiplication).
void DivideByMultiplying(Translator& t, int32_t divisor, bool isRemainder) {
    const uint32_t size =
        divisor < 0 ? 0u - static_cast<uint32_t>(divisor) : static_cast<uint32_t>(divisor);
    const int shift = 31 + std::max(1, static_cast<int>(std::bit_width(size - 1)));
    t.a.movsxd(x86::rdx, x86::eax);
    t.a.mov(x86::rcx, (int64_t{1} << shift) / size + 1);
    t.a.imul(x86::rcx, x86::rdx);
    t.a.sar(x86::rcx, shift);
    t.a.shr(x86::edx, 31);
    t.a.add(x86::ecx, x86::edx);
    if (isRemainder) {
        t.a.imul(x86::ecx, x86::ecx, static_cast<int32_t>(size));
        t.a.sub(x86::eax, x86::ecx);
        return;
    }
    t.a.mov(x86::eax, x86::ecx);
    if (divisor < 0) {
        t.a.neg(x86::eax);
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
        DivideByPower(t, divisor, isRemainder);
    } else {
        DivideByMultiplying(t, divisor, isRemainder);
    }
}

// Shifts and what wraps around.
void TranslateWrapping(Translator& t) {
    const bool hasConstant = t.decoded.right.type == CellClass::Constant;
    const auto operation = static_cast<IntArithmetic>(t.decoded.operation);
    const Operand right = hasConstant ? Operand(Imm(t.instruction->x)) : IntSource(t, rightRead);
    const x86::Gp target = right == IntResult(t) ? x86::Gp(x86::eax) : IntResult(t);
    const Operand left = IntSource(t, leftRead);
    const bool isShift =
        operation == IntArithmetic::ShiftLeft || operation == IntArithmetic::ShiftRight;
    if (isShift && !hasConstant) {
        t.a.emit(x86::Inst::kIdMov, x86::ecx, right);
    }
    if (left != target) {
        t.a.emit(x86::Inst::kIdMov, target, left);
    }
    if (isShift) {
        t.a.emit(operation == IntArithmetic::ShiftLeft ? x86::Inst::kIdShl : x86::Inst::kIdSar,
                 target, hasConstant ? Operand(Imm(t.instruction->x & 31)) : Operand(x86::cl));
    } else {
        CalculateInteger(t, t.decoded.operation, target, right);
    }
    SetInt(t, target);
}

} // namespace

void TranslateArithmetic(Translator& t) {
    const DecodedInstruction& d = t.decoded;
    const auto isWhole = [](const DecodedOperand& operand) {
        return operand.type == CellClass::Whole;
    };
    const bool isDivision = d.operation == static_cast<int>(Arithmetic::Divide);
    if (d.result.type == CellClass::Int && !isDivision && IsInt(t, d.left) && IsInt(t, d.right)) {
        TranslateIntResult(t);
    } else if (isWhole(d.left) || isWhole(d.right) || isWhole(d.result)) {
        TranslateWholeResult(t);
    } else if (IsFloatArithmetic(d, t.instruction->number) && !IsReadWidened(t, leftRead) &&
               !IsReadWidened(t, rightRead)) {
        TranslateFloatResult(t);
    } else {
        TranslateNumberResult(t);
    }
}

void TranslateIntArithmetic(Translator& t) {
    const auto operation = static_cast<IntArithmetic>(t.decoded.operation);
    const bool isRemainder = operation == IntArithmetic::Remainder;
    if (!isRemainder && operation != IntArithmetic::Divide) {
        TranslateWrapping(t);
        return;
    }
    if (t.decoded.right.type == CellClass::Constant) {
        TranslateDivisionBy(t, t.instruction->x, isRemainder);
    } else {
        TranslateDivision(t, isRemainder);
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
    const x86::Xmm target = NumberResult(t);
    LoadNumber(t, leftRead, target);
    SetNumber(t, target);
}
