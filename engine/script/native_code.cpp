#include "engine/script/native_code.h"

#include <algorithm>
#include <cassert>

#include "engine/script/frames.h"
#include "engine/script/native_inlining.h"
#include "engine/script/native_translator.h"
#include "engine/script/shared_globals.h"

using namespace asmjit;

namespace {

constexpr uint32_t firstHeldVector = 3; // those below are free within one instruction

// Calls the function in rax with the run and rdx as arguments.
void EmitCallKeepingRegisters(NativeBuilder& b) {
    constexpr x86::Gp saved[] = {x86::rsi, x86::rdi, x86::r8, x86::r9, x86::r10, x86::r11};
    constexpr int vectorBytes = 16, vectorCount = 16 - firstHeldVector;
    constexpr int bytes = vectorCount * vectorBytes + 8;
    static_assert((8 + std::size(saved) * 8 + bytes) % 16 == 0); // as calls need it
    x86::Assembler& a = b.a;
    a.bind(b.callKeepingRegisters);
    for (const x86::Gp& one : saved) {
        a.push(one);
    }
    a.sub(x86::rsp, bytes);
    for (int k = 0; k < vectorCount; k++) {
        a.movups(x86::ptr(x86::rsp, k * vectorBytes), x86::xmm(firstHeldVector + k));
    }
    a.mov(x86::rdi, runRegister);
    a.mov(x86::rsi, x86::rdx);
    a.call(x86::rax);
    for (int k = 0; k < vectorCount; k++) {
        a.movups(x86::xmm(firstHeldVector + k), x86::ptr(x86::rsp, k * vectorBytes));
    }
    a.add(x86::rsp, bytes);
    std::for_each(std::rbegin(saved), std::rend(saved), [&](const x86::Gp& one) { a.pop(one); });
    a.ret();
}

// FastSin, step by step as it stands in engine/math.
void EmitQuickSine(NativeBuilder& b) {
    constexpr float pi = 3.1415927f;
    x86::Assembler& a = b.a;
    a.bind(b.quickSine);
    a.divss(x86::xmm0, FloatMemory(b, pi));
    a.roundss(x86::xmm1, x86::xmm0, 0b1011); // towards 0
    a.subss(x86::xmm0, x86::xmm1);
    a.mulss(x86::xmm0, FloatMemory(b, pi));
    a.cvttss2si(x86::eax, x86::xmm1);
    a.shl(x86::eax, 31); // odd half turns change the sign
    a.movd(x86::xmm2, x86::eax);
    a.movaps(x86::xmm1, x86::xmm0);
    a.andps(x86::xmm1, AbsoluteMask(b, 4));
    a.mulss(x86::xmm1, FloatMemory(b, -4 / (pi * pi)));
    a.addss(x86::xmm1, FloatMemory(b, 4 / pi));
    a.mulss(x86::xmm0, x86::xmm1);
    a.xorps(x86::xmm0, x86::xmm2);
    a.ret();

    a.bind(b.refineSine); // y + 0.225 * (y * abs(y) - y)
    a.movaps(x86::xmm1, x86::xmm0);
    a.andps(x86::xmm1, AbsoluteMask(b, 4));
    a.mulss(x86::xmm1, x86::xmm0);
    a.subss(x86::xmm1, x86::xmm0);
    a.mulss(x86::xmm1, FloatMemory(b, 0.225f));
    a.addss(x86::xmm0, x86::xmm1);
    a.ret();
}

void EmitEnter(x86::Assembler& a) {
    constexpr x86::Gp saved[] = {x86::rbx, x86::rbp, x86::r12, x86::r13, x86::r14, x86::r15};
    for (const x86::Gp& one : saved) {
        a.push(one);
    }
    a.sub(x86::rsp, 8);
    a.mov(runRegister, x86::rdi);
    a.mov(cellsRegister, x86::rsi);
    a.call(x86::rdx);
    a.add(x86::rsp, 8);
    std::for_each(std::rbegin(saved), std::rend(saved), [&](const x86::Gp& one) { a.pop(one); });
    a.ret();
}

// Copies the code to where it stays. Null: there is no memory for it.
std::shared_ptr<NativeCode> Install(CodeHolder& holder) {
    const size_t pageSize = VirtMem::info().pageSize;
    auto code = std::make_shared<NativeCode>();
    if (holder.flatten() != kErrorOk || holder.resolveUnresolvedLinks() != kErrorOk) {
        return nullptr;
    }
    const size_t size = (holder.codeSize() + pageSize - 1) / pageSize * pageSize;
    if (VirtMem::alloc(&code->memory, size, VirtMem::MemoryFlags::kAccessReadWrite) != kErrorOk) {
        return nullptr;
    }
    code->size = size;
    const bool isSound =
        holder.relocateToBase(reinterpret_cast<uint64_t>(code->memory)) == kErrorOk &&
        holder.copyFlattenedData(code->memory, size) == kErrorOk &&
        VirtMem::protect(
            code->memory, size,
            VirtMem::MemoryFlags::kAccessRead | VirtMem::MemoryFlags::kAccessExecute) == kErrorOk;
    return isSound ? code : nullptr;
}

} // namespace

