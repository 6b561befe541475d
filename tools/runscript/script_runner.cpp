#include "tools/runscript/script_runner.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <utility>

#include "engine/script/call.h"
#include "engine/script/compiler.h"
#include "engine/script/gate.h"
#include "engine/script/parallel.h"
#include "engine/script/script_file.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"

namespace {

// What the engine keeps silent goes to the output here.
int32_t LogText(ScriptCall& call) {
    PrintScriptDebug(call.context.state, call.Text(0));
    return 0;
}

int32_t LogInt(ScriptCall& call) {
    PrintScriptDebug(call.context.state, std::to_string(call.Int(0)));
    return 0;
}

int32_t LogFloat(ScriptCall& call) {
    PrintScriptDebug(call.context.state, FormatFixed(call.Float(0), 6));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"LOG", LogText}, {"debug", LogText}, {"LOGi", LogInt}, {"LOGf", LogFloat}};

void AddError(ScriptRun& run, const ScriptState& state, const std::string& function,
              const ScriptError& error) {
    run.isSound = false;
    PrintScriptDebug(
        state, function + " failed in line " + std::to_string(error.line) + ": " + error.message);
}

// As at the stop of a game, but nobody can be asked how long to wait: endless ones get the usual
// time. They have no caller that would report their error.
void EndParallels(const ScriptProgram& program, ScriptRun& run) {
    const std::function<bool()> keepAlive = std::exchange(program.state.keepAlive, nullptr);
    EndParallelFunctions(program);
    program.state.keepAlive = keepAlive;
    if (const std::optional<ScriptError> error = TakeThreadError(program.state)) {
        AddError(run, program.state, "A parallel function", *error);
    }
}

} // namespace

ScriptRun RunScriptText(std::string_view text, std::string_view folder,
                        const ScriptRunOptions& options) {
    ScriptRun run;
    ScriptState state;
    InitScriptState(state);
    BindScriptHandlers(state.api, handlers);
    std::mutex linesMutex; // parallel functions log, too
    state.log = [&](std::string_view line) {
        const std::lock_guard lock(linesMutex);
        run.lines.emplace_back(line);
    };

    ScriptCompiler compiler = MakeScriptCompiler(state, folder);
    compiler.nativeCode = options.nativeCode;
    const std::unique_ptr<ScriptProgram> program =
        CompileScript(compiler, state, WrapScriptText(text));
    if (program == nullptr) {
        run.lines = compiler.scriptCompileErrors;
        return run;
    }
    run.isSound = true;
    ScriptContext context(state, nullptr);
    double end = 0;
    state.keepAlive = [&] { return ClockSeconds() > end; };
    const auto call = [&](const ScriptFunction& function) {
        end = ClockSeconds() + options.seconds;
        RunScriptFunctionFloat(context, function);
        if (context.failed) {
            AddError(run, state, function.name, ErrorOf(context));
        }
    };
    call(*program->OPEN);
    for (int i = 0; i < options.loops; i++) {
        call(*program->LOOP);
    }
    EndParallels(*program, run);
    call(*program->CLOSE);
    EndParallels(*program, run);
    return run;
}

ScriptRun RunScriptFile(std::string_view path, const ScriptRunOptions& options) {
    const std::optional<std::string> text = ReadScriptFile(path);
    if (!text) {
        return {false, {"can't read " + std::string(path)}};
    }
    return RunScriptText(*text, FolderOfPath(path), options);
}

std::vector<std::string> ExpectedLines(std::string_view text) {
    constexpr std::string_view mark = "//> ";
    std::vector<std::string> lines;
    for (size_t found = text.find(mark); found != std::string_view::npos;
         found = text.find(mark, found)) {
        found += mark.size();
        const size_t end = std::min(text.find_first_of("\r\n", found), text.size());
        lines.emplace_back(text.substr(found, end - found));
    }
    return lines;
}

std::string CheckScriptFile(std::string_view path) {
    const std::vector<std::string> expected = ExpectedLines(ReadScriptFile(path).value_or(""));
    for (const bool nativeCode : {false, true}) {
        const std::vector<std::string> lines =
            RunScriptFile(path, {.nativeCode = nativeCode}).lines;
        for (size_t i = 0; i < std::max(lines.size(), expected.size()); i++) {
            const std::string got = i < lines.size() ? "\"" + lines[i] + "\"" : "nothing";
            const std::string wanted = i < expected.size() ? "\"" + expected[i] + "\"" : "nothing";
            if (got != wanted) {
                return std::string(nativeCode ? "machine code: " : "interpreter: ") + "line " +
                       std::to_string(i + 1) + " of the output is " + got + ", expected " + wanted;
            }
        }
    }
    return expected.empty() ? "it expects nothing" : "";
}
