// Copying and comparing short texts right here. Others go to their handler.
//
// The instructions that refer to both texts stand before the call. They do nothing then: what they
// put into cells is only needed where the handler is called.

#include <algorithm>
#include <cstddef>

#include "engine/script/native_translator.h"
#include "engine/script/program.h"
#include "engine/script/string_builtins.h"
#include "engine/script/text_words.h"

using namespace asmjit;

namespace {

constexpr int vectorBytes = 16; // all texts here have so many that can be read and written
static_assert(textPadding == vectorBytes);
constexpr size_t longestLiteral = 2 * vectorBytes; // with its closing zero

bool IsVariable(const ScriptInstruction& text) {
    return text.tag.place == ScriptTextPlace::Variable;
}

bool IsLiteral(const ScriptInstruction& text) {
    return static_cast<ScriptOp>(text.op) == ScriptOp::ReferenceLiteral;
}

// With its closing zero.
std::string_view LiteralBytes(const ScriptInstruction& text) {
    const auto* data = static_cast<const char*>(text.pointer);
    return {data, std::strlen(data) + 1};
}

bool IsShortText(const ScriptInstruction& text) {
    if (IsLiteral(text)) {
        return LiteralBytes(text).size() <= longestLiteral;
    }
    return static_cast<ScriptOp>(text.op) == ScriptOp::Reference &&
           text.tag.kind == ScriptKind::String &&
           (IsVariable(text) ||
            (text.tag.place == ScriptTextPlace::Bytes && text.tag.size >= vectorBytes));
}

// Whether another 16 bytes can be read and written behind 16 characters: a buffer has padding
// there.
bool HasTwoParts(const Translator& t, int text) {
    const ScriptInstruction& reference = t.function.code[text];
    return IsVariable(reference) || reference.tag.size >= 2 * vectorBytes;
}

x86::Mem FieldOf(x86::Gp buffer, size_t offset, uint32_t size) {
    return x86::Mem(buffer, static_cast<int32_t>(offset), size);
}

// The address of a text that is no literal. Goes away if it has fewer bytes.
void LoadText(Translator& t, int position, x86::Gp target, size_t bytes, const Label& away) {
    SelectInstruction(t, position);
    x86::Mem place = ReadBase(t, 1, target);
    if (!IsVariable(*t.instruction)) {
        t.a.lea(target, place);
        if (static_cast<size_t>(t.instruction->tag.size) < bytes) {
            t.a.jmp(away);
        }
        return;
    }
    place.setSize(8);
    t.a.mov(target, place);
    t.a.test(target, target);
    t.a.jz(away);
    if (bytes > 0) {
        t.a.cmp(FieldOf(target, offsetof(ScriptBuffer, size), 4), static_cast<int32_t>(bytes));
        t.a.jl(away);
    }
    t.a.mov(target, FieldOf(target, offsetof(ScriptBuffer, bytes), 8));
}

// The bytes from the offset on, with zeros behind them.
x86::Mem PartOfLiteral(Translator& t, std::string_view literal, size_t offset) {
    char part[vectorBytes] = {};
    literal.substr(offset, vectorBytes).copy(part, vectorBytes);
    return AddConstant(t.b, part, vectorBytes);
}

// As many ones as the count says.
x86::Mem FirstBytes(Translator& t, size_t count) {
    char mask[vectorBytes] = {};
    std::fill_n(mask, std::min<size_t>(count, vectorBytes), static_cast<char>(255));
    return AddConstant(t.b, mask, vectorBytes);
}

// These two leave the processor's zero flag set when the texts are the same.
void CompareWithLiteral(Translator& t, int text, std::string_view literal, const Label& away) {
    const Label done = t.a.newLabel();
    LoadText(t, text, x86::rax, 0, away);
    const auto comparePart = [&](size_t offset) {
        const size_t count = std::min<size_t>(literal.size() - offset, vectorBytes);
        t.a.movups(x86::xmm0, x86::ptr(x86::rax, static_cast<int32_t>(offset)));
        t.a.pcmpeqb(x86::xmm0, PartOfLiteral(t, literal, offset));
        t.a.pmovmskb(x86::ecx, x86::xmm0);
        t.a.not_(x86::ecx);
        t.a.test(x86::ecx, (1 << count) - 1);
    };
    comparePart(0);
    if (literal.size() > vectorBytes) {
        t.a.jne(done);
        LoadText(t, text, x86::rax, literal.size(), away);
        comparePart(literal.size() - vectorBytes);
    }
    t.a.bind(done);
}

void CompareTexts(Translator& t, int first, int second, const Label& away) {
    const Label atEnd = t.a.newLabel();
    LoadText(t, first, x86::rax, 0, away);
    LoadText(t, second, x86::rdx, 0, away);
    const int parts = HasTwoParts(t, first) && HasTwoParts(t, second) ? 2 : 1;
    for (int part = 0; part < parts; part++) {
        if (part > 0) {
            t.a.add(x86::rax, vectorBytes);
            t.a.add(x86::rdx, vectorBytes);
        }
        t.a.movups(x86::xmm0, x86::ptr(x86::rax));
        t.a.movups(x86::xmm1, x86::ptr(x86::rdx));
        t.a.pcmpeqb(x86::xmm1, x86::xmm0);
        t.a.pminub(x86::xmm0, x86::xmm1); // 0 where they differ or end
        t.a.pxor(x86::xmm1, x86::xmm1);
        t.a.pcmpeqb(x86::xmm0, x86::xmm1);
        t.a.pmovmskb(x86::ecx, x86::xmm0);
        t.a.bsf(x86::ecx, x86::ecx);
        t.a.jnz(atEnd);
    }
    t.a.jmp(away);
    t.a.bind(atEnd);
    t.a.mov(x86::al, x86::byte_ptr(x86::rax, x86::rcx));
    t.a.cmp(x86::al, x86::byte_ptr(x86::rdx, x86::rcx));
}

// Always writes all bytes of a vector, so that the processor can hand them on to the next read.
void CopyLiteral(Translator& t, int target, std::string_view literal, const Label& away) {
    LoadText(t, target, x86::rax, literal.size(), away);
    if (literal.size() >= vectorBytes) {
        const size_t last = literal.size() - vectorBytes;
        if (last > 0) {
            t.a.movaps(x86::xmm0, PartOfLiteral(t, literal, last));
            t.a.movups(x86::ptr(x86::rax, static_cast<int32_t>(last)), x86::xmm0);
        }
        t.a.movaps(x86::xmm0, PartOfLiteral(t, literal, 0));
    } else {
        t.a.movups(x86::xmm1, x86::ptr(x86::rax));
        t.a.movaps(x86::xmm0, FirstBytes(t, literal.size()));
        t.a.pandn(x86::xmm0, x86::xmm1);
        t.a.por(x86::xmm0, PartOfLiteral(t, literal, 0));
    }
    t.a.movups(x86::ptr(x86::rax), x86::xmm0);
}

// The length of the part in ecx; goes on when it has no end.
void FindEnd(Translator& t, x86::Xmm part, const Label& found) {
    t.a.pxor(x86::xmm0, x86::xmm0);
    t.a.pcmpeqb(x86::xmm0, part);
    t.a.pmovmskb(x86::ecx, x86::xmm0);
    t.a.bsf(x86::ecx, x86::ecx);
    t.a.jnz(found);
}

// The target's address in rax, if it has room for the text and its closing zero.
void LoadTarget(Translator& t, int target, int32_t before, const Label& away) {
    SelectInstruction(t, target);
    if (!IsVariable(*t.instruction)) {
        LoadText(t, target, x86::rax, 0, away);
        return;
    }
    x86::Mem place = ReadBase(t, 1, x86::rax);
    place.setSize(8);
    t.a.mov(x86::rax, place);
    t.a.test(x86::rax, x86::rax);
    t.a.jz(away);
    t.a.lea(x86::edx, x86::ptr(x86::rcx, before));
    t.a.cmp(x86::edx, FieldOf(x86::rax, offsetof(ScriptBuffer, size), 4));
    t.a.jge(away);
    t.a.mov(x86::rax, FieldOf(x86::rax, offsetof(ScriptBuffer, bytes), 8));
}

// Writes the part up to the closing zero at ecx, and leaves what stands behind it.
void StoreEnd(Translator& t, x86::Xmm part, int32_t offset) {
    char ones[2 * vectorBytes] = {};
    std::fill_n(ones, vectorBytes, static_cast<char>(255));
    t.a.lea(x86::rdx, AddConstant(t.b, ones, sizeof(ones)));
    t.a.sub(x86::rdx, x86::rcx);
    t.a.movups(x86::xmm0, x86::ptr(x86::rdx, vectorBytes - 1));
    t.a.pand(part, x86::xmm0);
    t.a.movups(x86::xmm1, x86::ptr(x86::rax, offset));
    t.a.pandn(x86::xmm0, x86::xmm1);
    t.a.por(x86::xmm0, part);
    t.a.movups(x86::ptr(x86::rax, offset), x86::xmm0);
}

void CopyText(Translator& t, int target, int source, const Label& away) {
    const Label isShort = t.a.newLabel(), isLonger = t.a.newLabel(), done = t.a.newLabel();
    LoadText(t, source, x86::rax, 0, away);
    t.a.movups(x86::xmm2, x86::ptr(x86::rax));
    FindEnd(t, x86::xmm2, isShort);
    if (HasTwoParts(t, source) && HasTwoParts(t, target)) {
        t.a.movups(x86::xmm1, x86::ptr(x86::rax, vectorBytes));
        FindEnd(t, x86::xmm1, isLonger);
    }
    t.a.jmp(away);

    t.a.bind(isShort);
    LoadTarget(t, target, 0, away);
    StoreEnd(t, x86::xmm2, 0);
    if (HasTwoParts(t, source) && HasTwoParts(t, target)) {
        t.a.jmp(done);
        t.a.bind(isLonger);
        LoadTarget(t, target, vectorBytes, away);
        t.a.movups(x86::ptr(x86::rax), x86::xmm2);
        t.a.movaps(x86::xmm2, x86::xmm1);
        StoreEnd(t, x86::xmm2, vectorBytes);
    }
    t.a.bind(done);
}

} // namespace

