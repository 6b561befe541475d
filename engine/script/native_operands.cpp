// Where instructions read their operands and leave their results: in registers, cells and
// constants.

#include <cmath>
#include <limits>

#include "engine/script/arithmetic.h"
#include "engine/script/native_translator.h"

using namespace asmjit;

namespace {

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
    const int found = FindRegister(t, t.decoded.result.cell, t.decoded.result.type);
    return found >= widened ? found - widened : found;
}

// Whether the operand is a float that is held as a number.
bool IsReadWidened(const Translator& t, int read) {
    return FindReadRegister(t, read) >= widened;
}

bool IsResultWidened(const Translator& t) {
    return FindRegister(t, t.decoded.result.cell, t.decoded.result.type) >= widened;
}

bool IsResultInMemory(const Translator& t) {
    return t.plan.writesToMemory[t.position] != 0 || HeldResult(t) < 0;
}

const DecodedOperand& Value(const Translator& t, int read) {
    return read == leftRead ? t.decoded.left : t.decoded.right;
}

const ValueRange& RangeOf(const Translator& t, int read) {
    return read == leftRead ? Ranges(t).left : Ranges(t).right;
}

// Between a float and a number. The older instructions keep a part of their target, and would wait
// for whoever wrote it last.
void Convert(Translator& t, const VectorInstruction& instruction, x86::Xmm target, x86::Xmm value) {
    if (t.b.hasAvx) {
        t.a.emit(instruction.separate, target, value, value);
        return;
    }
    if (target != value) {
        t.a.movaps(target, value);
    }
    t.a.emit(instruction.plain, target, target);
}

constexpr VectorInstruction toNumber = {x86::Inst::kIdCvtss2sd, x86::Inst::kIdVcvtss2sd};
constexpr VectorInstruction toFloat = {x86::Inst::kIdCvtsd2ss, x86::Inst::kIdVcvtsd2ss};

} // namespace

x86::Mem CellMemory(int cell, uint32_t size) {
    return x86::Mem(cellsRegister, cell * static_cast<int32_t>(sizeof(ScriptCell)), size);
}

x86::Mem AddConstant(NativeBuilder& b, const void* data, size_t size) {
    size_t offset = 0;
    b.constants.add(data, size, offset);
    return x86::ptr(b.constantsLabel, static_cast<int32_t>(offset), static_cast<uint32_t>(size));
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
    if (Value(t, read).type == CellClass::Int && RangeOf(t, read).low >= 0) {
        return ReadInt(t, read, scratch).r64(); // ints are held with zeros above them
    }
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
            CutToInt(t, scratch.r64(), RangeOf(t, read));
            break;
        }
        default:
            ConvertToInt(t, scratch.r32(), ReadNumber(t, read, x86::xmm0));
    }
    return scratch.r32();
}

