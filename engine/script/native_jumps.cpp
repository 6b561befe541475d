// Jumps, loops and switches.

#include <algorithm>

#include "engine/script/arithmetic.h"
#include "engine/script/frames.h"
#include "engine/script/native_translator.h"
#include "engine/script/whole_numbers.h"

using namespace asmjit;

namespace {

int TargetOf(const Translator& t) {
    return t.position + 1 + t.instruction->x;
}

bool IsRound(const Translator& t) {
    return t.instruction->x < 0;
}

// Goes round a loop and looks from time to time whether the run shall end.
void TranslateRound(Translator& t) {
    const Label target = t.labels[TargetOf(t)];
    const Label poll = t.a.newLabel();
    t.a.dec(roundsRegister);
    t.a.jns(target);
    t.a.jmp(poll);

    const RareCode rare(t.b);
    t.a.bind(poll);
    t.a.mov(roundsMemory, roundsRegister);
    SetNext(t, t.origins[TargetOf(t)] + 1);
    CallRarely(t, reinterpret_cast<const void*>(ContinueLoop));
    t.a.mov(roundsRegister, roundsMemory);
    t.a.test(x86::al, x86::al);
    t.a.jnz(target);
    Fail(t);
}

void JumpWhen(Translator& t, x86::CondCode condition) {
    if (IsRound(t)) {
        t.a.j(x86::negateCond(condition), EndOfInstruction(t));
        TranslateRound(t);
    } else {
        t.a.j(condition, JumpLabel(t, TargetOf(t)));
    }
}

x86::CondCode IntCondition(Comparison comparison) {
    switch (comparison) {
        case Comparison::Equal:
            return x86::CondCode::kE;
        case Comparison::NotEqual:
            return x86::CondCode::kNE;
        case Comparison::Less:
            return x86::CondCode::kL;
        case Comparison::LessEqual:
            return x86::CondCode::kLE;
        case Comparison::Greater:
            return x86::CondCode::kG;
        case Comparison::GreaterEqual:
            break;
    }
    return x86::CondCode::kGE;
}

void TranslateComparison(Translator& t) {
    const auto comparison = static_cast<Comparison>(t.decoded.operation);
    const bool isConstant = t.decoded.right.type == CellClass::Constant;
    const bool isEquality = comparison == Comparison::Equal || comparison == Comparison::NotEqual;
    const bool areInts = t.decoded.left.type == CellClass::Int &&
                         (t.decoded.right.type == CellClass::Int ||
                          (isConstant && IsIntConstant(t.instruction->number)));
    x86::CondCode condition = IntCondition(comparison);
    if (t.comparedTexts >= 0 && t.comparedTexts == t.position - 1) {
        // The flags are set.
    } else if (areInts || isEquality) {
        const x86::Gp left = ReadAsInt(t, leftRead, x86::eax);
        if (isConstant) {
            t.a.cmp(left, ToScriptInt(t.instruction->number));
        } else if (t.decoded.right.type == CellClass::Int) {
            t.a.emit(x86::Inst::kIdCmp, left, IntSource(t, rightRead));
        } else {
            t.a.cmp(left, ReadAsInt(t, rightRead, x86::ecx));
        }
    } else if (t.decoded.left.type == CellClass::Whole ||
               t.decoded.right.type == CellClass::Whole) {
        const x86::Gp left = ReadWhole(t, leftRead, x86::rax);
        if (isConstant) {
            t.a.cmp(left, static_cast<int32_t>(t.instruction->number));
        } else {
            t.a.cmp(left, ReadWhole(t, rightRead, x86::rcx));
        }
    } else {
        // Above and above-or-equal are false for NaNs, so the larger side comes first.
        const bool isLess = comparison == Comparison::Less || comparison == Comparison::LessEqual;
        const int larger = isLess ? rightRead : leftRead, smaller = isLess ? leftRead : rightRead;
        if (ComputesInFloats(t)) {
            const x86::Xmm first = ReadFloat(t, larger, x86::xmm0);
            t.a.emit(x86::Inst::kIdUcomiss, first, FloatSource(t, smaller, x86::xmm1));
        } else {
            const x86::Xmm first = ReadNumber(t, larger, x86::xmm0);
            t.a.emit(x86::Inst::kIdUcomisd, first, NumberSource(t, smaller, x86::xmm1));
        }
        condition = comparison == Comparison::Less || comparison == Comparison::Greater
                        ? x86::CondCode::kA
                        : x86::CondCode::kAE;
    }
    JumpWhen(t, t.decoded.when ? condition : x86::negateCond(condition));
}

// The rounds of a short loop that only computes are counted when it ends.
bool TranslateShortLoop(Translator& t) {
    const int number = t.plan.counted.innermost[t.position];
    const bool isHeld = IntResult(t) != x86::eax;
    if (number < 0 || !isHeld || t.plan.counted.loops[number].last != t.position ||
        !t.plan.counted.loops[number].isInnermost) {
        return false;
    }
    t.a.add(IntResult(t), t.instruction->y);
    t.a.cmp(IntResult(t), t.instruction->integer);
    t.a.jl(t.labels[TargetOf(t)]);
    t.a.sub(IntResult(t), t.instruction->y);
    t.a.sub(roundsRegister, t.plan.counted.loops[number].rounds);
    return true;
}

void TranslateCount(Translator& t) {
    if (TranslateShortLoop(t)) {
        return;
    }
    const x86::Gp counter = ReadInt(t, leftRead, x86::ecx);
    t.a.lea(x86::eax, x86::ptr(counter.r64(), t.instruction->y));
    if (t.decoded.op == ScriptOp::CountLoop) {
        t.a.emit(x86::Inst::kIdCmp, x86::eax, IntSource(t, rightRead));
    } else {
        t.a.cmp(x86::eax, t.instruction->integer);
    }
    t.a.jge(EndOfInstruction(t));
    SetInt(t, x86::eax);
    TranslateRound(t);
}

// Halves the cases until one is left.
void TranslateCases(Translator& t, std::span<const std::pair<int32_t, int32_t>> cases,
                    const Label& otherwise) {
    if (cases.size() <= 3) {
        for (const auto& [value, instruction] : cases) {
            t.a.cmp(x86::eax, value);
            t.a.je(JumpLabel(t, instruction));
        }
        t.a.jmp(otherwise);
        return;
    }
    const size_t middle = cases.size() / 2;
    const Label upper = t.a.newLabel();
    t.a.cmp(x86::eax, cases[middle].first);
    t.a.jge(upper);
    TranslateCases(t, cases.first(middle), otherwise);
    t.a.bind(upper);
    TranslateCases(t, cases.subspan(middle), otherwise);
}

void TranslateSwitch(Translator& t) {
    const auto& table = *static_cast<const ScriptJumpTable*>(t.instruction->pointer);
    std::vector<std::pair<int32_t, int32_t>> cases = table.cases;
    // Of equal values the first one counts.
    const auto isSame = [](const auto& a, const auto& b) { return a.first == b.first; };
    cases.erase(std::unique(cases.begin(), cases.end(), isSame), cases.end());
    t.a.emit(x86::Inst::kIdMov, x86::eax, IntSource(t, leftRead));
    TranslateCases(t, cases, JumpLabel(t, table.otherwise));
}

} // namespace

void TranslateJump(Translator& t) {
    switch (t.decoded.op) {
        case ScriptOp::CountLoop:
        case ScriptOp::CountLoopTo:
            TranslateCount(t);
            break;
        case ScriptOp::Switch:
            TranslateSwitch(t);
            break;
        case ScriptOp::Jumps:
            TranslateComparison(t);
            break;
        default:
            if (IsRound(t)) {
                TranslateRound(t);
            } else {
                t.a.jmp(JumpLabel(t, TargetOf(t)));
            }
    }
}
