#include "engine/script/auxiliary_programs.h"

#include <algorithm>

#include "engine/script/compiler.h"

AuxiliaryLanguage::AuxiliaryLanguage(std::span<const ScriptNameEntry> constants,
                                     std::span<const ScriptApiEntry> functions, int capacity)
    : capacity(std::min(capacity, maximumVariables)) {
    AddScriptNames(api, constants);
    AddScriptFunctions(api, functions);
    InitScriptNames(names, api);
}

AuxiliaryProgram CompileAuxiliaryProgram(AuxiliaryLanguage& language, ScriptState& state,
                                         std::string_view text) {
    ScriptCompiler compiler;
    compiler.api = &language.api;
    compiler.names = &language.names;
    compiler.variableCapacity = language.capacity;
    std::unique_ptr<ScriptProgram> program = CompileScript(compiler, state, WrapScriptText(text));
    return {std::move(program), std::move(compiler.scriptCompileErrors)};
}
