#pragma once

// Translating functions to machine code: shared by the files that emit it.
//
// Registers:
//
//   rbx                the ScriptRunState
//   rbp                the cells of the running function
//   r15d               in loops: ScriptRunState::roundsUntilPoll
//   rax, rcx, rdx      free within one instruction, as are the lowest vector registers
//   r10, r11           likewise in functions that work on texts
//   all others         hold cells as registers.h plans it
//
// A script function's code keeps rbx and rbp and changes all others. It returns a number in xmm0.
// What happens rarely stands in a section of its own, so that it doesn't lie in the way.

#include <asmjit/x86.h>

#include <cstddef>
#include <deque>
#include <vector>

#include "engine/script/context.h"
#include "engine/script/decode.h"
#include "engine/script/memory_areas.h"
#include "engine/script/registers.h"

// An instruction that can't be encoded is our own mistake; the code is not used then.
struct EncodingErrors : asmjit::ErrorHandler {
    void handleError(asmjit::Error error, const char* message,
                     asmjit::BaseEmitter* origin) override;
    bool areThere = false;
};

// The code of some functions while it is made.
struct NativeBuilder {
    NativeBuilder();

    EncodingErrors errors;
    asmjit::CodeHolder holder;
    asmjit::x86::Assembler a;
    asmjit::Section* rare = nullptr;
    asmjit::Zone zone;
    asmjit::ConstPool constants;
    asmjit::Label constantsLabel;
    std::vector<bool> sharedGlobals;
    bool hasAvx = false, hasFma = false;

    // Calls the function in rax with the run and rdx. Keeps all registers that may hold cells.
    asmjit::Label callKeepingRegisters;
    // The quick sine of the float in xmm0, and its refinement. They use xmm1, xmm2 and eax.
    asmjit::Label quickSine, refineSine;
    asmjit::Label copyTextParts, copyTextRest; // see native_texts.cpp
    std::deque<ScriptInstruction> textCalls;   // see native_inlining.h
};

// Emits into the rare section as long as it lives. Code that stands there itself jumps over it.
struct RareCode {
    explicit RareCode(NativeBuilder& b) : b(b), before(b.a.currentSection()) {
        if (before == b.rare) {
            behind = b.a.newLabel();
            b.a.jmp(behind);
        }
        b.a.section(b.rare);
    }
    ~RareCode() {
        if (behind.isValid()) {
            b.a.bind(behind);
        }
        b.a.section(before);
    }
    NativeBuilder& b;
    asmjit::Section* before;
    asmjit::Label behind;
};

// On the stack of each function, for what it calls. With the return address these are 48 bytes, so
// that the deepest calls take half a megabyte.
constexpr int callRecordBytes = 40;

// A vector register that holds what lies in memory, until somebody writes there or jumps in.
struct KnownVector {
    DecodedBase place;
    int width = 0; // in floats
    uint32_t number = 0;
    bool isStored = true; // false: a temporary that nobody has read yet
};

struct Translator {
    NativeBuilder& b;
    asmjit::x86::Assembler& a;
    const ScriptFunction& function; // with the code of others in the place of some calls
    const std::vector<const ScriptInstruction*>& origins; // of its instructions
    const RegisterPlan& plan;
    std::vector<asmjit::Label> labels;  // of each instruction that is a target
    asmjit::Label fail = {};            // with the next instruction's address in rdx
    std::vector<int8_t> registers = {}; // of the current region, by cell and class; -1: none, and
                                        // more than 15 for a float that is held as a number

    int region = 0;
    std::vector<KnownVector> vectors = {};
    uint32_t lastVector = 0;
    MemoryAreas areas = MemoryAreas(function);
    std::vector<bool> isDeferred = {}; // see FindDeferredReferences

    // The instruction that compared texts right before a jump. It leaves the processor's zero flag
    // set when they are the same.
    int comparedTexts = -1;

    // The current instruction.
    int position = 0;
    const ScriptInstruction* instruction = nullptr;
    DecodedInstruction decoded = {};
    std::array<CellRead, maximumReads> reads = {};
    asmjit::Label end = {}; // behind it, if something jumps there
};

constexpr int widened = 16;

// What handlers and errors know the current instruction by.
inline const ScriptInstruction* Origin(const Translator& t) {
    return t.origins[t.position];
}

// The reads of an instruction, as registers.h orders them.
constexpr int leftRead = 0, rightRead = 1, indexRead = 2, firstBaseRead = 3;

constexpr asmjit::x86::Gp runRegister = asmjit::x86::rbx, cellsRegister = asmjit::x86::rbp;
constexpr asmjit::x86::Gp roundsRegister = asmjit::x86::r15d;
constexpr asmjit::x86::Mem roundsMemory = asmjit::x86::dword_ptr(
    runRegister, static_cast<int32_t>(offsetof(ScriptRunState, roundsUntilPoll)));

asmjit::x86::Mem CellMemory(int cell, uint32_t size);
// Bytes that stand by the code: 1, 2, 4 and so on up to 64 of them.
asmjit::x86::Mem AddConstant(NativeBuilder& b, const void* data, size_t size);
asmjit::x86::Mem ConstantMemory(NativeBuilder& b, double value);
asmjit::x86::Mem FloatMemory(NativeBuilder& b, float value);
// All bits but the sign, of a number that has so many bytes.
asmjit::x86::Mem AbsoluteMask(NativeBuilder& b, int bytes);

