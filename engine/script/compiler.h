#pragma once

// Compiling scripts.
//
//     ScriptCompiler compiler;
//     compiler.api = &session.script.api;
//     compiler.names = &session.script.names;
//     std::unique_ptr<ScriptProgram> program =
//         CompileScript(compiler, session.script, WrapScriptText(text)); // null: compiler.errors
//
// The road: source_stream.h cuts the text into tokens; ParseScriptSource reads declarations and
// keeps each function as a tree of statements (syntax.h); LinkScriptProgram compiles the trees to
// instructions (instructions.h).

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/script/context.h"
#include "engine/script/source_stream.h"

// Its lines get numbers of their own, behind those of the script.
struct IncludedText {
    std::string name;
    int firstLine = 0;
    int includeLine = 0; // where it is included; maybe in another one
};

// The state of one compile.
struct ScriptCompiler {
    const ScriptApi* api = nullptr;
    ScriptNames* names = nullptr;
    bool debugMode = false; // also reports string variables that never get a text
    bool nativeCode = true; // unless in debug mode; else the interpreter runs the program
    int variableCapacity = maximumVariables; // of the program, and of each function

    // The text of an include file; no value: there is none. Not set: nothing can be included.
    std::function<std::optional<std::string>(std::string_view name)> readInclude;

    std::vector<IncludedText> includedTexts;
    std::vector<std::string> scriptCompileErrors;
    std::vector<std::string> stoppedFunctions; // see RecompileScriptFunction
    int compileLine = 0;                       // of the source, counted from 1
    std::string compileFunctionName;           // empty before the first function
};

// Null: the line is the script's own.
const IncludedText* FindIncludedText(const ScriptCompiler& compiler, int line);
// Of the script: for a line of an included text, the one that includes it.
int ScriptLineOf(const ScriptCompiler& compiler, int line);

// Reads the declarations and functions. False: there were errors that hide all further ones.
bool ParseScriptSource(ScriptCompiler& compiler, ScriptProgram& program,
                       ScriptSourceStream& stream);

// Reads a function's text from its opening brace on.
void ParseFunctionText(ScriptCompiler& compiler, ScriptFunction& function,
                       ScriptSourceStream& stream);

// Binds the names and compiles the functions. The program can run when there were no errors.
void LinkScriptProgram(ScriptCompiler& compiler, ScriptProgram& program);
// All variables are as they were then: when a game starts. None of its functions runs.
void RestartScriptProgram(ScriptProgram& program);

// All of it. Null: there were errors.
std::unique_ptr<ScriptProgram> CompileScript(ScriptCompiler& compiler, ScriptState& state,
                                             std::string_view text);

// Replaces the code of a function while the game runs, but not during a call of it. The text holds
// its header and its body; the parameters keep their types. It starts in line `firstLine` of the
// script, from which run-time errors count; the compiler's messages count from 0. False: there were
// errors, or there is no such function, and the old code stays. Threads go on with the new code,
// but for those whose function doesn't end soon: they are stopped, and the compiler names them.
bool RecompileScriptFunction(ScriptCompiler& compiler, ScriptProgram& program,
                             std::string_view name, std::string_view text, int firstLine);

// "In line 12, In function LOOP, "text" -> [message]". The plain form leaves out the function.
void ReportCompileError(ScriptCompiler& compiler, std::string_view message, std::string_view text);
void ReportCompileErrorPlain(ScriptCompiler& compiler, std::string_view message,
                             std::string_view text);
