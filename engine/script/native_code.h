#pragma once

// Machine code for script functions, for x86-64. It gives the results of the interpreter to the bit
// and finds the same errors; NaNs may differ in the bits that say nothing.

#include <deque>
#include <span>

#include "engine/script/context.h"

// The memory that holds the code of some functions. It is written first and then only executed.
struct NativeCode {
    NativeCode() = default;
    NativeCode(const NativeCode&) = delete;
    NativeCode& operator=(const NativeCode&) = delete;
    ~NativeCode();

    void* memory = nullptr;
    size_t size = 0;
    std::deque<ScriptInstruction> textCalls; // that the code refers to
    // Calls a function's code from outside.
    double (*enter)(ScriptRunState* run, ScriptCell* cells, const void* code) = nullptr;
};

// Translates functions that are compiled and don't move any more. False: they stay as they are,
// because the system gives no memory that can be executed, or the processor is another one.
bool CompileNativeCode(std::span<ScriptFunction* const> functions);
// The same for processors without AVX, or with it.
bool CompileNativeCodeFor(std::span<ScriptFunction* const> functions, bool hasAvx);
