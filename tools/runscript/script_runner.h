#pragma once

// Runs script files without an engine and keeps what they log.

#include <string>
#include <string_view>
#include <vector>

struct ScriptRun {
    bool compiled = false;
    std::vector<std::string> lines; // what it logged, or the compile errors
};

// Runs OPEN, so many times LOOP, and CLOSE, as machine code or in the interpreter. Included files
// lie beside the script.
ScriptRun RunScriptFile(std::string_view path, int loops = 1, bool nativeCode = true);
ScriptRun RunScriptText(std::string_view text, std::string_view folder = {}, int loops = 1,
                        bool nativeCode = true);

// The lines that the script's comments expect: "LOGi(2 * 3); //> 6".
std::vector<std::string> ExpectedLines(std::string_view text);

// Nothing when the script logs what its comments expect, both ways, else the first difference.
std::string CheckScriptFile(std::string_view path);
