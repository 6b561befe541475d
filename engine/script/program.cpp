#include "engine/script/program.h"

#include <algorithm>
#include <cstring>

#include "engine/script/api.h"
#include "engine/script/context.h"
#include "engine/script/parallel.h"
#include "engine/script/syntax.h"

namespace {

ScriptStructDefinition FloatStruct(std::string_view name,
                                   std::initializer_list<const char*> fields) {
    ScriptStructDefinition definition;
    definition.name = name;
    for (const char* field : fields) {
        definition.fields.push_back({field, ScriptKind::Float, -1, definition.byteSize});
        definition.byteSize += 4;
    }
    return definition;
}

void ReleaseTexts(ScriptHeap& heap, ScriptFunction* function) {
    if (function != nullptr) {
        ReleaseTexts(heap, function->variables, function->data);
    }
}

} // namespace

const std::vector<ScriptStructDefinition>& BuiltInStructs() {
    static const std::vector<ScriptStructDefinition> structs = {
        FloatStruct("vector", {"x", "y", "z"}),
        FloatStruct("matrix", {"a11", "a21", "a31", "a41", "a12", "a22", "a32", "a42", "a13", "a23",
                               "a33", "a43", "a14", "a24", "a34", "a44"}),
        FloatStruct("pixel", {"x", "y"}),
        FloatStruct("quaternion", {"s", "x", "y", "z"}),
    };
    return structs;
}

ScriptFunction::ScriptFunction() = default;
ScriptFunction::~ScriptFunction() = default;

void ReleaseTexts(ScriptHeap& heap, const std::vector<ScriptVariable>& variables,
                  ScriptData& data) {
    for (const ScriptVariable& variable : variables) {
        if (variable.kind == ScriptKind::String && !data.cells.empty()) {
            ScriptCell& text = data.cells[static_cast<size_t>(variable.place) / sizeof(ScriptCell)];
            heap.Release(std::exchange(text.buffer, nullptr));
        }
    }
}

ScriptProgram::ScriptProgram(ScriptState& state)
    : state(state), structs(BuiltInStructs()), life(std::make_shared<char>()) {}

ScriptProgram::~ScriptProgram() {
    EndParallelFunctions(*this);
    ReleaseTexts(state.heap, globals, data);
    for (const auto& function : functions) {
        ReleaseTexts(state.heap, function.get());
    }
    for (ScriptFunction* entry : {OPEN.get(), LOOP.get(), CLOSE.get()}) {
        ReleaseTexts(state.heap, entry);
    }
    state.heap.Collect();
}

int FindScriptFunction(const ScriptProgram& program, std::string_view name) {
    const auto found = program.functionIndices.find(name);
    if (found != program.functionIndices.end()) {
        return found->second;
    }
    const auto inApi = program.api->functionIndices.find(name);
    return inApi == program.api->functionIndices.end()
               ? -1
               : static_cast<int>(program.functions.size()) + inApi->second;
}

const ScriptFunction* FunctionAt(const ScriptProgram& program, int index) {
    const int own = static_cast<int>(program.functions.size());
    if (index < 0 || index >= own + static_cast<int>(program.api->functions.size())) {
        return nullptr;
    }
    return index < own ? program.functions[index].get() : &program.api->functions[index - own];
}

int FindStructField(const ScriptStructDefinition& definition, std::string_view name) {
    const auto found = std::find_if(definition.fields.begin(), definition.fields.end(),
                                    [&](const ScriptField& field) { return field.name == name; });
    return found == definition.fields.end() ? -1
                                            : static_cast<int>(found - definition.fields.begin());
}

int FindVariableIndex(const std::vector<ScriptVariable>& variables, std::string_view name) {
    const auto found =
        std::find_if(variables.begin(), variables.end(),
                     [&](const ScriptVariable& variable) { return variable.name == name; });
    return found == variables.end() ? -1 : static_cast<int>(found - variables.begin());
}

int FindGlobalVariableIndex(const ScriptProgram& program, std::string_view name) {
    return FindVariableIndex(program.globals, name);
}

int FindLocalVariableIndex(const ScriptFunction& function, std::string_view name) {
    return FindVariableIndex(function.variables, name);
}

int VariableBytes(const std::vector<ScriptStructDefinition>& structs,
                  const ScriptVariable& variable) {
    switch (variable.kind) {
        case ScriptKind::IntArray:
        case ScriptKind::FloatArray:
            return 4 * variable.elementCount * std::max(1, variable.columns);
        case ScriptKind::Structure:
            return structs[variable.structIndex].byteSize * variable.elementCount *
                   std::max(1, variable.columns);
        case ScriptKind::String:
            return std::max(0, variable.elementCount);
        case ScriptKind::None:
        case ScriptKind::Int:
        case ScriptKind::Float:
        case ScriptKind::Hash:
            break;
    }
    return 4;
}

void ResetVariable(ScriptProgram& program, const ScriptVariable& variable, ScriptData& data) {
    const size_t bytes = static_cast<size_t>(VariableBytes(program.structs, variable));
    const size_t cell = static_cast<size_t>(variable.place) / sizeof(ScriptCell);
    if (variable.kind == ScriptKind::String) {
        if (variable.elementCount < 0) { // what the script allocated stays
            if (const ScriptBuffer* own = LoadBuffer(data.cells[cell]); own != nullptr) {
                std::fill_n(own->bytes.get(), own->size, '\0');
            }
            return;
        }
        ScriptBuffer* buffer = program.state.heap.Allocate(variable.elementCount);
        if (buffer != nullptr) {
            std::copy(variable.initialData.begin(), variable.initialData.end(),
                      buffer->bytes.get());
        }
        ReplaceBuffer(program.state.heap, data.cells[cell], buffer);
        return;
    }
    auto* target = reinterpret_cast<uint8_t*>(&data.cells[cell]);
    if (variable.initialised) {
        std::copy_n(variable.initialData.data(), std::min(bytes, variable.initialData.size()),
                    target);
    } else {
        std::memset(target, 0, bytes);
        if (variable.kind == ScriptKind::Hash) {
            data.cells[cell].i = -1;
        }
    }
}

void ResetFunctionVariables(ScriptFunction& function) {
    for (const ScriptVariable& variable : function.variables) {
        if (!IsFrameScalar(variable.kind) && variable.kind != ScriptKind::String) {
            ResetVariable(*function.program, variable, function.data);
        }
    }
}

void ResetScriptGlobals(ScriptProgram& program) {
    for (const ScriptVariable& variable : program.globals) {
        if (variable.kind == ScriptKind::Int || variable.kind == ScriptKind::Float) {
            ResetVariable(program, variable, program.data);
        }
    }
}

void ResetProgramVariables(ScriptProgram& program) {
    for (const auto& function : program.functions) {
        ResetFunctionVariables(*function);
    }
}

void ResetEntryFunctionVariables(ScriptProgram& program) {
    for (ScriptFunction* entry : {program.OPEN.get(), program.LOOP.get(), program.CLOSE.get()}) {
        if (entry != nullptr) {
            ResetFunctionVariables(*entry);
        }
    }
}

void ResetGlobalVariableByName(ScriptProgram& program, std::string_view name) {
    const int index = FindGlobalVariableIndex(program, name);
    if (index >= 0) {
        ResetVariable(program, program.globals[index], program.data);
    }
}
