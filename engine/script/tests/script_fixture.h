#pragma once

// A program with the game's table, ready to compile and run.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/script/call.h"
#include "engine/script/compiler.h"

// int executeFunction(...): a handler that runs scripts
inline int32_t ExecuteFunction(ScriptCall& call) {
    const int index = FindScriptFunction(call.Program(), call.Text(0));
    std::vector<ScriptArgument> arguments;
    for (int i = 1; i < call.count; i++) {
        arguments.emplace_back(call, i);
    }
    return index < 0
               ? 0
               : RunScriptFunction(call.context, *FunctionAt(call.Program(), index), arguments);
}

class ScriptFixture : public testing::Test {
protected:
    ScriptFixture() {
        InitScriptState(state);
        state.log = [this](std::string_view line) {
            const std::lock_guard lock(logMutex);
            log.emplace_back(line);
        };
        compiler.api = &state.api;
        compiler.names = &state.names;
    }

    // Adds the entry functions, in braces on one line each, so that line numbers stay.
    std::unique_ptr<ScriptProgram> Compile(const std::string& text) {
        compiler.scriptCompileErrors.clear();
        compiler.compileFunctionName.clear();
        const std::string entries = "\nvoid OPEN() {} void LOOP() {} void CLOSE() {}";
        return CompileScript(compiler, state, WrapScriptText(text + entries));
    }

    // Compiles and calls the function named f.
    int32_t Run(const std::string& text, std::span<const ScriptArgument> arguments = {}) {
        program = Compile(text);
        EXPECT_THAT(compiler.scriptCompileErrors, testing::IsEmpty());
        const int index = program == nullptr ? -1 : FindScriptFunction(*program, "f");
        return index < 0 ? -1 : RunScriptFunction(context, *FunctionAt(*program, index), arguments);
    }

    ScriptState state;
    ScriptCompiler compiler;
    ScriptContext context{state, nullptr};
    std::unique_ptr<ScriptProgram> program;
    std::mutex logMutex; // parallel functions log, too
    std::vector<std::string> log;
};
