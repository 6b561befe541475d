// Variables that lie in memory: of the program, the function and the engine.

#include <bit>
#include <cstddef>

#include "engine/script/arithmetic.h"
#include "engine/script/frames.h"
#include "engine/script/native_translator.h"

using namespace asmjit;

namespace {

enum class TextAccess { Load, Store };

void* TolerateBadAddress(ScriptContext& context, const ScriptInstruction& instruction) {
    void* const spare = SpareStructure(context, instruction.offset);
    return TolerateBadIndex(context, instruction) ? spare : nullptr;
}

// Goes on with the result 0, or without writing, when that is no error.
void TolerateRarely(Translator& t, Label bad,
                    bool (*tolerate)(ScriptContext&, const ScriptInstruction&)) {
    const RareCode rare(t.b);
    const Label isTolerated = t.a.newLabel();
    t.a.bind(bad);
    CallRarely(t, reinterpret_cast<const void*>(tolerate));
    t.a.test(x86::al, x86::al);
    t.a.jnz(isTolerated);
    Fail(t);
    t.a.bind(isTolerated);
    if (t.decoded.result.cell >= 0 && t.decoded.result.type == CellClass::Int) {
        t.a.xor_(x86::eax, x86::eax);
        SetInt(t, x86::eax);
    } else if (t.decoded.result.cell >= 0) {
        t.a.xorps(x86::xmm0, x86::xmm0);
        SetNumber(t, x86::xmm0);
    }
    t.a.jmp(EndOfInstruction(t));
}

bool IsIndexInside(const Translator& t, int count) {
    return Ranges(t).index.low >= 0 && Ranges(t).index.high < count;
}

// Checks the index. Uses ecx and rdx.
x86::Mem ReadElement(Translator& t, int base, uint32_t shift) {
    const x86::Gp index = ReadInt(t, indexRead, x86::ecx);
    if (!IsIndexInside(t, t.instruction->y)) {
        const Label bad = t.a.newLabel();
        t.a.cmp(index, t.instruction->y);
        t.a.jae(bad);
        TolerateRarely(t, bad, TolerateBadIndex);
    }
    x86::Mem element = ReadBase(t, base, x86::rdx);
    element.setIndex(index.r64(), shift);
    return element;
}

// The address of a byte in rax. Skips the rest of the instruction when nobody may write it.
void ReadTextByte(Translator& t, TextAccess access) {
    const Label missing = t.a.newLabel(), bad = t.a.newLabel();
    const x86::Gp index = ReadInt(t, indexRead, x86::ecx);
    const auto readBuffer = [&] {
        t.a.test(x86::rax, x86::rax);
        t.a.jz(missing);
        t.a.cmp(index, x86::dword_ptr(x86::rax, offsetof(ScriptBuffer, size)));
        t.a.jae(bad);
        t.a.mov(x86::rax, x86::qword_ptr(x86::rax, offsetof(ScriptBuffer, bytes)));
    };
    if (t.decoded.bases[1].cell >= 0) {
        x86::Mem variable = ReadBase(t, 1, x86::rax);
        variable.setSize(8);
        t.a.mov(x86::rax, variable);
        readBuffer();
    } else {
        const x86::Mem tag = CellMemory(t.instruction->b + 1, 8);
        const Label isBytes = t.a.newLabel(), done = t.a.newLabel();
        t.a.mov(x86::rax, CellMemory(t.instruction->b, 8));
        t.a.test(x86::rax, x86::rax);
        t.a.jz(missing);
        t.a.movzx(x86::edx, tag.cloneAdjusted(offsetof(ScriptTag, place)).cloneResized(1));
        t.a.cmp(x86::edx, static_cast<int>(ScriptTextPlace::Variable));
        t.a.jne(isBytes);
        t.a.mov(x86::rax, x86::qword_ptr(x86::rax));
        readBuffer();
        t.a.jmp(done);
        t.a.bind(isBytes);
        t.a.cmp(index, tag.cloneResized(4));
        t.a.jae(bad);
        if (access == TextAccess::Store) {
            t.a.cmp(x86::edx, static_cast<int>(ScriptTextPlace::Literal));
            t.a.je(EndOfInstruction(t));
        }
        t.a.bind(done);
    }
    TolerateRarely(t, missing, TolerateMissingText);
    TolerateRarely(t, bad, TolerateBadIndex);
    t.a.add(x86::rax, index.r64());
}

// Another thread may have written the place. The processor goes on with the register as if nobody
// had, while it still compares them: a sum that a loop keeps in a global takes half the time.
void FollowOthers(Translator& t, const HeldPlace& held) {
    const x86::Mem place = ReadBase(t, 1, x86::rdx).cloneResized(4);
    const Label changed = t.a.newLabel(), done = t.a.newLabel();
    if (held.type == CellClass::Int) {
        t.a.cmp(x86::gpd(held.number), place);
    } else {
        t.a.movd(x86::eax, x86::xmm(held.number));
        t.a.cmp(x86::eax, place);
    }
    t.a.jne(changed);
    t.a.bind(done);

    const RareCode rare(t.b);
    t.a.bind(changed);
    if (held.type == CellClass::Int) {
        t.a.mov(x86::gpd(held.number), place);
    } else {
        t.a.movss(x86::xmm(held.number), place);
    }
    t.a.jmp(done);
}

} // namespace

