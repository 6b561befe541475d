// The jumps of a function and the registers of its loops.

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "engine/script/arithmetic.h"
#include "engine/script/frames.h"
#include "engine/script/native_translator.h"
#include "engine/script/whole_numbers.h"

using namespace asmjit;

namespace {

bool IsInLoop(const Translator& t) {
    return t.plan.regions[t.region].isLoop;
}

// ---- Regions

void StoreHeld(Translator& t, const HeldCell& held) {
    const x86::Xmm vector = x86::xmm(held.number);
    switch (held.type) {
        case CellClass::Int:
            t.a.mov(CellMemory(held.cell, 4), x86::gpd(held.number));
            break;
        case CellClass::Float:
            if (held.isWidened) {
                t.a.movapd(x86::xmm1, vector);
                t.a.cvtsd2ss(x86::xmm1, x86::xmm1);
            }
            t.a.movss(CellMemory(held.cell, 4), held.isWidened ? x86::xmm1 : vector);
            break;
        case CellClass::Number:
            t.a.movsd(CellMemory(held.cell, 8), vector);
            break;
        default:
            t.a.mov(CellMemory(held.cell, 8), x86::gpq(held.number));
    }
}

void LoadHeld(Translator& t, const HeldCell& held) {
    const x86::Xmm vector = x86::xmm(held.number);
    switch (held.type) {
        case CellClass::Int:
            t.a.mov(x86::gpd(held.number), CellMemory(held.cell, 4));
            break;
        case CellClass::Float:
            t.a.movss(vector, CellMemory(held.cell, 4));
            if (held.isWidened) {
                t.a.cvtss2sd(vector, vector);
            }
            break;
        case CellClass::Number:
            t.a.movsd(vector, CellMemory(held.cell, 8));
            break;
        default:
            t.a.mov(x86::gpq(held.number), CellMemory(held.cell, 8));
    }
}

void StoreRegion(Translator& t, const CodeRegion& region) {
    for (const HeldCell& held : region.held) {
        if (held.isVariable && held.isWritten) {
            StoreHeld(t, held);
        }
    }
    if (region.isLoop) {
        t.a.mov(roundsMemory, roundsRegister);
    }
}

void LoadRegion(Translator& t, const CodeRegion& region, Kept kept) {
    for (const HeldCell& held : region.held) {
        const bool isVector = held.type == CellClass::Float || held.type == CellClass::Number;
        const bool isSaved = !isVector && held.number >= x86::Gp::kIdR12;
        const bool isKept =
            isSaved && (kept == Kept::SavedRegisters ||
                        (kept == Kept::Addresses && held.type == CellClass::Address));
        if (held.isVariable && !isKept) {
            LoadHeld(t, held);
        }
    }
    for (const HeldPlace& held : region.places) {
        LoadHeldPlace(t, held);
    }
    if (region.isLoop) {
        t.a.mov(roundsRegister, roundsMemory);
    }
}

void EnterRegion(Translator& t, int region) {
    const auto set = [&](bool isHeld) {
        for (const HeldCell& held : t.plan.regions[t.region].held) {
            t.registers[held.cell * cellClasses + static_cast<int>(held.type)] =
                !isHeld          ? int8_t{-1}
                : held.isWidened ? static_cast<int8_t>(held.number + widened)
                                 : static_cast<int8_t>(held.number);
        }
    };
    set(false);
    t.region = region;
    set(true);
}

// ---- Jumps

int TargetOf(const Translator& t) {
    return t.position + 1 + t.instruction->x;
}

// What to jump to for an instruction: where it begins, or a place that changes the registers first.
Label JumpLabel(Translator& t, int target) {
    const int region = t.plan.regionOf[target];
    if (region == t.region) {
        return t.labels[target];
    }
    const RareCode rare(t.b);
    const Label change = t.a.newLabel();
    t.a.bind(change);
    StoreRegion(t, t.plan.regions[t.region]);
    LoadRegion(t, t.plan.regions[region], Kept::None);
    t.a.jmp(t.labels[target]);
    return change;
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
    if (areInts || isEquality) {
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
        const x86::Xmm left = ReadNumber(t, leftRead, x86::xmm0);
        const x86::Xmm right = ReadNumber(t, rightRead, x86::xmm1);
        const bool isLess = comparison == Comparison::Less || comparison == Comparison::LessEqual;
        t.a.ucomisd(isLess ? right : left, isLess ? left : right);
        condition = comparison == Comparison::Less || comparison == Comparison::Greater
                        ? x86::CondCode::kA
                        : x86::CondCode::kAE;
    }
    JumpWhen(t, t.decoded.when ? condition : x86::negateCond(condition));
}

void TranslateCount(Translator& t) {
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

void TranslateReturn(Translator& t) {
    LoadNumber(t, leftRead, x86::xmm0);
    if (IsInLoop(t)) {
        t.a.mov(roundsMemory, roundsRegister);
    }
    LeaveFrame(t);
}

// Structures are computed in the lower vector registers.
RegisterPool PoolFor(const NativeBuilder& b, const ScriptFunction& function) {
    const bool hasStructures =
        std::any_of(function.code.begin(), function.code.end(), [](const ScriptInstruction& i) {
            const auto op = static_cast<ScriptOp>(i.op);
            return (op >= ScriptOp::Dot2 && op <= ScriptOp::CopyWords) ||
                   op >= ScriptOp::Elementwise;
        });
    RegisterPool pool = {
        {x86::Gp::kIdR12, x86::Gp::kIdR13, x86::Gp::kIdR14, x86::Gp::kIdSi, x86::Gp::kIdDi,
         x86::Gp::kIdR8, x86::Gp::kIdR9, x86::Gp::kIdR10, x86::Gp::kIdR11},
        {},
        b.sharedGlobals};
    for (int number = 15; number >= (hasStructures ? 9 : 3); number--) {
        pool.vector.push_back(static_cast<uint8_t>(number));
    }
    return pool;
}

void TranslateInstruction(Translator& t) {
    switch (t.decoded.op) {
        case ScriptOp::Jump:
        case ScriptOp::Loop:
            if (IsRound(t)) {
                TranslateRound(t);
            } else {
                t.a.jmp(JumpLabel(t, TargetOf(t)));
            }
            break;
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
        case ScriptOp::ReturnInt:
        case ScriptOp::ReturnFloat:
        case ScriptOp::ReturnNumber:
        case ScriptOp::ReturnConstant:
            TranslateReturn(t);
            break;
        case ScriptOp::CallScript:
        case ScriptOp::StartParallel:
        case ScriptOp::CallInt:
        case ScriptOp::CallIntToFloat:
        case ScriptOp::CallFloat:
        case ScriptOp::CallFloatToInt:
        case ScriptOp::CheckError:
        case ScriptOp::OwnText:
            TranslateCall(t);
            break;
        case ScriptOp::CopyArgument:
        case ScriptOp::Reference:
        case ScriptOp::ReferenceLiteral:
            TranslateReference(t);
            break;
        case ScriptOp::LoadInt:
        case ScriptOp::LoadFloat:
        case ScriptOp::LoadNamedInt:
        case ScriptOp::LoadNamedFloat:
        case ScriptOp::LoadIntElement:
        case ScriptOp::LoadFloatElement:
        case ScriptOp::LoadByteElement:
            TranslateLoad(t);
            break;
        case ScriptOp::LoadTextByte:
        case ScriptOp::StoreTextByte:
        case ScriptOp::LoadArgumentByte:
        case ScriptOp::StoreArgumentByte:
            TranslateTextByte(t);
            break;
        case ScriptOp::IndexAddress:
        case ScriptOp::IndexArgument:
            TranslateIndex(t);
            break;
        case ScriptOp::MathInt:
        case ScriptOp::MathFloat:
        case ScriptOp::MathNumber:
            TranslateMath(t);
            break;
        case ScriptOp::Moves:
            TranslateMove(t);
            break;
        case ScriptOp::Stores:
        case ScriptOp::NamedStores:
        case ScriptOp::ElementStores:
            TranslateStore(t);
            break;
        case ScriptOp::IntArithmetics:
            TranslateIntArithmetic(t);
            break;
        case ScriptOp::Arithmetics:
            TranslateArithmetic(t);
            break;
        default:
            TranslateStructure(t);
    }
}

// Whether the next instruction is only reached by jumps.
bool EndsPath(const DecodedInstruction& d) {
    return d.op == ScriptOp::Jump || d.op == ScriptOp::Loop || d.op == ScriptOp::Switch ||
           (d.op >= ScriptOp::ReturnInt && d.op <= ScriptOp::ReturnConstant);
}

} // namespace

void StoreVariables(Translator& t) {
    StoreRegion(t, t.plan.regions[t.region]);
}

void LoadVariables(Translator& t, Kept kept) {
    LoadRegion(t, t.plan.regions[t.region], kept);
}

Label EndOfInstruction(Translator& t) {
    if (!t.end.isValid()) {
        t.end = t.a.newLabel();
    }
    return t.end;
}

void CallRarely(Translator& t, const void* function) {
    t.a.mov(x86::rdx, reinterpret_cast<uint64_t>(t.instruction));
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(function));
    t.a.call(t.b.callKeepingRegisters);
}

