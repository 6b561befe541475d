#pragma once

// Which globals other threads may be using.
//
// The engine finds functions by their names and runs some of them on threads of their own. OPEN,
// LOOP and CLOSE have no names for it, and one of them runs at a time: what only they use is
// theirs.

#include <cstdint>
#include <vector>

struct ScriptProgram;

// For each global variable of a compiled program.
std::vector<bool> FindSharedGlobals(const ScriptProgram& program);

// The variable that lies at the offset in the program's data.
int GlobalAt(const ScriptProgram& program, int64_t offset);
