// Vectors, pixels and matrices.

#include <algorithm>

#include "engine/script/native_translator.h"

using namespace asmjit;

namespace {

constexpr int32_t rowBytes = 16;
constexpr int yzx = 0b11001001; // of a shuffle
constexpr uint32_t firstVector = 5, endOfVectors = 10; // registers that keep vectors for a while

// Writes through different addresses meet unless both are areas of their own.
bool MayMeet(const Translator& t, int base, int other) {
    const auto isArea = [&](int cell) {
        return cell == t.function.dataCell || cell == t.function.frameCell ||
               cell == t.function.globalsCell;
    };
    return base == other || !isArea(base) || !isArea(other);
}

void ForgetRange(Translator& t, int base, int64_t offset, int64_t bytes) {
    std::erase_if(t.vectors, [&](const KnownVector& known) {
        const bool isApart = known.base == base && (known.offset >= offset + bytes ||
                                                    known.offset + 4 * known.width <= offset);
        return MayMeet(t, known.base, base) && !isApart;
    });
}

// A register for another vector, but none of those two.
x86::Xmm NewVector(Translator& t, const x86::Xmm& used, const x86::Xmm& alsoUsed) {
    do {
        t.lastVector = std::max(firstVector, (t.lastVector + 1) % endOfVectors);
    } while (t.lastVector == used.id() || t.lastVector == alsoUsed.id());
    std::erase_if(t.vectors, [&](const KnownVector& known) { return known.number == t.lastVector; });
    return x86::xmm(t.lastVector);
}

int64_t OffsetOf(const Translator& t, int base) {
    return base == 0 ? t.i->x : base == 1 ? t.i->y : t.i->offset;
}

// Two or three floats, in a register that stays as it is.
x86::Xmm ReadVector(Translator& t, int base, int64_t offset, int width,
                    const x86::Xmm& used = x86::xmm0) {
    const int cell = t.d.bases[base];
    for (const KnownVector& known : t.vectors) {
        if (known.base == cell && known.offset == offset && known.width >= width) {
            return x86::xmm(known.number);
        }
    }
    const x86::Xmm target = NewVector(t, used, used);
    x86::Mem source = ReadBase(t, base, offset, x86::rax);
    t.a.movsd(target, source);
    if (width == 3) {
        source.addOffset(8);
        t.a.movss(x86::xmm4, source);
        t.a.movlhps(target, x86::xmm4);
    }
    t.vectors.push_back({cell, offset, width, target.id()});
    return target;
}

// Also remembers the register.
void WriteVector(Translator& t, const x86::Xmm& value, int width) {
    x86::Mem target = ReadBase(t, 0, t.i->x, x86::rax);
    t.a.movlps(target, value);
    if (width == 3) {
        target.addOffset(8);
        t.a.movhlps(x86::xmm4, value);
        t.a.movss(target, x86::xmm4);
    }
    ForgetRange(t, t.d.bases[0], t.i->x, 4 * width);
    t.vectors.push_back({t.d.bases[0], t.i->x, width, value.id()});
}

// A vector, or a float in all places.
x86::Xmm ReadOperand(Translator& t, int read, const x86::Xmm& scratch, const x86::Xmm& used) {
    const int base = read + 1;
    if (t.d.bases[base] >= 0) {
        return ReadVector(t, base, OffsetOf(t, base), t.d.width, used);
    }
    LoadFloat(t, read, scratch);
    t.a.shufps(scratch, scratch, 0);
    return scratch;
}

void TranslateElementwise(Translator& t) {
    const x86::Xmm left = ReadOperand(t, leftRead, x86::xmm0, x86::xmm0);
    const x86::Xmm right = ReadOperand(t, rightRead, x86::xmm1, left);
    const x86::Xmm result = NewVector(t, left, right);
    constexpr InstId operations[] = {x86::Inst::kIdAddps, x86::Inst::kIdSubps, x86::Inst::kIdMulps,
                                     x86::Inst::kIdDivps};
    t.a.movaps(result, left);
    t.a.emit(operations[t.d.operation], result, right);
    WriteVector(t, result, t.d.width);
}

// The sum of the products begins with 0, so that it is never -0.
void TranslateDot(Translator& t) {
    const x86::Xmm left = ReadVector(t, 1, t.i->x, t.d.width);
    const x86::Xmm right = ReadVector(t, 2, t.i->y, t.d.width, left);
    t.a.cvtps2pd(x86::xmm0, left);
    t.a.cvtps2pd(x86::xmm1, right);
    t.a.mulpd(x86::xmm0, x86::xmm1);
    t.a.xorps(x86::xmm1, x86::xmm1);
    t.a.addsd(x86::xmm1, x86::xmm0);
    t.a.unpckhpd(x86::xmm0, x86::xmm0);
    t.a.addsd(x86::xmm0, x86::xmm1);
    if (t.d.width == 3) {
        t.a.movhlps(x86::xmm1, left);
        t.a.movhlps(x86::xmm2, right);
        t.a.cvtss2sd(x86::xmm1, x86::xmm1);
        t.a.cvtss2sd(x86::xmm2, x86::xmm2);
        t.a.mulsd(x86::xmm1, x86::xmm2);
        t.a.addsd(x86::xmm0, x86::xmm1);
    }
    SetNumber(t, x86::xmm0);
}

// (left * right.yzx - left.yzx * right).yzx
void TranslateCross(Translator& t) {
    const x86::Xmm left = ReadVector(t, 1, t.i->y, 3);
    const x86::Xmm right = ReadVector(t, 2, t.i->offset, 3, left);
    const x86::Xmm result = NewVector(t, left, right);
    t.a.pshufd(result, right, yzx);
    t.a.pshufd(x86::xmm0, left, yzx);
    t.a.mulps(result, left);
    t.a.mulps(x86::xmm0, right);
    t.a.subps(result, x86::xmm0);
    t.a.pshufd(result, result, yzx);
    WriteVector(t, result, 3);
}

// Row k of the result is m[4k] * x + m[4k + 1] * y + m[4k + 2] * z + m[4k + 3].
void TranslateTransform(Translator& t) {
    const x86::Xmm vector = ReadVector(t, 1, t.i->y, 3);
    const x86::Xmm result = NewVector(t, vector, vector);
    x86::Mem matrix = ReadBase(t, 2, t.i->offset, x86::rax);
    for (const x86::Xmm& row : {x86::xmm1, x86::xmm2, x86::xmm3}) {
        t.a.movups(row, matrix);
        matrix.addOffset(rowBytes);
    }
    // Three rows of four become four columns of three.
    t.a.movaps(result, x86::xmm1);
    t.a.unpcklps(result, x86::xmm2);     // a0 b0 a1 b1
    t.a.unpckhps(x86::xmm1, x86::xmm2);  // a2 b2 a3 b3
    t.a.movaps(x86::xmm4, result);
    t.a.movaps(x86::xmm2, x86::xmm1);
    const x86::Xmm columns[] = {result, x86::xmm4, x86::xmm1, x86::xmm2};
    for (int k = 0; k < 4; k++) {
        t.a.shufps(columns[k], x86::xmm3, (k % 2 == 0 ? 0b0100 : 0b1110) | k << 4 | k << 6);
    }
    for (int k = 0; k < 3; k++) {
        t.a.pshufd(x86::xmm0, vector, k * 0b01010101);
        t.a.mulps(columns[k], x86::xmm0);
    }
    t.a.addps(result, x86::xmm4);
    t.a.addps(result, x86::xmm1);
    t.a.addps(result, x86::xmm2);
    WriteVector(t, result, 3);
}

void TranslateProduct(Translator& t) {
    x86::Mem left = ReadBase(t, 1, t.i->y, x86::rax), right = ReadBase(t, 2, t.i->offset, x86::rdx);
    for (uint32_t k = 0; k < 4; k++) {
        t.a.movups(x86::xmm(k), left);
        left.addOffset(rowBytes);
    }
    for (uint32_t column = 0; column < 4; column++) {
        const x86::Xmm result = x86::xmm(4 + column);
        t.a.movups(x86::xmm8, right);
        right.addOffset(rowBytes);
        t.a.pshufd(result, x86::xmm8, 0);
        t.a.mulps(result, x86::xmm0);
        for (uint32_t k = 1; k < 4; k++) {
            t.a.pshufd(x86::xmm9, x86::xmm8, k * 0b01010101);
            t.a.mulps(x86::xmm9, x86::xmm(k));
            t.a.addps(result, x86::xmm9);
        }
    }
    x86::Mem target = ReadBase(t, 0, t.i->x, x86::rax);
    for (uint32_t column = 0; column < 4; column++) {
        t.a.movups(target, x86::xmm(4 + column));
        target.addOffset(rowBytes);
    }
    t.vectors.clear(); // their registers are used
}

// Only vectors, matrices and pixels are copied, so all fits into registers.
void TranslateCopy(Translator& t) {
    const auto words = static_cast<int>(t.i->offset);
    if (words <= 3) {
        WriteVector(t, ReadVector(t, 1, t.i->y, words), words);
        return;
    }
    x86::Mem source = ReadBase(t, 1, t.i->y, x86::rax), target = ReadBase(t, 0, t.i->x, x86::rdx);
    for (uint32_t k = 0; k < 4; k++) {
        t.a.movups(x86::xmm(k), source);
        source.addOffset(rowBytes);
    }
    for (uint32_t k = 0; k < 4; k++) {
        t.a.movups(target, x86::xmm(k));
        target.addOffset(rowBytes);
    }
    ForgetRange(t, t.d.bases[0], t.i->x, 4 * rowBytes);
}

} // namespace

void TranslateStructure(Translator& t) {
    switch (t.d.op) {
        case ScriptOp::Elementwise:
            TranslateElementwise(t);
            break;
        case ScriptOp::Dot2:
        case ScriptOp::Dot3:
            TranslateDot(t);
            break;
        case ScriptOp::Cross:
            TranslateCross(t);
            break;
        case ScriptOp::TransformVector:
            TranslateTransform(t);
            break;
        case ScriptOp::MultiplyMatrices:
            TranslateProduct(t);
            break;
        default:
            TranslateCopy(t);
    }
}

void ForgetVectors(Translator& t) {
    if (IsNativeCall(*t.i)) {
        t.vectors.clear();
    } else if (t.d.op == ScriptOp::Stores) {
        ForgetRange(t, t.d.bases[1], t.i->x, 4);
    } else if (t.d.op == ScriptOp::ElementStores) {
        ForgetRange(t, t.d.bases[1], t.i->x, int64_t{4} * t.i->y);
    } else if (t.d.address >= 0) {
        std::erase_if(t.vectors,
                      [&](const KnownVector& known) { return known.base == t.d.address; });
    }
}