bool IsShortTextCall(const Translator& t, int position) {
    const std::vector<ScriptInstruction>& code = t.function.code;
    if (position < 2 || position >= static_cast<int>(code.size()) ||
        static_cast<ScriptOp>(code[position].op) != ScriptOp::CallInt) {
        return false;
    }
    const ScriptInstruction &call = code[position], &first = code[position - 2],
                            &second = code[position - 1];
    const auto& callee = *static_cast<const ScriptFunction*>(call.pointer);
    return callee.textHandler != nullptr && callee.textCount == 2 && call.b == 2 && call.y == 0 &&
           t.plan.loops.isTarget[position] == 0 && t.plan.loops.isTarget[position - 1] == 0 &&
           IsShortText(first) && IsShortText(second) && !IsLiteral(first) && first.a == call.a &&
           second.a == call.a + argumentCells;
}

void TranslateTextCall(Translator& t, const Label& away) {
    const int call = t.position, first = call - 2, second = call - 1;
    const ScriptInstruction& other = t.function.code[second];
    const auto& callee = *static_cast<const ScriptFunction*>(t.instruction->pointer);
    if (callee.textHandler == CompareTwoTexts) {
        if (IsLiteral(other)) {
            CompareWithLiteral(t, first, LiteralBytes(other), away);
        } else {
            CompareTexts(t, first, second, away);
        }
        t.a.setne(x86::al);
        t.a.movzx(x86::eax, x86::al);
        SelectInstruction(t, call);
        return;
    }
    if (IsLiteral(other)) {
        CopyLiteral(t, first, LiteralBytes(other), away);
    } else {
        CopyText(t, first, second, away);
    }
    if (!IsVariable(t.function.code[first])) { // it may be a member that a register holds
        for (const HeldPlace& held : t.plan.regions[t.region].places) {
            LoadHeldPlace(t, held);
        }
    }
    t.a.xor_(x86::eax, x86::eax);
    SelectInstruction(t, call);
}
