// Measuring, comparing and copying texts right here, 16 bytes at a time: three times as fast as
// their handlers, which get what is rare, like a text without an end or one that doesn't fit.
//
// The text that is written, or the first of two, has its address in rax and its size in r10d; the
// other one in rdx and r11d.

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "engine/script/call.h"
#include "engine/script/native_translator.h"

using namespace asmjit;

namespace {

constexpr int32_t partBytes = 16;
static_assert(textPadding == partBytes);
constexpr int32_t wordBytes = 8; // of a general register
constexpr int32_t pageBytes = 4096;

enum class TextKind {
    None, // a structure, which handlers take as no text
    Variable,
    Member,
    Literal,
    Parameter, // one of these three
};

struct TextOperand {
    TextKind kind = TextKind::None;
    int position = 0;        // of the instruction that refers to it
    int32_t size = 0;        // of a member or a literal
    bool isDeferred = false; // that instruction does nothing unless the handler is called
};

struct TextRegisters {
    x86::Gp address, size; // none: nobody needs the size
};
constexpr TextRegisters firstText = {x86::rax, x86::r10d}, secondText = {x86::rdx, x86::r11d};

TextOperand FindOperand(const ScriptFunction& function, int call, int argument) {
    const int position = FindReference(function, call, argument);
    if (position < 0) {
        return {};
    }
    const ScriptInstruction& i = function.code[position];
    const auto op = static_cast<ScriptOp>(i.op);
    if (op == ScriptOp::ReferenceLiteral) {
        return {TextKind::Literal, position, i.x, true};
    }
    if (op == ScriptOp::CopyArgument) {
        const bool isText = function.parameters[i.b / argumentCells].kind == ScriptKind::String;
        return {isText ? TextKind::Parameter : TextKind::None, position, 0, isText};
    }
    const bool isVariable = i.tag.place == ScriptTextPlace::Variable;
    if (i.tag.kind != ScriptKind::String || (!isVariable && i.tag.size <= 0)) {
        return {};
    }
    // The address of an element lies where the argument will. It lasts until the call unless other
    // code runs before, which takes its register.
    const int parameterCells = argumentCells * static_cast<int>(function.parameters.size());
    const bool lasts = i.b < parameterCells || i.b == function.dataCell ||
                       i.b == function.globalsCell ||
                       (i.b == i.a && std::none_of(function.code.begin() + position,
                                                   function.code.begin() + call, CallsOtherCode));
    return {isVariable ? TextKind::Variable : TextKind::Member, position, i.tag.size, lasts};
}

// Whether a zero follows the text at the latest behind its bytes.
bool IsEnded(const TextOperand& text) {
    return text.kind == TextKind::Variable || text.kind == TextKind::Literal;
}

// Whether its first 16 bytes are its own, or padding.
bool HasWholePart(const TextOperand& text) {
    return text.kind == TextKind::Variable ||
           (text.kind == TextKind::Member && text.size >= partBytes);
}

// The registers without the size, where a zero ends the text.
TextRegisters AddressOf(const TextOperand& text, TextRegisters registers) {
    return IsEnded(text) ? TextRegisters{registers.address, {}} : registers;
}

// Up to its first zero.
std::string_view LiteralOf(const Translator& t, const TextOperand& text) {
    return static_cast<const char*>(t.function.code[text.position].pointer);
}

bool IsShortLiteral(const Translator& t, const TextOperand& text) {
    return text.kind == TextKind::Literal && LiteralOf(t, text).size() < partBytes;
}

bool IsKnown(const Translator& t, const TextOperand& text, size_t longest) {
    return text.kind == TextKind::Literal && LiteralOf(t, text).size() <= longest;
}

// The first eight bytes, with zeros behind those that there are.
uint64_t WordOf(std::string_view bytes) {
    uint64_t word = 0;
    std::memcpy(&word, bytes.data(), std::min(bytes.size(), sizeof(word)));
    return word;
}

// With zeros behind the bytes.
x86::Mem PartConstant(Translator& t, std::string_view bytes) {
    char part[partBytes] = {};
    bytes.copy(part, partBytes);
    return AddConstant(t.b, part, partBytes);
}

// ---- Where texts lie

x86::Mem TagOfParameter(const Translator& t, const TextOperand& text, size_t field, uint32_t size) {
    return CellMemory(t.function.code[text.position].b + 1, size)
        .cloneAdjusted(static_cast<int64_t>(field));
}

x86::Mem PlaceOfParameter(const Translator& t, const TextOperand& text) {
    return TagOfParameter(t, text, offsetof(ScriptTag, place), 1);
}

// What a reference points at. The register may become its base.
x86::Mem ReadReference(Translator& t, const TextOperand& text, x86::Gp scratch) {
    if (!text.isDeferred) {
        t.a.mov(scratch, CellMemory(t.function.code[text.position].a, 8));
        return x86::qword_ptr(scratch);
    }
    const int call = t.position;
    SelectInstruction(t, text.position);
    const x86::Mem place = ReadBase(t, 1, scratch);
    SelectInstruction(t, call);
    return place.cloneResized(8);
}

void LoadVariable(Translator& t, const x86::Mem& cell, TextRegisters to, const Label& missing) {
    t.a.mov(to.address, cell);
    t.a.test(to.address, to.address);
    t.a.jz(missing);
    if (to.size.isValid()) {
        t.a.mov(to.size, x86::dword_ptr(to.address, offsetof(ScriptBuffer, size)));
    }
    t.a.mov(to.address, x86::qword_ptr(to.address, offsetof(ScriptBuffer, bytes)));
}

// Bytes without padding are read beyond their end, too, which is safe within a page of memory. A
// parameter that points nowhere also goes away here.
void CheckPage(Translator& t, TextRegisters text, const Label& away) {
    t.a.lea(x86::ecx, x86::ptr(text.address, text.size.r64(), 0, -1));
    t.a.and_(x86::ecx, pageBytes - 1);
    t.a.cmp(x86::ecx, pageBytes - partBytes);
    t.a.jae(away);
}

// Afterwards the first part can be read, and each that begins inside of the text. Uses ecx.
void LoadText(Translator& t, const TextOperand& text, TextRegisters to, const Label& missing,
              const Label& away) {
    const ScriptInstruction& reference = t.function.code[text.position];
    if (text.kind == TextKind::Variable) {
        LoadVariable(t, ReadReference(t, text, to.address), to, missing);
    } else if (text.kind == TextKind::Literal) {
        t.a.mov(to.address, reinterpret_cast<uint64_t>(reference.pointer));
        if (to.size.isValid()) {
            t.a.mov(to.size, text.size);
        }
    } else if (text.kind == TextKind::Member) {
        t.a.lea(to.address, ReadReference(t, text, to.address));
        t.a.mov(to.size, text.size);
        if (text.size % partBytes != 0) {
            CheckPage(t, to, away);
        }
    } else {
        const Label isVariable = t.a.newLabel(), done = t.a.newLabel();
        t.a.mov(to.address, CellMemory(reference.b, 8));
        t.a.cmp(PlaceOfParameter(t, text), static_cast<int>(ScriptTextPlace::Variable));
        t.a.je(isVariable);
        t.a.mov(to.size, TagOfParameter(t, text, offsetof(ScriptTag, size), 4));
        CheckPage(t, to, away);
        t.a.jmp(done);
        t.a.bind(isVariable);
        LoadVariable(t, x86::qword_ptr(to.address), to, missing);
        t.a.bind(done);
    }
}

// A variable without a text counts as an empty one.
void LoadTextOrEmpty(Translator& t, const TextOperand& text, TextRegisters to, const Label& away) {
    if (text.kind != TextKind::Variable && text.kind != TextKind::Parameter) {
        LoadText(t, text, to, away, away);
        return;
    }
    const Label missing = t.a.newLabel(), loaded = t.a.newLabel();
    LoadText(t, text, to, missing, away);
    t.a.bind(loaded);
    const RareCode rare(t.b);
    t.a.bind(missing);
    t.a.lea(to.address, PartConstant(t, ""));
    if (to.size.isValid()) {
        t.a.mov(to.size, 1);
    }
    t.a.jmp(loaded);
}

// ---- Where they end

enum class Search {
    End,        // of the second text
    Difference, // between both, or their end
};

// Puts the position into ecx. With a limit, it goes away unless that is less than r10d; without
// one there must be an end. Uses r11.
void SearchText(Translator& t, Search search, const Label* awayAtLimit) {
    // A bit in ecx for each byte of the part that is one.
    const auto searchPart = [&](const x86::Mem& part, const x86::Mem& other) {
        t.a.movups(x86::xmm0, part);
        if (search == Search::Difference) {
            t.a.movups(x86::xmm1, other);
            t.a.pcmpeqb(x86::xmm1, x86::xmm0);
            t.a.pminub(x86::xmm0, x86::xmm1); // 0 where they differ or end
        }
        t.a.pcmpeqb(x86::xmm0, x86::xmm2);
        t.a.pmovmskb(x86::ecx, x86::xmm0);
        t.a.test(x86::ecx, x86::ecx);
    };
    const Label isLong = t.a.newLabel(), next = t.a.newLabel(), found = t.a.newLabel();
    t.a.pxor(x86::xmm2, x86::xmm2);
    searchPart(x86::ptr(x86::rdx), x86::ptr(x86::rax));
    t.a.jz(isLong);
    t.a.tzcnt(x86::ecx, x86::ecx); // older processors take it for bsf, with the same result
    t.a.bind(found);
    if (awayAtLimit != nullptr) {
        t.a.cmp(x86::ecx, x86::r10d);
        t.a.jae(*awayAtLimit);
    }

    const RareCode rare(t.b);
    t.a.bind(isLong);
    t.a.xor_(x86::r11d, x86::r11d);
    t.a.bind(next);
    t.a.add(x86::r11d, partBytes);
    if (awayAtLimit != nullptr) {
        t.a.cmp(x86::r11d, x86::r10d);
        t.a.jae(*awayAtLimit);
    }
    searchPart(x86::ptr(x86::rdx, x86::r11), x86::ptr(x86::rax, x86::r11));
    t.a.jz(next);
    t.a.tzcnt(x86::ecx, x86::ecx);
    t.a.add(x86::ecx, x86::r11d);
    t.a.jmp(found);
}

void TakeLowerSize(Translator& t) {
    t.a.cmp(x86::r11d, x86::r10d);
    t.a.cmovb(x86::r10d, x86::r11d);
}

// ---- The functions; their results come in eax

void MeasureText(Translator& t, const TextOperand& text, const Label& away) {
    if (text.kind == TextKind::Literal) {
        t.a.mov(x86::eax, static_cast<int32_t>(LiteralOf(t, text).size()));
        return;
    }
    LoadTextOrEmpty(t, text, AddressOf(text, {x86::rdx, x86::r10d}), away);
    SearchText(t, Search::End, IsEnded(text) ? nullptr : &away);
    t.a.mov(x86::eax, x86::ecx);
}

void LookForText(Translator& t, const TextOperand& text, const Label& away) {
    const Label done = t.a.newLabel();
    LoadText(t, text, firstText, done, away); // a missing one leaves 0
    t.a.mov(x86::eax, 1);
    t.a.bind(done);
}

// Whether the bytes of a literal of this length, and its zero, are there in each text of that kind.
bool HasRoomFor(const TextOperand& text, int32_t length) {
    return IsEnded(text) || text.size > length;
}

// The functions from here on leave the processor's zero flag set when the texts are the same.

void CompareWithWord(Translator& t, const TextOperand& text, std::string_view literal,
                     const Label& away) {
    if (text.kind == TextKind::Member && text.size >= wordBytes) {
        t.a.mov(x86::rax, ReadReference(t, text, x86::rax));
    } else {
        LoadTextOrEmpty(t, text, AddressOf(text, firstText), away);
        t.a.mov(x86::rax, x86::qword_ptr(x86::rax));
    }
    t.a.mov(x86::rcx, WordOf(literal));
    t.a.xor_(x86::rax, x86::rcx);
    if (const auto unused = wordBytes - 1 - static_cast<int32_t>(literal.size()); unused > 0) {
        t.a.shl(x86::rax, 8 * unused);
    }
}

constexpr size_t longestInParts = 63;

void CompareWithParts(Translator& t, const TextOperand& text, std::string_view literal,
                      const Label& away) {
    const Label done = t.a.newLabel();
    LoadTextOrEmpty(t, text, AddressOf(text, firstText), away);
    for (size_t start = 0; start <= literal.size(); start += partBytes) {
        const std::string_view part = literal.substr(start, partBytes);
        t.a.movups(x86::xmm0, x86::ptr(x86::rax, static_cast<int32_t>(start)));
        t.a.pcmpeqb(x86::xmm0, PartConstant(t, part));
        t.a.pmovmskb(x86::ecx, x86::xmm0);
        t.a.xor_(x86::ecx, 0xFFFF);
        if (part.size() == partBytes) {
            t.a.jnz(done);
        } else {
            t.a.test(x86::ecx, (2 << part.size()) - 1);
        }
    }
    t.a.bind(done);
}

void CompareWithShortLiteral(Translator& t, const TextOperand& text, std::string_view literal,
                             const Label& away) {
    const auto length = static_cast<int32_t>(literal.size());
    LoadTextOrEmpty(t, text, firstText, away);
    t.a.movups(x86::xmm0, x86::ptr(x86::rax));
    t.a.pcmpeqb(x86::xmm0, PartConstant(t, literal));
    t.a.pmovmskb(x86::ecx, x86::xmm0);
    t.a.not_(x86::ecx);
    // The text's bytes may end before the zero.
    const Label done = t.a.newLabel();
    t.a.test(x86::ecx, (1 << length) - 1);
    t.a.jnz(done);
    t.a.cmp(x86::r10d, length);
    t.a.jbe(away);
    t.a.test(x86::ecx, 1 << length);
    t.a.bind(done);
}

void CompareAnyTexts(Translator& t, const TextOperand& first, const TextOperand& second,
                     const Label& away) {
    if (IsEnded(first) && IsEnded(second)) {
        LoadTextOrEmpty(t, first, AddressOf(first, firstText), away);
        LoadTextOrEmpty(t, second, AddressOf(second, secondText), away);
        SearchText(t, Search::Difference, nullptr);
    } else {
        LoadTextOrEmpty(t, first, firstText, away);
        LoadTextOrEmpty(t, second, secondText, away);
        TakeLowerSize(t);
        SearchText(t, Search::Difference, &away);
    }
    t.a.movzx(x86::eax, x86::byte_ptr(x86::rax, x86::rcx));
    t.a.cmp(x86::al, x86::byte_ptr(x86::rdx, x86::rcx));
}

void CompareWithLiteral(Translator& t, const TextOperand& text, std::string_view literal,
                        const Label& away) {
    if (!HasRoomFor(text, static_cast<int32_t>(literal.size()))) {
        CompareWithShortLiteral(t, text, literal, away);
    } else if (literal.size() < wordBytes) {
        CompareWithWord(t, text, literal, away);
    } else {
        CompareWithParts(t, text, literal, away);
    }
}

void CompareTexts(Translator& t, const TextOperand& first, const TextOperand& second,
                  const Label& away) {
    const auto isQuick = [&](const TextOperand& text, const TextOperand& literal) {
        return IsShortLiteral(t, literal) ||
               (IsKnown(t, literal, longestInParts) &&
                HasRoomFor(text, static_cast<int32_t>(LiteralOf(t, literal).size())));
    };
    if (first.kind == TextKind::Literal && second.kind == TextKind::Literal) {
        t.a.mov(x86::eax, LiteralOf(t, first) == LiteralOf(t, second) ? 0 : 1);
        t.a.test(x86::eax, x86::eax);
        return;
    }
    if (isQuick(first, second)) {
        CompareWithLiteral(t, first, LiteralOf(t, second), away);
    } else if (isQuick(second, first)) {
        CompareWithLiteral(t, second, LiteralOf(t, first), away);
    } else {
        CompareAnyTexts(t, first, second, away);
    }
}

// Of the bytes at rdx up to the one at ecx, which is 16 or more, copies all parts but the last to
// rax. Afterwards these three registers say what is left.
void EmitCopyParts(x86::Assembler& a) {
    const Label next = a.newLabel();
    a.bind(next);
    a.movups(x86::xmm0, x86::ptr(x86::rdx));
    a.movups(x86::ptr(x86::rax), x86::xmm0);
    a.add(x86::rdx, partBytes);
    a.add(x86::rax, partBytes);
    a.sub(x86::ecx, partBytes);
    a.cmp(x86::ecx, partBytes);
    a.jae(next);
    a.ret();
}

// Copies the last part likewise, and writes nothing behind it.
void EmitCopyRest(x86::Assembler& a) {
    // The first and the last so many bytes, of up to twice as many.
    const auto copyEnds = [&](int32_t bytes, x86::Gp first, x86::Gp last) {
        a.mov(first, x86::ptr(x86::rdx));
        a.mov(last, x86::ptr(x86::rdx, x86::rcx, 0, 1 - bytes));
        a.mov(x86::ptr(x86::rax), first);
        a.mov(x86::ptr(x86::rax, x86::rcx, 0, 1 - bytes), last);
        a.ret();
    };
    const Label overTwo = a.newLabel(), overFour = a.newLabel(), overEight = a.newLabel();
    a.cmp(x86::ecx, 8);
    a.jae(overEight);
    a.cmp(x86::ecx, 4);
    a.jae(overFour);
    a.cmp(x86::ecx, 2);
    a.jae(overTwo);
    copyEnds(1, x86::r10b, x86::r11b);
    a.bind(overTwo);
    copyEnds(2, x86::r10w, x86::r11w);
    a.bind(overFour);
    copyEnds(4, x86::r10d, x86::r11d);
    a.bind(overEight);
    copyEnds(8, x86::r10, x86::r11);
}

// Writes the bytes where xmm0 has ones; the others are zeros. It stores the whole part, so that the
// processor can hand it on to the next read.
void BlendPart(Translator& t, const Operand& bytes) {
    t.a.movups(x86::xmm1, x86::ptr(x86::rax));
    t.a.pandn(x86::xmm0, x86::xmm1);
    t.a.emit(x86::Inst::kIdPor, x86::xmm0, bytes);
    t.a.movups(x86::ptr(x86::rax), x86::xmm0);
}

// Members of 8 to 15 bytes are read and written as words when the text is that short. What was
// written in pieces would have to be waited for.
bool HasWholeWord(const TextOperand& text) {
    return text.kind == TextKind::Member && text.size >= wordBytes && text.size < partBytes;
}

void CopyWord(Translator& t, const TextOperand& target, std::string_view literal) {
    const x86::Mem place = ReadReference(t, target, x86::rax);
    t.a.mov(x86::rdx, WordOf(literal));
    if (literal.size() + 1 < wordBytes) {
        const auto bits = 8 * static_cast<int32_t>(literal.size() + 1);
        t.a.mov(x86::rcx, place);
        t.a.shr(x86::rcx, bits);
        t.a.shl(x86::rcx, bits);
        t.a.or_(x86::rdx, x86::rcx);
    }
    t.a.mov(place, x86::rdx);
}

// The same for the text at rdx, whose zero is its byte ecx.
void CopyAnyWord(Translator& t) {
    t.a.mov(x86::rdx, x86::qword_ptr(x86::rdx));
    t.a.shl(x86::ecx, 3);
    t.a.mov(x86::r10, -1);
    t.a.shl(x86::r10, x86::cl);
    t.a.shl(x86::r10, 8); // ones for the bytes behind the zero
    t.a.mov(x86::r11, x86::qword_ptr(x86::rax));
    t.a.and_(x86::r11, x86::r10);
    t.a.not_(x86::r10);
    t.a.and_(x86::rdx, x86::r10);
    t.a.or_(x86::rdx, x86::r11);
    t.a.mov(x86::qword_ptr(x86::rax), x86::rdx);
}

void CopyLiteral(Translator& t, const TextOperand& target, const TextOperand& source,
                 const Label& away) {
    const std::string_view literal = LiteralOf(t, source);
    t.a.cmp(x86::r10d, static_cast<int32_t>(literal.size()));
    t.a.jbe(away);
    if (IsShortLiteral(t, source) && HasWholePart(target)) {
        t.a.movaps(x86::xmm0, PartConstant(t, std::string(literal.size() + 1, '\xff')));
        BlendPart(t, PartConstant(t, literal));
        return;
    }
    t.a.mov(x86::rdx, reinterpret_cast<uint64_t>(literal.data()));
    t.a.mov(x86::ecx, static_cast<int32_t>(literal.size()));
    if (!IsShortLiteral(t, source)) {
        t.a.call(t.b.copyTextParts);
    }
    t.a.call(t.b.copyTextRest);
}

void CopyAnyText(Translator& t, const TextOperand& target, const TextOperand& source,
                 const Label& away) {
    const Label isLong = t.a.newLabel(), lastPart = t.a.newLabel(), done = t.a.newLabel();
    LoadText(t, source, secondText, away, away);
    if (IsEnded(source)) {
        SearchText(t, Search::End, nullptr);
        t.a.cmp(x86::ecx, x86::r10d);
        t.a.jae(away);
    } else {
        TakeLowerSize(t);
        SearchText(t, Search::End, &away);
    }
    t.a.cmp(x86::ecx, partBytes);
    t.a.jae(isLong);
    t.a.bind(lastPart);
    if (HasWholePart(target)) {
        char ones[2 * partBytes] = {};
        std::fill_n(ones, partBytes, '\xff');
        t.a.movups(x86::xmm2, x86::ptr(x86::rdx));
        t.a.lea(x86::rdx, AddConstant(t.b, ones, sizeof(ones)));
        t.a.sub(x86::rdx, x86::rcx);
        t.a.movups(x86::xmm0, x86::ptr(x86::rdx, partBytes - 1));
        t.a.pand(x86::xmm2, x86::xmm0);
        BlendPart(t, x86::xmm2);
    } else if (HasWholeWord(target)) {
        const Label isLonger = t.a.newLabel();
        t.a.cmp(x86::ecx, wordBytes);
        t.a.jae(isLonger);
        CopyAnyWord(t);
        const RareCode rare(t.b);
        t.a.bind(isLonger);
        t.a.call(t.b.copyTextRest);
        t.a.jmp(done);
    } else {
        t.a.call(t.b.copyTextRest);
    }
    t.a.bind(done);

    const RareCode rare(t.b);
    t.a.bind(isLong);
    if (target.kind != TextKind::Variable && source.kind != TextKind::Variable) {
        // They overlap when they lie no further apart than the length.
        t.a.lea(x86::r10, x86::ptr(x86::rax, x86::rcx));
        t.a.sub(x86::r10, x86::rdx);
        t.a.lea(x86::r11, x86::ptr(x86::rcx, x86::rcx));
        t.a.cmp(x86::r10, x86::r11);
        t.a.jbe(away);
    }
    t.a.call(t.b.copyTextParts);
    if (target.kind == TextKind::Member && target.size % partBytes != 0) {
        t.a.call(t.b.copyTextRest);
        t.a.jmp(done);
    } else {
        t.a.jmp(lastPart);
    }
}

void CopyText(Translator& t, const TextOperand& target, const TextOperand& source,
              const Label& away) {
    if (target.kind == TextKind::Literal) {
        t.a.jmp(away);
        return;
    }
    if (target.kind == TextKind::Parameter) {
        t.a.cmp(PlaceOfParameter(t, target), static_cast<int>(ScriptTextPlace::Literal));
        t.a.je(away);
    }
    if (HasWholeWord(target) && IsKnown(t, source, wordBytes - 1)) {
        CopyWord(t, target, LiteralOf(t, source));
        return;
    }
    if (target.kind == TextKind::Member) { // none of its parts is read beyond its end
        t.a.lea(x86::rax, ReadReference(t, target, x86::rax));
        t.a.mov(x86::r10d, target.size);
    } else {
        LoadText(t, target, firstText, away, away);
    }
    if (source.kind == TextKind::Literal) {
        CopyLiteral(t, target, source, away);
    } else {
        CopyAnyText(t, target, source, away);
    }
}

// Whether nobody reads the cell behind the instruction before it is written again.
bool IsLost(const Translator& t, int cell, int position) {
    constexpr int mostInstructions = 50; // that are looked at
    const int count = static_cast<int>(t.function.code.size());
    const int firstTemporary = argumentCells * static_cast<int>(t.function.parameters.size()) +
                               static_cast<int>(t.function.initialCells.size());
    if (cell < firstTemporary) {
        return false;
    }
    const auto holds = [&](const CellRange& range) {
        return cell >= range.first && cell < range.first + range.count;
    };
    for (int i = position + 1; i < std::min(count, position + mostInstructions); i++) {
        const DecodedInstruction& d = t.plan.instructions[i];
        if (holds(d.memoryRead) ||
            std::ranges::any_of(ReadsOf(d), [&](const CellRead& r) { return r.cell == cell; })) {
            return false;
        }
        if (holds(d.memoryWritten) || d.result.cell == cell || d.address == cell) {
            return true;
        }
    }
    return position + mostInstructions >= count;
}

// Whether the next instruction jumps when the texts are the same, or when not, and nobody else
// wants to know.
bool IsForJump(const Translator& t) {
    const int next = t.position + 1;
    const DecodedOperand& result = t.decoded.result;
    const DecodedInstruction& jump = t.plan.instructions[next];
    return result.type == CellClass::Int && t.instruction->x == 0 && jump.op == ScriptOp::Jumps &&
           jump.operation <= static_cast<int>(Comparison::NotEqual) &&
           jump.left.type == CellClass::Int && jump.left.cell == result.cell &&
           jump.right.type == CellClass::Constant && t.function.code[next].number == 0 &&
           t.plan.loops.isTarget[next] == 0 && t.plan.loops.regions[next] == t.region &&
           IsLost(t, result.cell, next);
}

int32_t CallTextHandler(ScriptContext& context, const ScriptInstruction& i) {
    const auto& callee = *static_cast<const ScriptFunction*>(i.pointer);
    ScriptCall call = {context, context.session, callee, context.frame->cells + i.a, i.b, 0};
    return callee.intHandler(call);
}

} // namespace