void TranslateLoad(Translator& t) {
    if (const HeldPlace* held = FindHeldPlace(t, ScalarPlace(t.decoded))) {
        if (held->isShared) {
            FollowOthers(t, *held);
        }
        if (held->type == CellClass::Int) {
            SetInt(t, x86::gpd(held->number));
        } else {
            SetFloat(t, x86::xmm(held->number));
        }
        return;
    }
    x86::Mem source;
    const bool isByte = t.decoded.op == ScriptOp::LoadByteElement;
    if (t.decoded.op == ScriptOp::LoadNamedInt || t.decoded.op == ScriptOp::LoadNamedFloat) {
        t.a.mov(x86::rdx, reinterpret_cast<uint64_t>(t.instruction->pointer));
        source = x86::ptr(x86::rdx);
    } else if (t.decoded.op == ScriptOp::LoadResultUse) {
        source = x86::ptr(runRegister, offsetof(ScriptRunState, wantsWhole));
    } else if (t.decoded.index >= 0) {
        source = ReadElement(t, 1, isByte ? 0 : 2);
    } else {
        source = ReadBase(t, 1, x86::rdx);
    }
    source.setSize(isByte ? 1 : 4);
    if (t.decoded.result.type == CellClass::Int) {
        const x86::Gp target = IntResult(t);
        if (isByte) {
            t.a.movzx(target, source);
        } else {
            t.a.mov(target, source);
        }
        SetInt(t, target);
    } else {
        t.a.movss(NumberResult(t), source);
        SetFloat(t, NumberResult(t));
    }
}

void TranslateStore(Translator& t) {
    // The value first: it may need the registers of the address.
    const bool isFloat = t.decoded.result.type == CellClass::Float;
    const bool isByte =
        t.decoded.op == ScriptOp::ElementStores && t.decoded.result.type == CellClass::Number;
    const bool isConstant = t.decoded.left.type == CellClass::Constant;
    x86::Gp value = x86::eax;
    if (!isFloat && !isConstant) {
        value = ReadAsInt(t, leftRead, x86::eax);
    }
    x86::Mem target;
    if (t.decoded.op == ScriptOp::NamedStores) {
        t.a.mov(x86::rdx, reinterpret_cast<uint64_t>(t.instruction->pointer));
        target = x86::ptr(x86::rdx);
    } else if (t.decoded.op == ScriptOp::Stores) {
        target = ReadBase(t, 0, x86::rdx);
    } else {
        target = ReadElement(t, 0, isByte ? 0 : 2);
    }
    target.setSize(isByte ? 1 : 4);

    const HeldPlace* const held = FindHeldPlace(t, ScalarPlace(t.decoded));
    if (isFloat) {
        const x86::Xmm number = ReadFloat(t, leftRead, x86::xmm0);
        t.a.movss(target, number);
        if (held != nullptr) {
            t.a.movaps(x86::xmm(held->number), number);
        }
        return;
    }
    const int32_t constant = isConstant ? ToScriptInt(t.instruction->number) : 0;
    const Operand source = isConstant ? Operand(Imm(isByte ? constant & 255 : constant))
                                      : Operand(isByte ? value.r8() : value);
    t.a.emit(x86::Inst::kIdMov, target, source);
    if (held != nullptr) {
        t.a.emit(x86::Inst::kIdMov, x86::gpd(held->number), source);
    }
}