x86::Mem ReadBase(Translator& t, int base, x86::Gp scratch) {
    const DecodedBase& place = t.decoded.bases[base];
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

bool ComputesInFloats(const Translator& t) {
    return WorksOnFloats(t.decoded, t.instruction->number) && !IsReadWidened(t, leftRead) &&
           !IsReadWidened(t, rightRead);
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
                Convert(t, toNumber, target, ReadFloat(t, read, target));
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
            if (t.instruction->number == 0 && !std::signbit(t.instruction->number)) {
                t.a.xorps(target, target);
            } else {
                t.a.movsd(target, ConstantMemory(t.b, t.instruction->number));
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

Operand NumberSource(Translator& t, int read, x86::Xmm scratch) {
    if (Value(t, read).type == CellClass::Constant) {
        return ConstantMemory(t.b, t.instruction->number);
    }
    if (Value(t, read).type == CellClass::Number && HeldRead(t, read) < 0) {
        return CellMemory(t.reads[read].cell, 8);
    }
    return ReadNumber(t, read, scratch);
}

void LoadFloat(Translator& t, int read, x86::Xmm target) {
    const int held = HeldRead(t, read);
    if (Value(t, read).type == CellClass::Constant) {
        t.a.movss(target, FloatMemory(t.b, static_cast<float>(t.instruction->number)));
    } else if (Value(t, read).type != CellClass::Float || IsReadWidened(t, read)) {
        Convert(t, toFloat, target, ReadNumber(t, read, target));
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

Operand FloatSource(Translator& t, int read, x86::Xmm scratch) {
    if (Value(t, read).type == CellClass::Constant) {
        return FloatMemory(t.b, static_cast<float>(t.instruction->number));
    }
    if (Value(t, read).type == CellClass::Float && HeldRead(t, read) < 0) {
        return CellMemory(t.reads[read].cell, 4);
    }
    return ReadFloat(t, read, scratch);
}

// ---- Results

x86::Gp IntResult(const Translator& t) {
    const int held = HeldResult(t);
    return held >= 0 && t.decoded.result.type == CellClass::Int
               ? x86::Gp(x86::gpd(static_cast<uint32_t>(held)))
               : x86::Gp(x86::eax);
}

void SetInt(Translator& t, x86::Gp value) {
    if (IsResultInMemory(t)) {
        t.a.mov(CellMemory(t.decoded.result.cell, 4), value);
    }
    if (HeldResult(t) >= 0 && IntResult(t) != value) {
        t.a.mov(IntResult(t), value);
    }
}

x86::Gp WholeResult(const Translator& t) {
    const int held = HeldResult(t);
    return held >= 0 && t.decoded.result.type == CellClass::Whole
               ? x86::Gp(x86::gpq(static_cast<uint32_t>(held)))
               : x86::Gp(x86::rax);
}

void SetWhole(Translator& t, x86::Gp value) {
    if (t.decoded.result.type == CellClass::Int) {
        CutToInt(t, value, Ranges(t).result);
        SetInt(t, value.r32());
        return;
    }
    if (IsResultInMemory(t)) {
        t.a.mov(CellMemory(t.decoded.result.cell, 8), value);
    }
    if (HeldResult(t) >= 0 && WholeResult(t) != value) {
        t.a.mov(WholeResult(t), value);
    }
}

void SetAddress(Translator& t, x86::Gp value) {
    const int held = FindRegister(t, t.decoded.address, CellClass::Address);
    if (held >= 0) {
        t.a.mov(x86::gpq(static_cast<uint32_t>(held)), value);
    }
    if (held < 0 || t.plan.writesToMemory[t.position] != 0) {
        t.a.mov(CellMemory(t.decoded.address, 8), value);
    }
}

x86::Xmm NumberResult(const Translator& t) {
    const int held = HeldResult(t);
    return held >= 0 && t.decoded.result.type != CellClass::Int
               ? x86::xmm(static_cast<uint32_t>(held))
               : x86::xmm0;
}

void SetFloat(Translator& t, x86::Xmm value) {
    if (IsResultInMemory(t)) {
        t.a.movss(CellMemory(t.decoded.result.cell, 4), value);
    }
    if (HeldResult(t) >= 0 && NumberResult(t) != value) {
        t.a.movaps(NumberResult(t), value);
    }
    if (IsResultWidened(t)) {
        t.a.cvtss2sd(NumberResult(t), NumberResult(t));
    }
}

void SetNumber(Translator& t, x86::Xmm value) {
    if (t.decoded.result.type == CellClass::Int) {
        const x86::Gp target = IntResult(t);
        ConvertToInt(t, target, value);
        SetInt(t, target);
        return;
    }
    if (t.decoded.result.type == CellClass::Float) {
        Convert(t, toFloat, NumberResult(t), value);
        SetFloat(t, NumberResult(t));
        return;
    }
    if (IsResultInMemory(t)) {
        t.a.movsd(CellMemory(t.decoded.result.cell, 8), value);
    }
    if (HeldResult(t) >= 0 && NumberResult(t) != value) {
        t.a.movapd(NumberResult(t), value);
    }
}

// ---- Numbers that become ints

void CutToInt(Translator& t, x86::Gp value, const ValueRange& range) {
    if (FitsInt(range)) {
        if (range.low < 0) {
            t.a.mov(value.r32(), value.r32());
        }
        return;
    }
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
