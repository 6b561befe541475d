// Runs a script file and prints what it logs:
//
//     runscript [--checked] [--loops N] FILE     checked: in the interpreter, not as machine code
//     runscript --check FILE...     compares with the lines that the files' comments expect

#include <cstdio>
#include <span>
#include <string_view>

#include "platform/basics/text_numbers.h"
#include "platform/basics/utf8.h"
#include "platform/files/program_folders.h"
#include "tools/runscript/script_runner.h"

namespace {

int Check(std::span<char*> files) {
    int failures = 0;
    for (const char* file : files) {
        const std::string problem = CheckScriptFile(PathFromCommandLine(file));
        std::printf("%s: %s\n", file, problem.empty() ? "ok" : problem.c_str());
        failures += problem.empty() ? 0 : 1;
    }
    return failures == 0 ? 0 : 1;
}

} // namespace

int main(int count, char** values) {
    std::span<char*> arguments(values + 1, static_cast<size_t>(count > 0 ? count - 1 : 0));
    if (arguments.size() > 1 && std::string_view(arguments[0]) == "--check") {
        return Check(arguments.subspan(1));
    }
    const bool isChecked = !arguments.empty() && std::string_view(arguments[0]) == "--checked";
    arguments = arguments.subspan(isChecked ? 1 : 0);
    int loops = 1;
    if (arguments.size() > 2 && std::string_view(arguments[0]) == "--loops") {
        loops = ParseInt(arguments[1]);
        arguments = arguments.subspan(2);
    }
    if (arguments.size() != 1) {
        std::fprintf(stderr,
                     "usage: runscript [--checked] [--loops N] FILE\n"
                     "       runscript --check FILE...\n");
        return 2;
    }
    const ScriptRun run = RunScriptFile(PathFromCommandLine(arguments[0]), loops, !isChecked);
    for (const std::string& line : run.lines) {
        std::printf("%s\n", ToUtf8(line).c_str());
    }
    return run.compiled ? 0 : 1;
}