void Fail(Translator& t) {
    if (IsInLoop(t)) {
        t.a.mov(roundsMemory, roundsRegister);
    }
    t.a.mov(x86::rdx, reinterpret_cast<uint64_t>(t.instruction + 1));
    t.a.jmp(t.fail);
}

void TranslateFunction(NativeBuilder& b, const ScriptFunction& function, const Label& entry) {
    const RegisterPlan plan = PlanRegisters(function, PoolFor(b, function));
    Translator t = {b, b.a, function, plan};
    t.fail = t.a.newLabel();
    t.registers.assign(static_cast<size_t>(function.frameCells + argumentCells) * cellClasses, -1);
    t.labels.resize(function.code.size());
    for (size_t k = 0; k < t.labels.size(); k++) {
        if (plan.isTarget[k] != 0) {
            t.labels[k] = t.a.newLabel();
        }
    }
    t.a.bind(entry);
    EnterFrame(t);
    EnterRegion(t, plan.regionOf.front());
    LoadVariables(t, Kept::None);

    for (size_t k = 0; k < function.code.size(); k++) {
        if (plan.regionOf[k] != t.region) {
            const bool isReached = !EndsPath(t.decoded);
            if (isReached) {
                StoreVariables(t);
            }
            EnterRegion(t, plan.regionOf[k]);
            if (isReached) {
                LoadVariables(t, Kept::None);
            }
        }
        if (t.labels[k].isValid()) {
            t.a.bind(t.labels[k]);
            t.vectors.clear();
        }
        t.position = static_cast<int>(k);
        t.instruction = &function.code[k];
        t.decoded = plan.instructions[k];
        t.reads = ReadsOf(t.decoded);
        t.end = {};
        TranslateInstruction(t);
        if (t.decoded.width == 0) { // vectors do it themselves
            FollowChanges(t);
        }
        if (t.end.isValid()) {
            t.a.bind(t.end);
        }
    }

    const RareCode rare(b);
    t.a.bind(t.fail);
    t.a.mov(x86::rdi, runRegister);
    t.a.mov(x86::rsi, x86::rdx);
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(StopFunction));
    t.a.call(x86::rax);
    t.a.xorps(x86::xmm0, x86::xmm0);
    LeaveFrame(t);
}
