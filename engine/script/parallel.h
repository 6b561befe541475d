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
        bool busy = false; // guarded by the mutex
        std::unique_ptr<ScriptContext> context;
        Job job;
    };
    std::mutex mutex;
    std::condition_variable freed;
    std::array<Slot, 4> slots;
};

// Starts the function and returns. When four are running, waits for one to end; a parallel function
// doesn't wait, as four of them could wait for each other, but gets a script error.
void StartParallelFunction(ScriptContext& caller, const ScriptFunction& function);

bool HasParallelFunctions(const ScriptProgram& program);
void WaitForParallelFunctions(const ScriptProgram& program);
