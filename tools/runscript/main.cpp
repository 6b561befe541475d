// Runs a script file and prints what it logs:
//
//     runscript [--checked] [--loops N] [--seconds N] FILE
//     runscript --check FILE...     compares with the lines that the files' comments expect
//
// --checked runs it in the interpreter, not as machine code, and --seconds stops functions that
// last longer, which otherwise get a minute. Ends with 1 when the script doesn't compile or fails.

#include <cstdio>
#include <span>
#include <string_view>

#include "platform/basics/help_option.h"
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
    ScriptRunOptions options;
    while (arguments.size() > 1) {
        const std::string_view option = arguments[0];
        const bool hasNumber = arguments.size() > 2;
        if (option == "--checked") {
            options.nativeCode = false;
        } else if (option == "--loops" && hasNumber) {
            options.loops = ParseInt(arguments[1]);
        } else if (option == "--seconds" && hasNumber) {
            options.seconds = ParseFloat(arguments[1]);
        } else {
            break;
        }
        arguments = arguments.subspan(option == "--checked" ? 1 : 2);
    }
    const bool isAsked = AsksForHelp(count, values);
    if (isAsked || arguments.size() != 1) {
        std::fprintf(isAsked ? stdout : stderr,
                     "usage: runscript [--checked] [--loops N] [--seconds N] FILE\n"
                     "       runscript --check FILE...\n");
        return isAsked ? 0 : 2;
    }
    const ScriptRun run = RunScriptFile(PathFromCommandLine(arguments[0]), options);
    for (const std::string& line : run.lines) {
        std::printf("%s\n", ToUtf8(line).c_str());
    }
    return run.isSound ? 0 : 1;
}
