// A function as a whole: its instructions in turn, and the registers of its loops.

#include <algorithm>

#include "engine/script/frames.h"
#include "engine/script/native_translator.h"

using namespace asmjit;

namespace {

constexpr uint32_t loopAlignment = 32; // processors read code in such pieces

bool IsInLoop(const Translator& t) {
    return t.region != 0;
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

void StoreRegion(Translator& t, int region) {
    for (const HeldCell& held : t.plan.regions[region].held) {
        if (held.isVariable && held.isWritten) {
            StoreHeld(t, held);
        }
    }
    if (region != 0) {
        t.a.mov(roundsMemory, roundsRegister);
    }
}

void LoadRegion(Translator& t, int region, Kept kept) {
    for (const HeldCell& held : t.plan.regions[region].held) {
        const bool isVector = held.type == CellClass::Float || held.type == CellClass::Number;
        const bool isSaved = !isVector && held.number >= x86::Gp::kIdR12;
        const bool isKept =
            isSaved && (kept == Kept::SavedRegisters ||
                        (kept == Kept::Addresses && held.type == CellClass::Address));
        if (held.isVariable && !isKept) {
            LoadHeld(t, held);
        }
    }
    for (const HeldPlace& held : t.plan.regions[region].places) {
        LoadHeldPlace(t, held);
    }
    if (region != 0) {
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
        b.sharedGlobals,
        b.hasFma};
    if (std::any_of(function.code.begin(), function.code.end(), [](const ScriptInstruction& i) {
            return TextOperationOf(i) != TextOperation::None;
        })) {
        std::erase(pool.general, x86::Gp::kIdR10);
        std::erase(pool.general, x86::Gp::kIdR11);
    }
    for (int number = 15; number >= (hasStructures ? 9 : 3); number--) {
        pool.vector.push_back(static_cast<uint8_t>(number));
    }
    return pool;
}

void TranslateInstruction(Translator& t) {
    switch (t.decoded.op) {
        case ScriptOp::Jump:
        case ScriptOp::Loop:
        case ScriptOp::CountLoop:
        case ScriptOp::CountLoopTo:
        case ScriptOp::Switch:
        case ScriptOp::Jumps:
            TranslateJump(t);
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
            if (!t.isDeferred[t.position]) {
                TranslateReference(t);
            }
            break;
        case ScriptOp::LoadInt:
        case ScriptOp::LoadFloat:
        case ScriptOp::LoadResultUse:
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

Label JumpLabel(Translator& t, int target) {
    const int region = t.plan.loops.regions[target];
    if (region == t.region) {
        return t.labels[target];
    }
    const RareCode rare(t.b);
    const Label change = t.a.newLabel();
    t.a.bind(change);
    StoreRegion(t, t.region);
    LoadRegion(t, region, Kept::None);
    t.a.jmp(t.labels[target]);
    return change;
}

void SelectInstruction(Translator& t, int position) {
    t.position = position;
    t.instruction = &t.function.code[position];
    t.decoded = t.plan.instructions[position];
    t.reads = ReadsOf(t.decoded);
}

void StoreVariables(Translator& t) {
    StoreRegion(t, t.region);
}

void LoadVariables(Translator& t, Kept kept) {
    LoadRegion(t, t.region, kept);
}

Label EndOfInstruction(Translator& t) {
    if (!t.end.isValid()) {
        t.end = t.a.newLabel();
    }
    return t.end;
}

void CallRarely(Translator& t, const void* function) {
    t.a.mov(x86::rdx, reinterpret_cast<uint64_t>(Origin(t)));
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(function));
    t.a.call(t.b.callKeepingRegisters);
}

void Fail(Translator& t) {
    if (IsInLoop(t)) {
        t.a.mov(roundsMemory, roundsRegister);
    }
    t.a.mov(x86::rdx, reinterpret_cast<uint64_t>(Origin(t) + 1));
    t.a.jmp(t.fail);
}

void TranslateFunction(NativeBuilder& b, const ScriptFunction& function,
                       const std::vector<const ScriptInstruction*>& origins, const Label& entry) {
    const RegisterPlan plan = PlanRegisters(function, PoolFor(b, function));
    Translator t = {b, b.a, function, origins, plan};
    t.fail = t.a.newLabel();
    t.isDeferred = FindDeferredReferences(function);
    t.registers.assign(static_cast<size_t>(function.frameCells + argumentCells) * cellClasses, -1);
    t.labels.resize(function.code.size());
    for (size_t k = 0; k < t.labels.size(); k++) {
        if (plan.loops.isTarget[k] != 0) {
            t.labels[k] = t.a.newLabel();
        }
    }
    t.a.bind(entry);
    EnterFrame(t);
    EnterRegion(t, plan.loops.regions.front());
    LoadVariables(t, Kept::None);

    for (size_t k = 0; k < function.code.size(); k++) {
        if (plan.loops.regions[k] != t.region) {
            const bool isReached = !EndsPath(t.decoded);
            if (isReached) {
                StoreVariables(t);
            }
            EnterRegion(t, plan.loops.regions[k]);
            if (isReached) {
                LoadVariables(t, Kept::None);
            }
        }
        if (t.labels[k].isValid()) {
            if (plan.loops.lastSources[k] >= static_cast<int>(k)) {
                t.a.align(AlignMode::kCode, loopAlignment);
            }
            t.a.bind(t.labels[k]);
            t.vectors.clear();
        }
        SelectInstruction(t, static_cast<int>(k));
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
