#pragma once

// The frames of running script functions: shared by the interpreter, native code and what both call
// in rare cases.

#include <algorithm>

#include "engine/script/context.h"

constexpr int maximumCallDepth = 10000;
constexpr int maximumRunDepth = 200; // through handlers, which take more of the thread's stack
constexpr size_t contextCells = size_t{1} << 20;
constexpr size_t maximumCopyBytes = size_t{1} << 30; // of functions' data and of literals
constexpr int32_t roundsBetweenPolls = 1 << 16;
constexpr int32_t parallelRoundsBetweenPolls = 1 << 10; // others wait for these

// Gives the next frame, which has its function and cells, the function's data. It gets a private
// copy when that is in use: by a call further out, whose values the copy begins with, or by another
// thread. False: the copies take too much memory.
bool TakeFunctionData(ScriptContext& context, ScriptFrame& frame);
// Gives back what the frame took.
void CleanUpFrame(ScriptContext& context, const ScriptFrame& frame);

void ReportTooDeep(ScriptContext& context, const ScriptFunction& function);

// The share of its statements that the frame's function has reached.
float StatementFraction(const ScriptFrame& frame);

// Looks whether the run shall go on. Texts that were read before may be freed.
bool ContinueLoop(ScriptContext& context);

// False: it is an error and the function stops. True: the value is 0, and nothing is written.
bool TolerateBadIndex(ScriptContext& context, const ScriptInstruction& instruction);
bool TolerateMissingText(ScriptContext& context, const ScriptInstruction& instruction);

// Zeros that can be written, in the place of a structure that there isn't.
void* SpareStructure(ScriptContext& context, int64_t bytes);

// Ends the running function after an error: keeps its name and logs where it stopped.
void StopFunction(ScriptContext& context, const ScriptInstruction* next);

// An argument that is a literal becomes a string variable that lives as long as the call. False: an
// error was reported.
bool OwnText(ScriptContext& context, ScriptCell* argument);

// Remembers the numbers for later calls that leave some out. For calls from other programs, which
// the function's own one can't foresee.
void KeepArguments(ScriptContext& context, const ScriptFunction& function,
                   std::span<const ScriptArgument> arguments);

// Begins a call with the arguments in the cells. False: an error was reported.
inline bool EnterFunction(ScriptContext& context, const ScriptFunction& function,
                          ScriptCell* cells) {
    ScriptFrame* const frame = context.frame + 1;
    if (frame > context.lastFrame || cells + function.frameCells > context.endOfCells) {
        ReportTooDeep(context, function);
        return false;
    }
    ScriptCell* const first = cells + argumentCells * function.parameters.size();
    for (size_t i = 0; i < function.initialCells.size(); i++) {
        first[i] = function.initialCells[i];
    }
    frame->function = &function;
    frame->next = function.code.data();
    frame->cells = cells;
    frame->data = nullptr;
    frame->ownedTexts = context.ownedTextCount;
    if (function.frameCell >= 0) {
        cells[function.frameCell].pointer = cells;
    }
    if (function.dataCell >= 0 && !TakeFunctionData(context, *frame)) {
        ReportTooDeep(context, function);
        return false;
    }
    context.frame = frame;
    return true;
}

inline void LeaveFunction(ScriptContext& context) {
    const ScriptFrame& frame = *context.frame;
    if (frame.data != nullptr || frame.function->ownsTexts) {
        CleanUpFrame(context, frame);
    }
    context.frame--;
}

// Frees the texts that scripts gave up, unless somebody may still be reading them.
void CollectTexts(ScriptContext& context);

// Runs a function in the script language: its native code, or else the interpreter.
double RunFunction(ScriptContext& context, const ScriptFunction& function, ScriptCell* cells);
