// Where the code of a function begins and ends. Does what frames.h does for the interpreter.

#include <algorithm>
#include <bit>
#include <cstddef>

#include "engine/script/frames.h"
#include "engine/script/native_translator.h"

using namespace asmjit;

namespace {

constexpr x86::Mem frameMemory =
    x86::qword_ptr(runRegister, static_cast<int32_t>(offsetof(ScriptRunState, frame)));
constexpr x86::Mem ownedTextsMemory =
    x86::qword_ptr(runRegister, static_cast<int32_t>(offsetof(ScriptRunState, ownedTextCount)));

x86::Mem InFrame(size_t offset) {
    return x86::qword_ptr(x86::rcx, static_cast<int32_t>(offset));
}

// With the run and the frame in rcx, which is lost.
void CallWithFrame(Translator& t, const void* function) {
    t.a.mov(x86::rdi, runRegister);
    t.a.mov(x86::rsi, x86::rcx);
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(function));
    t.a.call(x86::rax);
}

void LoadNextFrame(Translator& t) {
    t.a.mov(x86::rcx, frameMemory);
    t.a.add(x86::rcx, sizeof(ScriptFrame));
}

void SetCell(Translator& t, int cell, uint64_t value) {
    if (value == static_cast<uint64_t>(static_cast<int32_t>(value))) {
        t.a.mov(CellMemory(cell, 8), static_cast<int32_t>(value));
    } else {
        t.a.mov(x86::rax, value);
        t.a.mov(CellMemory(cell, 8), x86::rax);
    }
}

// Cells that no instruction follows, like the address of globals that the function doesn't use,
// stay as they are.
std::vector<bool> FindUsedCells(const Translator& t, int count) {
    std::vector<bool> isUsed(static_cast<size_t>(count));
    for (const ScriptVariable& variable : t.function.variables) {
        if (IsFrameScalar(variable.kind)) {
            isUsed[variable.place] = true;
        }
    }
    for (const DecodedInstruction& instruction : t.plan.instructions) {
        for (const DecodedBase& base : instruction.bases) {
            if (base.cell >= 0 && base.cell < count) {
                isUsed[base.cell] = true;
            }
        }
    }
    return isUsed;
}

void SetInitialCells(Translator& t) {
    const int first = argumentCells * static_cast<int>(t.function.parameters.size());
    const int count = first + static_cast<int>(t.function.initialCells.size());
    const std::vector<bool> isUsed = FindUsedCells(t, count);
    for (int cell = first; cell < count; cell++) {
        if (cell == t.function.frameCell) {
            t.a.mov(CellMemory(cell, 8), cellsRegister);
        } else if (cell != t.function.dataCell && isUsed[cell]) {
            SetCell(t, cell, std::bit_cast<uint64_t>(t.function.initialCells[cell - first]));
        }
    }
}

// For the frame in rcx. A call further out may be using the data, or another thread.
void TakeData(Translator& t, const Label& tooDeep) {
    const Label isInUse = t.a.newLabel(), taken = t.a.newLabel();
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(&t.function.data));
    t.a.cmp(x86::byte_ptr(x86::rax, offsetof(ScriptData, inUse)), 0); // xchg is slow
    t.a.jne(isInUse);
    t.a.mov(x86::edx, 1);
    t.a.xchg(x86::byte_ptr(x86::rax, offsetof(ScriptData, inUse)), x86::dl);
    t.a.test(x86::dl, x86::dl);
    t.a.jnz(isInUse);
    t.a.mov(InFrame(offsetof(ScriptFrame, data)), x86::rax);
    SetCell(t, t.function.dataCell, reinterpret_cast<uint64_t>(t.function.data.cells.data()));
    t.a.bind(taken);

    const RareCode rare(t.b);
    t.a.bind(isInUse);
    CallWithFrame(t, reinterpret_cast<const void*>(TakeFunctionData));
    t.a.test(x86::al, x86::al);
    t.a.jz(tooDeep);
    LoadNextFrame(t);
    t.a.jmp(taken);
}

