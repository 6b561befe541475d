#pragma once

// Puts small functions in the place of their calls: a call takes longer than what most of them do,
// and what they are given is known there.

#include <deque>
#include <forward_list>
#include <vector>

#include "engine/script/program.h"

// What the translator reads in the place of a function's own code.
struct InlinedCode {
    std::vector<ScriptInstruction> code;
    // Of each instruction: the one that errors, handlers and logs know it by. That of a function in
    // the place of a call is the call.
    std::vector<const ScriptInstruction*> origins;
    std::forward_list<ScriptJumpTable> jumpTables;
    int frameCells = 0;
};

// Calls of text functions that came from elsewhere have instructions of their own, which must last
// as long as the machine code.
InlinedCode InlineCalls(const ScriptFunction& function, std::deque<ScriptInstruction>& textCalls);
