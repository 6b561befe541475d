#pragma once

// Runs script files without an engine and keeps what they log.

#include <string>
#include <string_view>
#include <vector>

struct ScriptRun {
    bool isSound = false;           // it compiled, and none of its functions failed
    std::vector<std::string> lines; // what it logged and where it failed, or the compile errors
};

struct ScriptRunOptions {
    int loops = 1;
    bool nativeCode = true; // else in the interpreter
    double seconds = 60;    // after which a function is stopped
};

// Runs OPEN, so many times LOOP, and CLOSE. Included files lie beside the script.
ScriptRun RunScriptFile(std::string_view path, const ScriptRunOptions& options = {});
ScriptRun RunScriptText(std::string_view text, std::string_view folder = {},
                        const ScriptRunOptions& options = {});

// The lines that the script's comments expect: "LOGi(2 * 3); //> 6".
std::vector<std::string> ExpectedLines(std::string_view text);

// Nothing when the script logs what its comments expect, both ways, else the first difference.
std::string CheckScriptFile(std::string_view path);