void PushFrame(Translator& t) {
    const Label tooDeep = t.a.newLabel();
    t.a.sub(x86::rsp, callRecordBytes);
    LoadNextFrame(t);
    t.a.cmp(x86::rcx, x86::qword_ptr(runRegister, offsetof(ScriptRunState, lastFrame)));
    t.a.ja(tooDeep);
    t.a.lea(x86::rax, CellMemory(t.function.frameCells, 8));
    t.a.cmp(x86::rax, x86::qword_ptr(runRegister, offsetof(ScriptRunState, endOfCells)));
    t.a.ja(tooDeep);
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(&t.function));
    t.a.mov(InFrame(offsetof(ScriptFrame, function)), x86::rax);
    t.a.mov(InFrame(offsetof(ScriptFrame, cells)), cellsRegister);
    if (t.function.ownsTexts) {
        t.a.mov(x86::rax, ownedTextsMemory);
        t.a.mov(InFrame(offsetof(ScriptFrame, ownedTexts)), x86::rax);
    }
    if (t.function.dataCell >= 0) {
        TakeData(t, tooDeep);
    } else {
        t.a.mov(InFrame(offsetof(ScriptFrame, data)), 0);
    }
    t.a.mov(frameMemory, x86::rcx);
    SetInitialCells(t);

    const RareCode rare(t.b);
    t.a.bind(tooDeep);
    t.a.mov(x86::rdi, runRegister);
    t.a.mov(x86::rsi, reinterpret_cast<uint64_t>(&t.function));
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(ReportTooDeep));
    t.a.call(x86::rax);
    t.a.xorps(x86::xmm0, x86::xmm0);
    t.a.add(x86::rsp, callRecordBytes);
    t.a.ret();
}

bool CallsHandlers(const ScriptFunction& function) {
    return std::any_of(function.code.begin(), function.code.end(), [](const ScriptInstruction& i) {
        const auto op = static_cast<ScriptOp>(i.op);
        return op >= ScriptOp::CallInt && op <= ScriptOp::CallFloatToInt &&
               TextOperationOf(i) == TextOperation::None;
    });
}

} // namespace

void EnterFrame(Translator& t) {
    PushFrame(t);
    if (CallsHandlers(t.function)) {
        PrepareHandlerCalls(t);
    }
    const Label poll = t.a.newLabel(), start = t.a.newLabel();
    t.a.dec(roundsMemory);
    t.a.js(poll);
    t.a.bind(start);

    const RareCode rare(t.b);
    t.a.bind(poll);
    SetNext(t, t.origins.front());
    t.a.mov(x86::rdi, runRegister);
    t.a.mov(x86::rax, reinterpret_cast<uint64_t>(ContinueLoop));
    t.a.call(x86::rax);
    t.a.test(x86::al, x86::al);
    t.a.jnz(start);
    t.a.mov(x86::rdx, reinterpret_cast<uint64_t>(t.origins.front()));
    t.a.jmp(t.fail);
}

void LeaveFrame(Translator& t) {
    const bool mayHaveCopies = t.function.ownsTexts || t.function.dataCell >= 0;
    const Label hasCopies = t.a.newLabel(), isClean = t.a.newLabel();
    if (mayHaveCopies) {
        t.a.mov(x86::rcx, frameMemory);
    }
    if (t.function.ownsTexts) {
        t.a.mov(x86::rax, ownedTextsMemory);
        t.a.cmp(InFrame(offsetof(ScriptFrame, ownedTexts)), x86::rax);
        t.a.jne(hasCopies);
    }
    if (t.function.dataCell >= 0) {
        t.a.mov(x86::rax, reinterpret_cast<uint64_t>(&t.function.data));
        t.a.cmp(InFrame(offsetof(ScriptFrame, data)), x86::rax);
        t.a.jne(hasCopies);
        t.a.mov(x86::byte_ptr(x86::rax, offsetof(ScriptData, inUse)), 0);
    }
    t.a.bind(isClean);
    t.a.sub(frameMemory, sizeof(ScriptFrame));
    t.a.add(x86::rsp, callRecordBytes);
    t.a.ret();

    if (mayHaveCopies) {
        const RareCode rare(t.b);
        t.a.bind(hasCopies);
        t.a.movsd(x86::qword_ptr(x86::rsp), x86::xmm0);
        CallWithFrame(t, reinterpret_cast<const void*>(CleanUpFrame));
        t.a.movsd(x86::xmm0, x86::qword_ptr(x86::rsp));
        t.a.jmp(isClean);
    }
}
