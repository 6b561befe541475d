#pragma once

// Writes the text of a program line by line. Only the writers of targets include this.

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "engine/shader/effect_state.h"
#include "engine/shader/shader_text.h"
#include "engine/shader/shader_words.h"

struct ProgramWriter {
    const EffectCompilerState& state;
    const ShaderWords* words = nullptr; // null: HLSL
    ShaderText result = {};
    int depth = 0; // of braces
};

// Indented by the braces around it.
void AddLine(ProgramWriter& writer, std::string_view line, int sourceLine = -1);
void AddLines(ProgramWriter& writer, std::initializer_list<std::string_view> lines);

// A line that declares what the source calls so.
void AddDeclaration(ProgramWriter& writer, std::string_view line, const std::string& name);

// From here on lines are given in HLSL and written in the writer's words.
void AddCodeLine(ProgramWriter& writer, std::string_view line, int sourceLine = -1);
void AddCode(ProgramWriter& writer, const ShaderCode& code);
void AddRegisters(ProgramWriter& writer, const ShaderCode& code);
void AddFunctions(ProgramWriter& writer, const StageProgram& program);

// The vertex program between its braces, without what it returns.
void AddVertexBody(ProgramWriter& writer, const EffectPass& pass);

// Vertices have bone numbers and weights.
bool HasBones(const EffectCompilerState& state);

// Constants with a value that the program can use: its own ones and those of every effect that it
// reads.
std::vector<const EffectConstant*> DefinedConstants(const std::vector<EffectConstant>& constants,
                                                    const StageProgram& program);

// For texts that both stages share: constants with a value that any pass can use. Those of every
// effect that both stages read are among the first ones only.
std::vector<const EffectConstant*> VertexDefinitions(const EffectCompilerState& state);
std::vector<const EffectConstant*> PixelDefinitions(const EffectCompilerState& state);

// What such a text calls a constant of the pixel stage: "ps_a" if the vertex stage has an "a", too.
std::string PixelConstantName(const EffectCompilerState& state, const std::string& name);

// "1.00000000f,0.50000000f"
std::string ValueText(const EffectConstant& constant);
