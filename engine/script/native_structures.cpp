// Vectors, pixels and matrices.

#include "engine/script/native_translator.h"

using namespace asmjit;

namespace {

constexpr int32_t rowBytes = 16;

// Two or three floats; the others are 0.
void LoadVector(Translator& t, x86::Xmm target, x86::Mem source, int width, x86::Xmm scratch) {
    t.a.movsd(target, source);
    if (width == 3) {
        source.addOffset(8);
        t.a.movss(scratch, source);
        t.a.movlhps(target, scratch);
    }
}

// Changes the register.
void StoreVector(Translator& t, x86::Mem target, x86::Xmm value, int width) {
    t.a.movlps(target, value);
    if (width == 3) {
        target.addOffset(8);
        t.a.movhlps(value, value);
        t.a.movss(target, value);
    }
}

void TranslateElementwise(Translator& t) {
    if (t.d.bases[1] >= 0) {
        LoadVector(t, x86::xmm0, ReadBase(t, 1, t.i->y, x86::rax), t.d.width, x86::xmm2);
    } else {
        LoadFloat(t, leftRead, x86::xmm0);
        t.a.shufps(x86::xmm0, x86::xmm0, 0);
    }
    if (t.d.bases[2] >= 0) {
        LoadVector(t, x86::xmm1, ReadBase(t, 2, t.i->offset, x86::rax), t.d.width, x86::xmm2);
    } else {
        LoadFloat(t, rightRead, x86::xmm1);
        t.a.shufps(x86::xmm1, x86::xmm1, 0);
    }
    constexpr InstId operations[] = {x86::Inst::kIdAddps, x86::Inst::kIdSubps, x86::Inst::kIdMulps,
                                     x86::Inst::kIdDivps};
    t.a.emit(operations[t.d.operation], x86::xmm0, x86::xmm1);
    StoreVector(t, ReadBase(t, 0, t.i->x, x86::rax), x86::xmm0, t.d.width);
}

// The sum of the products begins with 0, so that it is never -0.
void TranslateDot(Translator& t) {
    x86::Mem left = ReadBase(t, 1, t.i->x, x86::rax), right = ReadBase(t, 2, t.i->y, x86::rdx);
    t.a.xorps(x86::xmm0, x86::xmm0);
    for (int k = 0; k < t.d.width; k++) {
        t.a.movss(x86::xmm1, left);
        t.a.movss(x86::xmm2, right);
        t.a.cvtss2sd(x86::xmm1, x86::xmm1);
        t.a.cvtss2sd(x86::xmm2, x86::xmm2);
        t.a.mulsd(x86::xmm1, x86::xmm2);
        t.a.addsd(x86::xmm0, x86::xmm1);
        left.addOffset(4);
        right.addOffset(4);
    }
    SetNumber(t, x86::xmm0);
}

// left.yzx * right.zxy - left.zxy * right.yzx
void TranslateCross(Translator& t) {
    constexpr int yzx = 0b11001001, zxy = 0b11010010;
    LoadVector(t, x86::xmm0, ReadBase(t, 1, t.i->y, x86::rax), 3, x86::xmm4);
    LoadVector(t, x86::xmm1, ReadBase(t, 2, t.i->offset, x86::rax), 3, x86::xmm4);
    t.a.pshufd(x86::xmm2, x86::xmm0, yzx);
    t.a.pshufd(x86::xmm3, x86::xmm1, zxy);
    t.a.mulps(x86::xmm2, x86::xmm3);
    t.a.pshufd(x86::xmm0, x86::xmm0, zxy);
    t.a.pshufd(x86::xmm1, x86::xmm1, yzx);
    t.a.mulps(x86::xmm0, x86::xmm1);
    t.a.subps(x86::xmm2, x86::xmm0);
    StoreVector(t, ReadBase(t, 0, t.i->x, x86::rax), x86::xmm2, 3);
}

// Row k of the result is m[4k] * x + m[4k + 1] * y + m[4k + 2] * z + m[4k + 3].
void TranslateTransform(Translator& t) {
    x86::Mem matrix = ReadBase(t, 2, t.i->offset, x86::rax);
    const x86::Xmm rows[] = {x86::xmm1, x86::xmm2, x86::xmm3};
    for (const x86::Xmm& row : rows) {
        t.a.movups(row, matrix);
        matrix.addOffset(rowBytes);
    }
    // Three rows of four become four columns of three.
    t.a.movaps(x86::xmm4, rows[0]);
    t.a.unpcklps(x86::xmm4, rows[1]); // a0 b0 a1 b1
    t.a.unpckhps(rows[0], rows[1]);   // a2 b2 a3 b3
    const x86::Xmm columns[] = {x86::xmm4, x86::xmm5, x86::xmm1, x86::xmm2};
    t.a.movaps(x86::xmm5, x86::xmm4);
    t.a.movaps(x86::xmm2, x86::xmm1);
    for (int k = 0; k < 4; k++) {
        t.a.shufps(columns[k], rows[2], (k % 2 == 0 ? 0b0100 : 0b1110) | k << 4 | k << 6);
    }
    LoadVector(t, x86::xmm0, ReadBase(t, 1, t.i->y, x86::rax), 3, x86::xmm6);
    for (int k = 0; k < 3; k++) {
        t.a.pshufd(x86::xmm6, x86::xmm0, k * 0b01010101);
        t.a.mulps(columns[k], x86::xmm6);
    }
    t.a.addps(columns[0], columns[1]);
    t.a.addps(columns[0], columns[2]);
    t.a.addps(columns[0], columns[3]);
    StoreVector(t, ReadBase(t, 0, t.i->x, x86::rax), columns[0], 3);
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
}

// Only vectors, matrices and pixels are copied, so all fits into registers.
void TranslateCopy(Translator& t) {
    x86::Mem source = ReadBase(t, 1, t.i->y, x86::rax), target = ReadBase(t, 0, t.i->x, x86::rdx);
    const auto words = static_cast<int>(t.i->offset);
    if (words <= 3) {
        LoadVector(t, x86::xmm0, source, words, x86::xmm1);
        StoreVector(t, target, x86::xmm0, words);
        return;
    }
    for (uint32_t k = 0; k < 4; k++) {
        t.a.movups(x86::xmm(k), source);
        source.addOffset(rowBytes);
    }
    for (uint32_t k = 0; k < 4; k++) {
        t.a.movups(target, x86::xmm(k));
        target.addOffset(rowBytes);
    }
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
