// Calls of script functions, of the engine's handlers and of what does the work of an instruction.

#include <cstddef>
#include <type_traits>

#include "engine/script/arithmetic.h"
#include "engine/script/call.h"
#include "engine/script/frames.h"
#include "engine/script/native_translator.h"
#include "engine/script/parallel.h"

using namespace asmjit;

namespace {

// A ScriptCall as it lies in memory.
struct CallRecord {
    ScriptRunState* run;
    Session* session;
    const ScriptFunction* function;
    ScriptCell* cells;
    int32_t count;
    uint32_t numbers;
};
static_assert(sizeof(CallRecord) == sizeof(ScriptCall) && sizeof(CallRecord) == callRecordBytes);
static_assert(std::is_same_v<decltype(ScriptCall::numbers), uint32_t>);

x86::Mem Run(size_t offset, uint32_t size) {
    return x86::Mem(runRegister, static_cast<int32_t>(offset), size);
}

x86::Mem Record(size_t offset, uint32_t size) {
    return x86::Mem(x86::rsp, static_cast<int32_t>(offset), size);
}

// Stops after the statement when something in it failed.
void CheckFailure(Translator& t) {
    const Label failed = t.a.newLabel();
    t.a.cmp(Run(offsetof(ScriptRunState, failed), 1), 0);
    t.a.jne(failed);
    const RareCode rare(t.b);
    t.a.bind(failed);
    Fail(t);
}

void CallAddress(Translator& t, const void* function) {
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(function));
    t.a.call(x86::rax);
}

void TranslateScriptCall(Translator& t) {
    const auto& callee = *static_cast<const ScriptFunction*>(t.instruction->pointer);
    const int32_t move = t.instruction->a * static_cast<int32_t>(sizeof(ScriptCell));
    const Label pending = t.a.newLabel(), done = t.a.newLabel();
    if (t.instruction->y != 0) {
        t.a.cmp(Run(offsetof(ScriptRunState, failed), 1), 0);
        t.a.jne(pending);
    }
    StoreVariables(t);
    SetNext(t, Origin(t) + 1);
    t.a.mov(Run(offsetof(ScriptRunState, wantsWhole), 4), static_cast<int>(t.instruction->b));
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(&callee.nativeEntry));
    if (move != 0) {
        t.a.add(cellsRegister, move);
    }
    t.a.call(x86::qword_ptr(x86::rax));
    if (move != 0) {
        t.a.sub(cellsRegister, move);
    }
    LoadVariables(t, Kept::None);
    t.a.bind(done);
    if (t.instruction->y != 0) {
        const RareCode rare(t.b);
        t.a.bind(pending);
        t.a.xorps(x86::xmm0, x86::xmm0);
        t.a.jmp(done);
    }
    SetNumber(t, x86::xmm0);
}

void TranslateOwnText(Translator& t) {
    const x86::Mem tag = CellMemory(t.instruction->a + 1, 1);
    if (t.instruction->x != 0) {
        t.a.cmp(tag.cloneResized(4), 0); // the size
        t.a.jne(EndOfInstruction(t));
    }
    t.a.cmp(tag.cloneAdjusted(offsetof(ScriptTag, place)),
            static_cast<int>(ScriptTextPlace::Literal));
    t.a.jne(EndOfInstruction(t));
    StoreVariables(t);
    t.a.mov(x86::rdi, runRegister);
    t.a.lea(x86::rsi, CellMemory(t.instruction->a, 8));
    CallAddress(t, reinterpret_cast<const void*>(OwnText));
    const Label failed = t.a.newLabel();
    t.a.test(x86::al, x86::al);
    t.a.jz(failed);
    LoadVariables(t, Kept::SavedRegisters);

    const RareCode rare(t.b);
    t.a.bind(failed);
    Fail(t);
}

void SetIntResult(Translator& t) {
    if (t.decoded.result.type == CellClass::Int) {
        SetInt(t, x86::eax);
    } else {
        t.a.xorps(x86::xmm0, x86::xmm0);
        t.a.cvtsi2sd(x86::xmm0, x86::eax);
        SetNumber(t, x86::xmm0);
    }
}

