#include <algorithm>

#include "engine/script/compiler.h"
#include "engine/script/function_compiler.h"
#include "engine/script/native_code.h"
#include "engine/script/parallel.h"
#include "engine/script/syntax.h"

namespace {

constexpr size_t maximumErrors = 1000; // who has more can't read them
constexpr size_t longestQuote = 500;

// Control characters of the source become blanks.
std::string CleanText(std::string_view text) {
    std::string clean(text.substr(0, longestQuote));
    std::replace_if(
        clean.begin(), clean.end(), [](char c) { return static_cast<unsigned char>(c) < ' '; },
        ' ');
    return clean;
}

void AddError(ScriptCompiler& compiler, const std::string& function, std::string_view message,
              std::string_view text) {
    if (compiler.scriptCompileErrors.size() >= maximumErrors) {
        return;
    }
    // The program's opening brace stands on a line of its own before the text.
    const int line = compiler.compileLine;
    std::string error = "In line " + std::to_string(ScriptLineOf(compiler, line) - 1) + ", ";
    if (const IncludedText* included = FindIncludedText(compiler, line)) {
        error += "In file \"" + CleanText(included->name) + "\" line " +
                 std::to_string(line - included->firstLine + 1) + ", ";
    }
    if (!function.empty()) {
        error += "In function " + function + ", ";
    }
    error += '"' + CleanText(text) + "\" -> [" + std::string(message) + "]";
    compiler.scriptCompileErrors.push_back(std::move(error));
}

void CheckConflicts(ScriptCompiler& compiler, const std::vector<ScriptVariable>& variables,
                    const ScriptFunction* function) {
    for (const ScriptVariable& variable : variables) {
        if (compiler.api->nameIndices.contains(variable.name)) {
            compiler.compileLine = variable.declarationLine;
            ReportCompileError(
                compiler, "redefinition of variable (conflict with constants)",
                function == nullptr
                    ? variable.name
                    : "variable \"" + variable.name + "\" in function \"" + function->name + "\"");
        }
    }
}

std::vector<ScriptFunction*> AllFunctions(ScriptProgram& program) {
    std::vector<ScriptFunction*> functions;
    for (ScriptFunction* entry : {program.OPEN.get(), program.LOOP.get(), program.CLOSE.get()}) {
        if (entry != nullptr) {
            functions.push_back(entry);
        }
    }
    for (const auto& function : program.functions) {
        functions.push_back(function.get());
    }
    return functions;
}

// What outlasts a call.
void InitData(ScriptFunction& function) {
    for (const ScriptVariable& variable : function.variables) {
        if (!IsFrameScalar(variable.kind)) {
            ResetVariable(*function.program, variable, function.data);
        }
    }
}

void InitData(ScriptProgram& program) {
    for (const ScriptVariable& variable : program.globals) {
        ResetVariable(program, variable, program.data);
    }
}

void CompileWithVariables(ScriptCompiler& compiler, ScriptFunction& function) {
    compiler.compileFunctionName = function.name;
    CompileScriptFunction(compiler, function);
    InitData(function);
    function.syntax.reset();
}

ScriptFunction* FindOwnFunction(ScriptProgram& program, std::string_view name) {
    const std::vector<ScriptFunction*> functions = AllFunctions(program);
    const auto found = std::find_if(functions.begin(), functions.end(),
                                    [&](const ScriptFunction* f) { return f->name == name; });
    return found == functions.end() ? nullptr : *found;
}

void SwapCode(ScriptFunction& a, ScriptFunction& b) {
    std::swap(a.parameters, b.parameters); // they may have other names
    std::swap(a.variables, b.variables);
    std::swap(a.code, b.code);
    std::swap(a.lines, b.lines);
    std::swap(a.isErrorLogged, b.isErrorLogged);
    std::swap(a.texts, b.texts);
    std::swap(a.jumpTables, b.jumpTables);
    std::swap(a.frameCells, b.frameCells);
    std::swap(a.initialCells, b.initialCells);
    std::swap(a.dataCell, b.dataCell);
    std::swap(a.globalsCell, b.globalsCell);
    std::swap(a.frameCell, b.frameCell);
    std::swap(a.textCells, b.textCells);
    std::swap(a.ownsTexts, b.ownsTexts);
    std::swap(a.hasWholeResult, b.hasWholeResult);
    std::swap(a.nativeCode, b.nativeCode);
    std::swap(a.nativeEntry, b.nativeEntry);
    std::swap(a.data.cells, b.data.cells);
}

// They may name data that goes. Compiled code counts on their number.
void ForgetKeptArguments(ScriptProgram& program) {
    for (ScriptFunction* function : AllFunctions(program)) {
        std::ranges::fill(function->keptArguments, ScriptCell{});
    }
}

} // namespace

const IncludedText* FindIncludedText(const ScriptCompiler& compiler, int line) {
    const std::vector<IncludedText>& texts = compiler.includedTexts; // in the order of their lines
    const auto next = std::ranges::upper_bound(texts, line, {}, &IncludedText::firstLine);
    return next == texts.begin() ? nullptr : &*std::prev(next);
}

