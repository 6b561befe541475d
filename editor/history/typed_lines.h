#pragma once

// Lines of the operation language that the user types into the 3D view.

#include <string>
#include <string_view>
#include <vector>

struct EditorProgram;

// The program's share.
struct TypedLines {
    std::vector<std::string> commandHistory; // those that name an operation, oldest first
    int commandHistoryCursor = -1;           // where Up and Down start from
    bool commandLineError = false;           // the last one failed
};

// Each is an undo step, whatever it does, so the line "UNDO" takes the one before it back and
// nothing else. One that fails is none; a tip shows why.
void ExecuteCommandLine(EditorProgram& program, std::string_view line);