void EmitTextRoutines(NativeBuilder& b) {
    b.a.align(AlignMode::kCode, 32); // so that the loop lies in one piece of code
    b.a.bind(b.copyTextParts);
    EmitCopyParts(b.a);
    b.a.bind(b.copyTextRest);
    EmitCopyRest(b.a);
}

std::vector<bool> FindDeferredReferences(const ScriptFunction& function) {
    std::vector<bool> isDeferred(function.code.size());
    for (int call = 0; call < static_cast<int>(function.code.size()); call++) {
        if (TextOperationOf(function.code[call]) == TextOperation::None) {
            continue;
        }
        for (int argument = 0; argument < function.code[call].b; argument++) {
            if (const TextOperand text = FindOperand(function, call, argument); text.isDeferred) {
                isDeferred[text.position] = true;
            }
        }
    }
    return isDeferred;
}

bool TranslateTextCall(Translator& t) {
    const int call = t.position;
    const TextOperation operation = TextOperationOf(*t.instruction);
    const bool isForJump = operation == TextOperation::Compare && IsForJump(t);
    const bool isLost = isForJump || IsLost(t, t.decoded.result.cell, call);
    const TextOperand first = FindOperand(t.function, call, 0),
                      last = FindOperand(t.function, call, t.instruction->b - 1);
    const Label away = t.a.newLabel(), done = t.a.newLabel();
    if (first.kind == TextKind::None || last.kind == TextKind::None) {
        t.a.jmp(away);
    } else if (operation == TextOperation::Measure) {
        MeasureText(t, first, away);
    } else if (operation == TextOperation::LookFor) {
        LookForText(t, first, away);
    } else if (operation == TextOperation::Compare) {
        CompareTexts(t, first, last, away);
        if (!isForJump) {
            t.a.setne(x86::al);
            t.a.movzx(x86::eax, x86::al);
        }
    } else {
        CopyText(t, first, last, away);
    }
    t.a.bind(done);
    t.comparedTexts = isForJump ? call : -1;
    if (operation == TextOperation::Copy) {
        if (first.kind != TextKind::Variable) {
            // It may be written over members that registers hold.
            for (const HeldPlace& held : t.plan.regions[t.region].places) {
                LoadHeldPlace(t, held);
            }
        }
        if (!isLost) {
            t.a.xor_(x86::eax, x86::eax);
        }
    }

    const RareCode rare(t.b);
    t.a.bind(away);
    for (int argument = 0; argument < t.function.code[call].b; argument++) {
        if (const TextOperand& text = argument == 0 ? first : last; text.isDeferred) {
            SelectInstruction(t, text.position);
            TranslateReference(t);
        }
    }
    SelectInstruction(t, call);
    CallRarely(t, reinterpret_cast<const void*>(CallTextHandler));
    if (isForJump) {
        t.a.test(x86::eax, x86::eax);
    }
    t.a.jmp(done);
    return !isLost;
}
