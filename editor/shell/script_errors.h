#pragma once

// Lines of the script editor that the compiler complained about, to mark them and to jump to the
// first one.

#include <string>
#include <string_view>
#include <vector>

struct EditorProgram;
struct ScriptCompiler;

struct ScriptErrorLine {
    std::string message; // up to 1,024 characters
    int line = 0;
};

// The session's share. Whoever shows another script empties the list.
struct ScriptErrors {
    std::vector<ScriptErrorLine> lines; // also those of earlier compiles
    int firstErrorLine = 0;
    int shownLine = 0;
};

// After compiling a whole script: tells the user, and takes the errors over from the compiler.
void ReportScriptErrors(EditorProgram& program, ScriptCompiler& compiler);
// After compiling a single function, which begins at this line of the editor.
void ReportFunctionErrors(ScriptErrors& errors, ScriptCompiler& compiler, int lineOffset);
