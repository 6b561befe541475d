#pragma once

// Script functions declared parallel. Each call runs on a thread of its own; a program runs four at
// a time.

#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "engine/script/context.h"
#include "platform/jobs/jobs.h"

struct ScriptParallels {
    struct Slot {
        const ScriptFunction* function = nullptr; // null: the slot is free
        bool isWaiting = false;                   // for the others
        std::unique_ptr<ScriptContext> context;
        Job job;
    };
    std::mutex mutex; // guards all of this
    std::condition_variable freed;
    std::array<Slot, 4> slots;
    bool isStopping = false; // no more are started
};

// Starts the function and returns. When four are running, waits for one to end; a parallel function
// doesn't wait, as four of them could wait for each other, but gets a script error.
void StartParallelFunction(ScriptContext& caller, const ScriptFunction& function);

bool HasParallelFunctions(const ScriptProgram& program);
void WaitForParallelFunctions(const ScriptProgram& program);
// For a script. A parallel function waits neither for itself nor for others that are waiting here.
void WaitForParallelFunctions(const ScriptProgram& program, ScriptContext& caller);

// Waits, too; but after the state's grace time it asks them to stop, and logs which.
void EndParallelFunctions(const ScriptProgram& program);