int ScriptLineOf(const ScriptCompiler& compiler, int line) {
    while (const IncludedText* included = FindIncludedText(compiler, line)) {
        line = included->includeLine;
    }
    return line;
}

void ReportCompileError(ScriptCompiler& compiler, std::string_view message, std::string_view text) {
    AddError(compiler, compiler.compileFunctionName, message, text);
}

void ReportCompileErrorPlain(ScriptCompiler& compiler, std::string_view message,
                             std::string_view text) {
    AddError(compiler, "", message, text);
}

void LinkScriptProgram(ScriptCompiler& compiler, ScriptProgram& program) {
    program.api = compiler.api;
    program.names = compiler.names;
    const std::vector<ScriptFunction*> functions = AllFunctions(program);
    CheckConflicts(compiler, program.globals, nullptr);
    for (const ScriptFunction* function : functions) {
        CheckConflicts(compiler, function->variables, function);
    }
    const auto requireEntry = [&](const auto& entry, const std::string& name) {
        if (entry == nullptr) {
            compiler.scriptCompileErrors.push_back("In line 0,  -> [Missing " + name +
                                                   "() definition.]");
        }
    };
    requireEntry(program.OPEN, "OPEN");
    requireEntry(program.LOOP, "LOOP");
    requireEntry(program.CLOSE, "CLOSE");

    InitData(program);
    FindWholeResults(compiler, functions);
    FindKeptArguments(program, functions);
    for (ScriptFunction* function : functions) {
        CompileWithVariables(compiler, *function);
    }
    if (compiler.scriptCompileErrors.empty() && compiler.nativeCode && !compiler.debugMode) {
        CompileNativeCode(functions);
    }
    compiler.compileFunctionName = "main code";
    program.definitions = program.source->definitions;
    for (const IncludedText& included : compiler.includedTexts) {
        program.includedTexts.push_back(included.name);
    }
    program.source.reset();
}

void RestartScriptProgram(ScriptProgram& program) {
    ReleaseTexts(program.state.heap, program.globals, program.data);
    InitData(program);
    for (ScriptFunction* function : AllFunctions(program)) {
        ReleaseTexts(program.state.heap, function->variables, function->data);
        InitData(*function);
    }
    ForgetKeptArguments(program);
}

std::unique_ptr<ScriptProgram> CompileScript(ScriptCompiler& compiler, ScriptState& state,
                                             std::string_view text) {
    ScriptSourceStream stream;
    ScriptTextToStream(compiler, stream, text);
    auto program = std::make_unique<ScriptProgram>(state);
    if (ParseScriptSource(compiler, *program, stream)) {
        LinkScriptProgram(compiler, *program);
    }
    return compiler.scriptCompileErrors.empty() ? std::move(program) : nullptr;
}

bool RecompileScriptFunction(ScriptCompiler& compiler, ScriptProgram& program,
                             std::string_view name, std::string_view text, int firstLine) {
    ScriptFunction* const target = FindOwnFunction(program, name);
    if (target == nullptr) {
        return false;
    }
    ScriptSourceStream stream;
    ScriptTextToStream(compiler, stream, text, program.definitions);
    program.source = stream.source;
    const int64_t dataBytes = program.dataBytes;

    ScriptFunction function;
    function.name = target->name;
    function.parameters = target->parameters;
    function.isParallel = target->isParallel;
    function.isEntry = target->isEntry;
    function.keptArguments = target->keptArguments;
    function.program = &program;
    ParseFunctionText(compiler, function, stream);
    CheckConflicts(compiler, function.variables, &function);
    if (compiler.scriptCompileErrors.empty()) {
        ScriptFunction* const replacement = &function;
        FindWholeResults(compiler, {&replacement, 1});
        CompileWithVariables(compiler, function);
    }
    for (ScriptLine& statement : function.lines) {
        statement.line += firstLine;
        statement.includedText = -1; // the program has the texts of its own compile only
    }
    bool isSound = compiler.scriptCompileErrors.empty();
    std::optional<ScriptThreadsPause> pause;
    if (isSound) {
        pause.emplace(program);
        compiler.stoppedFunctions = pause->stoppedFunctions;
        SwapCode(*target, function);
        // Native functions can only call each other, and may have the old one in themselves.
        if (function.nativeCode != nullptr && !CompileNativeCode(AllFunctions(program))) {
            compiler.scriptCompileErrors.push_back("No memory for the code.");
            SwapCode(*target, function);
            isSound = false;
        }
    }
    if (isSound) {
        ForgetKeptArguments(program);
        program.formerCode.push_back({function.nativeCode, std::move(function.texts)});
    }
    // What is left are the old variables, or those of the attempt.
    program.dataBytes = isSound ? program.dataBytes : dataBytes;
    program.dataBytes -=
        isSound ? static_cast<int64_t>(function.data.cells.size() * sizeof(ScriptCell)) : 0;
    ReleaseTexts(program.state.heap, function.variables, function.data);
    program.source.reset();
    return isSound;
}