void EncodingErrors::handleError(Error, const char*, BaseEmitter*) {
    assert(false);
    areThere = true;
}

NativeBuilder::NativeBuilder() : zone(4096), constants(&zone) {
    holder.init(Environment::host());
    holder.setErrorHandler(&errors);
    holder.newSection(&rare, "rare", SIZE_MAX, SectionFlags::kExecutable, 16, 1);
    holder.attach(&a);
    constantsLabel = a.newLabel();
    callKeepingRegisters = a.newLabel();
    quickSine = a.newLabel();
    refineSine = a.newLabel();
    copyTextParts = a.newLabel();
    copyTextRest = a.newLabel();
}

NativeCode::~NativeCode() {
    if (memory != nullptr) {
        VirtMem::release(memory, size);
    }
}

bool CompileNativeCode(std::span<ScriptFunction* const> functions) {
    const CpuFeatures::X86& features = CpuInfo::host().features().x86();
    return Environment::host().arch() == Arch::kX64 && features.hasSSE4_1() &&
           CompileNativeCodeFor(functions, features.hasAVX());
}

bool CompileNativeCodeFor(std::span<ScriptFunction* const> functions, bool hasAvx) {
    NativeBuilder b;
    b.hasAvx = hasAvx;
    b.hasFma = hasAvx && CpuInfo::host().features().x86().hasFMA();
    b.sharedGlobals = FindSharedGlobals(*functions.front()->program);
    const Label enter = b.a.newLabel();
    b.a.bind(enter);
    EmitEnter(b.a);
    EmitQuickSine(b);
    EmitTextRoutines(b);
    std::vector<Label> entries;
    for (ScriptFunction* function : functions) {
        entries.push_back(b.a.newLabel());
        InlinedCode inlined = InlineCalls(*function, b.textCalls);
        const auto swapCode = [&] {
            std::swap(function->code, inlined.code);
            std::swap(function->frameCells, inlined.frameCells);
        };
        swapCode();
        TranslateFunction(b, *function, inlined.origins, entries.back());
        swapCode();
    }
    b.a.section(b.rare);
    EmitCallKeepingRegisters(b);
    b.a.embedConstPool(b.constantsLabel, b.constants);

    const std::shared_ptr<NativeCode> code = b.errors.areThere ? nullptr : Install(b.holder);
    if (code == nullptr) {
        return false;
    }
    code->textCalls = std::move(b.textCalls);
    const auto addressOf = [&](const Label& label) {
        return static_cast<const char*>(code->memory) + b.holder.labelOffset(label);
    };
    code->enter = reinterpret_cast<decltype(code->enter)>(const_cast<char*>(addressOf(enter)));
    for (size_t i = 0; i < functions.size(); i++) {
        functions[i]->nativeCode = code;
        functions[i]->nativeEntry = addressOf(entries[i]);
    }
    return true;
}
