#pragma once

// Lines of the script editor that the compiler complained about, to mark them and to jump to the
// first one.

#include <string>
#include <vector>

struct EditorProgram;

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

// After CompileProjectScript has failed: tells the user, and takes its errors over.
void ReportScriptErrors(EditorProgram& program);
// After compiling a single function, which begins at this line of the editor. Empties the
// compiler's list.
void ReportFunctionErrors(ScriptErrors& errors, std::vector<std::string>& scriptCompileErrors,
                          int lineOffset);