void TranslateHandlerCall(Translator& t) {
    if (TextOperationOf(*t.instruction) != TextOperation::None) {
        if (TranslateTextCall(t)) {
            SetIntResult(t);
        }
        return;
    }
    const auto& callee = *static_cast<const ScriptFunction*>(t.instruction->pointer);
    StoreVariables(t);
    SetNext(t, Origin(t) + 1);
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(&callee));
    t.a.mov(Record(offsetof(CallRecord, function), 8), x86::rax);
    t.a.lea(x86::rax, CellMemory(t.instruction->a, 8));
    t.a.mov(Record(offsetof(CallRecord, cells), 8), x86::rax);
    t.a.mov(Record(offsetof(CallRecord, count), 4), static_cast<int32_t>(t.instruction->b));
    t.a.mov(Record(offsetof(CallRecord, numbers), 4), t.instruction->y);
    t.a.lea(x86::rax, CellMemory(t.instruction->a + argumentCells * t.instruction->b, 8));
    t.a.mov(Run(offsetof(ScriptRunState, freeCells), 8), x86::rax);

    // The handler may be bound later, so its address is read when it is called.
    const bool isFloat =
        t.decoded.op == ScriptOp::CallFloat || t.decoded.op == ScriptOp::CallFloatToInt;
    const void* const handler = isFloat ? static_cast<const void*>(&callee.floatHandler)
                                        : static_cast<const void*>(&callee.intHandler);
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(handler));
    t.a.mov(x86::rdi, x86::rsp);
    t.a.call(x86::qword_ptr(x86::rax));
    LoadVariables(t, LendsVariables(*t.instruction) ? Kept::Addresses : Kept::SavedRegisters);
    if (isFloat && t.decoded.result.type == CellClass::Float) {
        SetFloat(t, x86::xmm0);
    } else if (isFloat) {
        t.a.cvtss2sd(x86::xmm0, x86::xmm0);
        SetNumber(t, x86::xmm0);
    } else {
        SetIntResult(t);
    }
}

} // namespace

void SetNext(Translator& t, const ScriptInstruction* next) {
    t.a.mov(x86::rcx, Run(offsetof(ScriptRunState, frame), 8));
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(next));
    t.a.mov(x86::qword_ptr(x86::rcx, offsetof(ScriptFrame, next)), x86::rax);
}

void PrepareHandlerCalls(Translator& t) {
    t.a.mov(Record(offsetof(CallRecord, run), 8), runRegister);
    t.a.mov(x86::rax, Run(offsetof(ScriptRunState, session), 8));
    t.a.mov(Record(offsetof(CallRecord, session), 8), x86::rax);
}

void TranslateCall(Translator& t) {
    switch (t.decoded.op) {
        case ScriptOp::CheckError:
            CheckFailure(t);
            return;
        case ScriptOp::OwnText:
            TranslateOwnText(t);
            return;
        case ScriptOp::StartParallel:
            StoreVariables(t);
            SetNext(t, Origin(t) + 1);
            t.a.mov(x86::rdi, runRegister);
            t.a.mov(x86::rsi, reinterpret_cast<uint64_t>(t.instruction->pointer));
            CallAddress(t, reinterpret_cast<const void*>(StartParallelFunction));
            LoadVariables(t, Kept::SavedRegisters);
            break;
        case ScriptOp::CallScript:
            TranslateScriptCall(t);
            break;
        default:
            TranslateHandlerCall(t);
    }
    if (t.instruction->x != 0) {
        CheckFailure(t);
    }
}

void TranslateMath(Translator& t) {
    const auto function = static_cast<MathFunction>(t.instruction->x);
    switch (function) {
        case MathFunction::Sqrt:
            LoadNumber(t, leftRead, NumberResult(t));
            t.a.sqrtsd(NumberResult(t), NumberResult(t));
            SetNumber(t, NumberResult(t));
            return;
        case MathFunction::Abs:
            LoadNumber(t, leftRead, NumberResult(t));
            t.a.andpd(NumberResult(t), AbsoluteMask(t.b, 8));
            SetNumber(t, NumberResult(t));
            return;
        case MathFunction::Cos:
        case MathFunction::Cosq:
        case MathFunction::Sin:
        case MathFunction::Sinq:
            LoadFloat(t, leftRead, x86::xmm0);
            if (function == MathFunction::Cos || function == MathFunction::Cosq) {
                t.a.addss(x86::xmm0, FloatMemory(t.b, rightAngleRadians));
            }
            t.a.call(t.b.quickSine);
            if (function == MathFunction::Sin || function == MathFunction::Cos) {
                t.a.call(t.b.refineSine);
            }
            t.a.cvtss2sd(x86::xmm0, x86::xmm0);
            SetNumber(t, x86::xmm0);
            return;
        default:
            break;
    }
    StoreVariables(t);
    LoadNumber(t, leftRead, x86::xmm0);
    t.a.mov(x86::edi, t.instruction->x);
    CallAddress(t, reinterpret_cast<const void*>(CalculateMath));
    LoadVariables(t, Kept::SavedRegisters);
    SetNumber(t, x86::xmm0);
}