// An instruction on vector registers, and its newer form that takes the target apart from the left
// operand. That saves copies, and a cycle each.
struct VectorInstruction {
    asmjit::InstId plain, separate;
};
void Calculate(NativeBuilder& b, const VectorInstruction& instruction, asmjit::x86::Xmm target,
               asmjit::x86::Xmm left, const asmjit::Operand& right);

// ---- What an instruction reads

inline const InstructionRanges& Ranges(const Translator& t) {
    return t.plan.ranges[t.position];
}

// In its register, or else loaded into the other one.
asmjit::x86::Gp ReadInt(Translator& t, int read, asmjit::x86::Gp scratch);
// A whole number or an int in 64 bits, in its register or the other one.
asmjit::x86::Gp ReadWhole(Translator& t, int read, asmjit::x86::Gp scratch);
// What an int keeps of any number, likewise.
asmjit::x86::Gp ReadAsInt(Translator& t, int read, asmjit::x86::Gp scratch);
// In its register or in memory.
asmjit::Operand IntSource(const Translator& t, int read);
// The memory of a structure or array. The scratch register may become its base.
asmjit::x86::Mem ReadBase(Translator& t, int base, asmjit::x86::Gp scratch);
// The number of any operand: in its register or the other one, always in the other one, or in
// memory if it lies there.
asmjit::x86::Xmm ReadNumber(Translator& t, int read, asmjit::x86::Xmm scratch);
void LoadNumber(Translator& t, int read, asmjit::x86::Xmm target);
asmjit::Operand NumberSource(Translator& t, int read, asmjit::x86::Xmm scratch);
// The same as a float.
asmjit::x86::Xmm ReadFloat(Translator& t, int read, asmjit::x86::Xmm scratch);
void LoadFloat(Translator& t, int read, asmjit::x86::Xmm target);
asmjit::Operand FloatSource(Translator& t, int read, asmjit::x86::Xmm scratch);
// Whether the instruction works on floats, and none of them is held as a number.
bool ComputesInFloats(const Translator& t);

// ---- What it computes

// Where a result is best computed: in its register, or else in eax, rax or xmm0.
asmjit::x86::Gp IntResult(const Translator& t);
asmjit::x86::Gp WholeResult(const Translator& t);
asmjit::x86::Xmm NumberResult(const Translator& t);
// Put it where it belongs. A whole number may become an int, a number all but an address. They may
// change the value's register.
void SetInt(Translator& t, asmjit::x86::Gp value);
void SetWhole(Translator& t, asmjit::x86::Gp value);
void SetFloat(Translator& t, asmjit::x86::Xmm value);
void SetNumber(Translator& t, asmjit::x86::Xmm value);
void SetAddress(Translator& t, asmjit::x86::Gp value);
// What an int keeps of the whole number in the 64-bit register. Uses rdx.
void CutToInt(Translator& t, asmjit::x86::Gp value, const ValueRange& range);
// What an int keeps of the number.
void ConvertToInt(Translator& t, asmjit::x86::Gp target, asmjit::x86::Xmm value);

// ---- Control

void TranslateFunction(NativeBuilder& b, const ScriptFunction& function,
                       const std::vector<const ScriptInstruction*>& origins,
                       const asmjit::Label& entry);

// Makes it the current one. The label behind the instruction stays.
void SelectInstruction(Translator& t, int position);

// Puts the variables of a loop into their cells before something is called, and back.
enum class Kept {
    None,
    Addresses,      // and numbers may have changed
    SavedRegisters, // those that the calling convention saves
};
void StoreVariables(Translator& t);
void LoadVariables(Translator& t, Kept kept);

// Begins a call with the arguments in the cells, and ends it with the result in xmm0.
void EnterFrame(Translator& t);
void LeaveFrame(Translator& t);

// What to jump to for an instruction: where it begins, or a place that changes the registers first.
asmjit::Label JumpLabel(Translator& t, int target);
asmjit::Label EndOfInstruction(Translator& t);
// Calls a function with the context and the instruction, from the rare section. Keeps the registers
// of all cells.
void CallRarely(Translator& t, const void* function);
// Errors are reported for the statement before this instruction. Uses rax and rcx.
void SetNext(Translator& t, const ScriptInstruction* next);
// Stops the function after an error. In the rare section.
void Fail(Translator& t);

// ---- Instructions

void TranslateJump(Translator& t);
void TranslateArithmetic(Translator& t);
void TranslateIntArithmetic(Translator& t);
void TranslateMove(Translator& t);
void TranslateLoad(Translator& t);
void TranslateStore(Translator& t);
void TranslateTextByte(Translator& t);
void TranslateIndex(Translator& t); // the address of an element that is a structure
void TranslateReference(Translator& t);
void EmitTextRoutines(NativeBuilder& b);
// For each instruction: it refers to a text, which its call does in its place.
std::vector<bool> FindDeferredReferences(const ScriptFunction& function);
// A call with a TextOperation. True: the result comes in eax. Else nobody wants it, or the next
// instruction jumps by it: see Translator::comparedTexts.
bool TranslateTextCall(Translator& t);
void TranslateMath(Translator& t);
void TranslateStructure(Translator& t);
void PrepareHandlerCalls(Translator& t); // once, when the function is entered
void TranslateCall(Translator& t);

// The place's register in this loop; null: it has none.
const HeldPlace* FindHeldPlace(const Translator& t, const HeldPlace& place);
void LoadHeldPlace(Translator& t, const HeldPlace& held);
// Forgets the vectors that the instruction changed in memory, or loads them again.
void FollowChanges(Translator& t);