void TranslateTextByte(Translator& t) {
    if (t.decoded.op == ScriptOp::LoadTextByte || t.decoded.op == ScriptOp::LoadArgumentByte) {
        ReadTextByte(t, TextAccess::Load);
        t.a.movzx(IntResult(t), x86::byte_ptr(x86::rax));
        SetInt(t, IntResult(t));
    } else {
        ReadTextByte(t, TextAccess::Store);
        t.a.mov(x86::byte_ptr(x86::rax), ReadInt(t, leftRead, x86::ecx).r8());
    }
}

void TranslateIndex(Translator& t) {
    const Label bad = t.a.newLabel(), done = t.a.newLabel();
    const auto stride = static_cast<int32_t>(t.instruction->offset);
    const bool needsSize = t.plan.writesToMemory[t.position] != 0;
    const x86::Gp index = ReadInt(t, indexRead, x86::ecx);
    if (t.decoded.op == ScriptOp::IndexAddress) {
        if (!IsIndexInside(t, t.instruction->y)) {
            t.a.cmp(index, t.instruction->y);
            t.a.jae(bad);
        }
        if (needsSize) {
            t.a.mov(x86::eax, index);
            t.a.neg(x86::eax);
            t.a.add(x86::eax, t.instruction->y);
            t.a.imul(x86::eax, x86::eax, stride);
            t.a.mov(CellMemory(t.instruction->a + 1, 4), x86::eax);
        }
        t.a.imul(x86::rax, index.r64(), stride);
        x86::Mem element = ReadBase(t, 1, x86::rdx);
        element.setIndex(x86::rax);
        t.a.lea(x86::rax, element);
    } else {
        // 0 <= start and start + stride <= bytes
        t.a.movsxd(x86::rax, index);
        t.a.imul(x86::rax, x86::rax, stride);
        t.a.test(x86::rax, x86::rax);
        t.a.js(bad);
        t.a.movsxd(x86::rdx, CellMemory(t.instruction->b + 1, 4));
        t.a.sub(x86::rdx, x86::rax);
        t.a.cmp(x86::rdx, stride);
        t.a.jl(bad);
        if (needsSize) {
            t.a.mov(CellMemory(t.instruction->a + 1, 4), x86::edx);
        }
        t.a.add(x86::rax, CellMemory(t.instruction->b, 8));
    }
    t.a.bind(done);
    SetAddress(t, x86::rax);

    const RareCode rare(t.b);
    t.a.bind(bad);
    CallRarely(t, reinterpret_cast<const void*>(TolerateBadAddress));
    t.a.mov(CellMemory(t.instruction->a + 1, 4), stride);
    t.a.test(x86::rax, x86::rax);
    t.a.jnz(done);
    Fail(t);
}

void TranslateReference(Translator& t) {
    const x86::Mem target = CellMemory(t.instruction->a, 8),
                   tag = CellMemory(t.instruction->a + 1, 8);
    if (t.decoded.op == ScriptOp::CopyArgument) {
        t.a.mov(x86::rax, CellMemory(t.instruction->b, 8));
        t.a.mov(x86::rdx, CellMemory(t.instruction->b + 1, 8));
        t.a.mov(target, x86::rax);
        t.a.mov(tag, x86::rdx);
        return;
    }
    ScriptCell value;
    if (t.decoded.op == ScriptOp::ReferenceLiteral) {
        value.tag = {t.instruction->x, -1, ScriptKind::String, ScriptTextPlace::Literal};
        t.a.mov(x86::rax, reinterpret_cast<uint64_t>(t.instruction->pointer));
    } else {
        value.tag = t.instruction->tag;
        if (value.tag.size == sizeInCell) {
            t.a.mov(x86::ecx, CellMemory(t.instruction->b + 1, 4)); // a may be b
        }
        t.a.lea(x86::rax, ReadBase(t, 1, x86::rax));
    }
    t.a.mov(target, x86::rax);
    t.a.mov(x86::rax, std::bit_cast<uint64_t>(value));
    t.a.mov(tag, x86::rax);
    if (value.tag.size == sizeInCell) {
        t.a.mov(tag.cloneResized(4), x86::ecx);
    }
}
