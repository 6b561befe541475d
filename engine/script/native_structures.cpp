// Vectors, pixels and matrices.

#include <algorithm>

#include "engine/script/native_translator.h"

using namespace asmjit;

namespace {

constexpr int32_t rowBytes = 16;
constexpr int yzx = 0b11001001;                       // of a shuffle
constexpr uint32_t firstVector = 5, endOfVectors = 9; // registers that keep vectors for a while

MemoryArea AreaOf(const DecodedBase& place, int width) {
    return {place.cell, place.offset, 4 * width};
}

bool IsSame(const DecodedBase& a, const DecodedBase& b) {
    return a.cell == b.cell && a.offset == b.offset;
}

// Shuffles for integers take a source apart, too, but the processor loses a cycle between the two.
void Shuffle(Translator& t, const x86::Xmm& target, const x86::Xmm& source, int order) {
    if (t.b.hasAvx) {
        t.a.vshufps(target, source, source, order);
        return;
    }
    if (target != source) {
        t.a.movaps(target, source);
    }
    t.a.shufps(target, target, order);
}

void LoadFrom(Translator& t, const x86::Xmm& target, x86::Mem source, int width) {
    t.a.movsd(target, source);
    if (width == 3) {
        source.addOffset(8);
        t.a.movss(x86::xmm4, source);
        t.a.movlhps(target, x86::xmm4);
    }
}

void StoreTo(Translator& t, x86::Mem target, const x86::Xmm& value, int width) {
    t.a.movlps(target, value);
    if (width == 3) {
        target.addOffset(8);
        t.a.movhlps(x86::xmm4, value);
        t.a.movss(target, x86::xmm4);
    }
}

// A register for another vector, but none of those two.
x86::Xmm NewVector(Translator& t, const x86::Xmm& used, const x86::Xmm& alsoUsed) {
    do {
        t.lastVector = std::max(firstVector, (t.lastVector + 1) % endOfVectors);
    } while (t.lastVector == used.id() || t.lastVector == alsoUsed.id());
    std::erase_if(t.vectors, [&](const KnownVector& known) {
        const bool isEvicted = known.number == t.lastVector;
        if (isEvicted && !known.isStored) {
            StoreTo(t, x86::ptr(cellsRegister, static_cast<int32_t>(known.place.offset)),
                    x86::xmm(known.number), known.width);
        }
        return isEvicted;
    });
    return x86::xmm(t.lastVector);
}

// Two or three floats, in a register that stays as it is.
x86::Xmm ReadVector(Translator& t, int base, const x86::Xmm& used = x86::xmm0) {
    const DecodedBase& place = t.decoded.bases[base];
    if (const HeldPlace* held = FindHeldPlace(t, {place, CellClass::Float, t.decoded.width})) {
        return x86::xmm(held->number);
    }
    for (KnownVector& known : t.vectors) {
        if (IsSame(known.place, place) && known.width >= t.decoded.width) {
            known.isStored = true;
            return x86::xmm(known.number);
        }
    }
    const x86::Xmm target = NewVector(t, used, used);
    LoadFrom(t, target, ReadBase(t, base, x86::rax), t.decoded.width);
    t.vectors.push_back({place, t.decoded.width, target.id()});
    return target;
}

// Where the result is best computed from those two.
x86::Xmm VectorResult(Translator& t, const x86::Xmm& left, const x86::Xmm& right) {
    const HeldPlace* held =
        FindHeldPlace(t, {t.decoded.bases[0], CellClass::Float, t.decoded.width});
    if (held != nullptr && held->number != left.id() && held->number != right.id()) {
        return x86::xmm(held->number);
    }
    return NewVector(t, left, right);
}

// Stores the result. The register stays as it is.
void WriteVector(Translator& t, const x86::Xmm& value) {
    const DecodedBase& place = t.decoded.bases[0];
    const bool isStored =
        place.cell != t.function.frameCell || t.plan.writesToMemory[t.position] != 0;
    if (isStored) {
        StoreTo(t, ReadBase(t, 0, x86::rax), value, t.decoded.width);
    }
    FollowChanges(t);
    if (const HeldPlace* held = FindHeldPlace(t, {place, CellClass::Float, t.decoded.width})) {
        if (held->number != value.id()) {
            t.a.movaps(x86::xmm(held->number), value);
        }
        return;
    }
    t.vectors.push_back({place, t.decoded.width, value.id(), isStored});
}

// A vector, or a float in all places.
x86::Xmm ReadOperand(Translator& t, int read, const x86::Xmm& scratch, const x86::Xmm& used) {
    const int base = read + 1;
    if (t.decoded.bases[base].cell >= 0) {
        return ReadVector(t, base, used);
    }
    LoadFloat(t, read, scratch);
    t.a.shufps(scratch, scratch, 0);
    return scratch;
}

void TranslateElementwise(Translator& t) {
    const x86::Xmm left = ReadOperand(t, leftRead, x86::xmm0, x86::xmm0);
    const x86::Xmm right = ReadOperand(t, rightRead, x86::xmm1, left);
    const x86::Xmm result = VectorResult(t, left, right);
    constexpr VectorInstruction operations[] = {{x86::Inst::kIdAddps, x86::Inst::kIdVaddps},
                                                {x86::Inst::kIdSubps, x86::Inst::kIdVsubps},
                                                {x86::Inst::kIdMulps, x86::Inst::kIdVmulps},
                                                {x86::Inst::kIdDivps, x86::Inst::kIdVdivps}};
    Calculate(t.b, operations[t.decoded.operation], result, left, right);
    WriteVector(t, result);
}

// The sum of the products begins with 0, so that it is never -0.
void TranslateDot(Translator& t) {
    const x86::Xmm left = ReadVector(t, 1);
    const x86::Xmm right = ReadVector(t, 2, left);
    t.a.cvtps2pd(x86::xmm0, left);
    t.a.cvtps2pd(x86::xmm1, right);
    t.a.mulpd(x86::xmm0, x86::xmm1);
    t.a.xorps(x86::xmm1, x86::xmm1);
    t.a.addsd(x86::xmm1, x86::xmm0);
    t.a.unpckhpd(x86::xmm0, x86::xmm0);
    t.a.addsd(x86::xmm0, x86::xmm1);
    if (t.decoded.width == 3) {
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
    const x86::Xmm left = ReadVector(t, 1);
    const x86::Xmm right = ReadVector(t, 2, left);
    const x86::Xmm result = VectorResult(t, left, right);
    Shuffle(t, result, right, yzx);
    Shuffle(t, x86::xmm0, left, yzx);
    t.a.mulps(result, left);
    t.a.mulps(x86::xmm0, right);
    t.a.subps(result, x86::xmm0);
    Shuffle(t, result, result, yzx);
    WriteVector(t, result);
}

// Row k of the result is m[4k] * x + m[4k + 1] * y + m[4k + 2] * z + m[4k + 3].
void TranslateTransform(Translator& t) {
    const x86::Xmm vector = ReadVector(t, 1);
    const x86::Xmm result = VectorResult(t, vector, vector);
    x86::Mem matrix = ReadBase(t, 2, x86::rax);
    for (const x86::Xmm& row : {x86::xmm1, x86::xmm2, x86::xmm3}) {
        t.a.movups(row, matrix);
        matrix.addOffset(rowBytes);
    }
    // Three rows of four become four columns of three.
    t.a.movaps(result, x86::xmm1);
    t.a.unpcklps(result, x86::xmm2);    // a0 b0 a1 b1
    t.a.unpckhps(x86::xmm1, x86::xmm2); // a2 b2 a3 b3
    t.a.movaps(x86::xmm4, result);
    t.a.movaps(x86::xmm2, x86::xmm1);
    const x86::Xmm columns[] = {result, x86::xmm4, x86::xmm1, x86::xmm2};
    for (int k = 0; k < 4; k++) {
        t.a.shufps(columns[k], x86::xmm3, (k % 2 == 0 ? 0b0100 : 0b1110) | k << 4 | k << 6);
    }
    for (int k = 0; k < 3; k++) {
        Shuffle(t, x86::xmm0, vector, k * 0b01010101);
        t.a.mulps(columns[k], x86::xmm0);
    }
    t.a.addps(result, x86::xmm4);
    t.a.addps(result, x86::xmm1);
    t.a.addps(result, x86::xmm2);
    WriteVector(t, result);
}

void StoreAllVectors(Translator& t) {
    for (const KnownVector& known : t.vectors) {
        if (!known.isStored) {
            StoreTo(t, x86::ptr(cellsRegister, static_cast<int32_t>(known.place.offset)),
                    x86::xmm(known.number), known.width);
        }
    }
    t.vectors.clear();
}

// Each column of the result is the sum of the left matrix's columns, times the parts of a column of
// the right one.
void TranslateProduct(Translator& t) {
    StoreAllVectors(t);
    x86::Mem left = ReadBase(t, 1, x86::rax), right = ReadBase(t, 2, x86::rdx);
    for (uint32_t k = 0; k < 4; k++) {
        t.a.movups(x86::xmm(k), left);
        left.addOffset(rowBytes);
    }
    for (uint32_t column = 5; column < 9; column++) {
        for (uint32_t k = 0; k < 4; k++) {
            const x86::Xmm product = x86::xmm(k == 0 ? column : 4);
            t.a.movss(product, right);
            t.a.shufps(product, product, 0);
            t.a.mulps(product, x86::xmm(k));
            if (k > 0) {
                t.a.addps(x86::xmm(column), product);
            }
            right.addOffset(4);
        }
    }
    x86::Mem target = ReadBase(t, 0, x86::rax);
    for (uint32_t column = 5; column < 9; column++) {
        t.a.movups(target, x86::xmm(column));
        target.addOffset(rowBytes);
    }
}

// Only vectors, matrices and pixels are copied.
void TranslateCopy(Translator& t) {
    if (t.decoded.width <= 3) {
        WriteVector(t, ReadVector(t, 1));
        return;
    }
    x86::Mem source = ReadBase(t, 1, x86::rax), target = ReadBase(t, 0, x86::rdx);
    for (uint32_t k = 0; k < 4; k++) {
        t.a.movups(x86::xmm(k), source);
        source.addOffset(rowBytes);
    }
    for (uint32_t k = 0; k < 4; k++) {
        t.a.movups(target, x86::xmm(k));
        target.addOffset(rowBytes);
    }
    FollowChanges(t);
}

} // namespace

void TranslateStructure(Translator& t) {
    switch (t.decoded.op) {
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

const HeldPlace* FindHeldPlace(const Translator& t, const HeldPlace& place) {
    const std::vector<HeldPlace>& places = t.plan.regions[t.region].places;
    const auto held = std::find_if(places.begin(), places.end(),
                                   [&](const HeldPlace& one) { return IsSamePlace(one, place); });
    return held == places.end() ? nullptr : &*held;
}

void LoadHeldPlace(Translator& t, const HeldPlace& held) {
    t.a.mov(x86::rcx, CellMemory(held.place.cell, 8));
    const x86::Mem source = x86::ptr(x86::rcx, static_cast<int32_t>(held.place.offset));
    const x86::Xmm vector = x86::xmm(held.number);
    if (held.type == CellClass::Int) {
        t.a.mov(x86::gpd(held.number), source);
    } else if (held.width == 1) {
        t.a.movss(vector, source);
    } else {
        LoadFrom(t, vector, source, held.width);
    }
}

void FollowChanges(Translator& t) {
    // A text may be the bytes of a structure.
    if (CallsOtherCode(*t.instruction) || t.decoded.op == ScriptOp::StoreArgumentByte) {
        t.vectors.clear();
        return;
    }
    if (t.decoded.address >= 0) {
        std::erase_if(t.vectors, [&](const KnownVector& known) {
            return known.place.cell == t.decoded.address;
        });
    }
    NoteElementAddress(t.areas, *t.instruction, t.decoded);
    if (t.decoded.writtenBytes == 0) {
        return;
    }
    const DecodedBase& place = t.decoded.bases[0];
    const MemoryArea written = {place.cell, place.offset, t.decoded.writtenBytes};
    std::erase_if(t.vectors, [&](const KnownVector& known) {
        return MayMeet(t.areas, written, AreaOf(known.place, known.width));
    });
    HeldPlace known =
        ScalarPlace(t.decoded); // what the instruction writes is in its register already
    if (t.decoded.width > 0) {
        known = {place, CellClass::Float, t.decoded.width};
    }
    for (const HeldPlace& held : t.plan.regions[t.region].places) {
        if (!IsSamePlace(held, known) &&
            MayMeet(t.areas, written, AreaOf(held.place, held.width))) {
            LoadHeldPlace(t, held);
        }
    }
}
