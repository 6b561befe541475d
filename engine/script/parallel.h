#pragma once

// Script functions on threads of their own: those declared parallel, of which a program runs four
// at a time, and those that scripts start by name. gate.h tells how they share the engine.

#include <memory>
#include <string>
#include <vector>

#include "engine/script/context.h"

constexpr int maximumScriptThreads = 128; // that scripts start by name, in all programs together
constexpr int runOnce = -1;

// Starts the function and returns. When four are running, waits for one to end; a parallel function
// doesn't wait, as four of them could wait for each other, but gets a script error.
void StartParallelFunction(ScriptContext& caller, const ScriptFunction& function);

// Also those that pause, of any program.
bool HasScriptThreads(const ScriptState& state);
bool HasParallelFunctions(const ScriptProgram& program);
void WaitForParallelFunctions(const ScriptProgram& program);
// For a script. A parallel function waits neither for itself nor for others that are waiting here.
void WaitForParallelFunctions(const ScriptProgram& program, ScriptContext& caller);

// Runs a function of the caller's program, again and again with this pause unless it is runOnce.
// Returns the thread's number; -1: all are in use.
int StartScriptThread(ScriptContext& caller, const ScriptFunction& function, int pauseMilliseconds);
// The function is not run again. Numbers without a thread are ignored, also below.
void StopScriptThread(ScriptState& state, int thread);
// A thread doesn't wait for itself.
void JoinScriptThread(ScriptContext& caller, int thread);

// Waits until all threads of the program have ended; those that repeat their function don't start
// it again. `atOnce`, or when the user asks to stop, they are stopped, and the log says which.
// Where nobody can be asked they get the state's grace time.
void EndParallelFunctions(const ScriptProgram& program, bool atOnce = false);
// The same for all programs.
void EndAllParallelFunctions(ScriptState& state, bool atOnce = false);
// While it lives, no thread runs code of the program. Those that repeat their function pause before
// its next run and go on afterwards, and so do those of other programs before they visit this one.
// The rest is waited for, and stopped when it takes longer than the state's grace time.
class ScriptThreadsPause {
public:
    explicit ScriptThreadsPause(const ScriptProgram& program);
    ScriptThreadsPause(const ScriptThreadsPause&) = delete;
    ScriptThreadsPause& operator=(const ScriptThreadsPause&) = delete;
    ~ScriptThreadsPause();

    std::vector<std::string> stoppedFunctions;

private:
    const ScriptProgram& program;
};

// Around each run of a function. A thread's handlers may call one of another program, such as the
// method of an object.
class ScriptVisit {
public:
    ScriptVisit(ScriptContext& context, const ScriptFunction& function);
    ScriptVisit(const ScriptVisit&) = delete;
    ScriptVisit& operator=(const ScriptVisit&) = delete;
    ~ScriptVisit();

private:
    ScriptContext& context;
    const ScriptProgram* visited = nullptr; // null: it is no other program, or no thread
};

// A function for whose end these are waiting; empty: there is none.
std::string AwaitedFunction(const ScriptState& state);
// For hosts that can't ask anybody whether to stop the threads that a game or one of its scenes
// waits for: stops those that have computed for five grace times without saving anything, or go on
// saving for ever. The game goes on.
void StopLateThreads(ScriptState& state);
// For a file that a thread writes, which keeps it until it is closed, whoever closes it: so long
// the thread is saving. Null: the caller is no thread.
std::shared_ptr<const void> MarkOfWriter(const ScriptContext& caller);
