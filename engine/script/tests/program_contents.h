#pragma once

// What a program's variables hold, as a text to compare. All NaNs are the same, because the bits
// that tell them apart depend on the order of operands.

#include <cmath>
#include <cstring>
#include <string>

#include "engine/script/program.h"

inline void AddWords(std::string& contents, const char* data, int count, bool areFloats) {
    for (int i = 0; i < count; i++) {
        int32_t word;
        std::memcpy(&word, data + 4 * i, sizeof(word));
        float number;
        std::memcpy(&number, &word, sizeof(number));
        contents += areFloats && std::isnan(number) ? " nan" : " " + std::to_string(word);
    }
}

inline void AddVariable(std::string& contents, const ScriptProgram& program,
                        const ScriptVariable& variable, const ScriptData& data) {
    const char* place = reinterpret_cast<const char*>(data.cells.data()) + variable.place;
    contents += variable.name + ":";
    if (variable.kind == ScriptKind::String) {
        const ScriptBuffer* buffer = reinterpret_cast<const ScriptCell*>(place)->buffer;
        contents += buffer == nullptr
                        ? " none"
                        : " " + std::string(buffer->bytes.get(), static_cast<size_t>(buffer->size));
    } else if (variable.kind == ScriptKind::Structure) {
        const ScriptStructDefinition& type = program.structs[variable.structIndex];
        const int bytes = VariableBytes(program.structs, variable);
        for (int start = 0; start < bytes; start += type.byteSize) {
            for (const ScriptField& field : type.fields) {
                const int words =
                    field.kind == ScriptKind::String ? (field.count + 3) / 4 : field.count;
                if (field.kind != ScriptKind::Structure) { // its members follow
                    AddWords(
                        contents, place + start + field.offset, words,
                        field.kind == ScriptKind::Float || field.kind == ScriptKind::FloatArray);
                }
            }
        }
    } else {
        AddWords(contents, place, VariableBytes(program.structs, variable) / 4,
                 variable.kind == ScriptKind::Float || variable.kind == ScriptKind::FloatArray);
    }
    contents += '\n';
}

inline std::string ContentsOf(const ScriptProgram& program) {
    std::string contents;
    for (const ScriptVariable& variable : program.globals) {
        AddVariable(contents, program, variable, program.data);
    }
    for (const auto& function : program.functions) {
        for (const ScriptVariable& variable : function->variables) {
            if (!IsFrameScalar(variable.kind)) {
                AddVariable(contents, program, variable, function->data);
            }
        }
    }
    return contents;
}
