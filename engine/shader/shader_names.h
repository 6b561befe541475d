#pragma once

// The names that effect code uses without assigning them, and what stands for them in the
// generated text.

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/shader/effect_state.h"
#include "engine/shader/operands.h"

enum class EffectStage { Vertex, Pixel };

struct ShaderName {
    Operand operand; // without a name: this pass doesn't have it
    int arrayLength = 0;
    bool isCopy = false;   // of an input, for functions
    bool isCommon = false; // one of CommonConstants
};

using ShaderNames = std::map<std::string, ShaderName, std::less<>>;

// In the functions that a program calls, fewer of its inputs and outputs can be seen.
ShaderNames NamesOfStage(const EffectCompilerState& state, EffectStage stage, int outputs,
                         bool inFunctions);

// The target has no shading language, only instructions.
bool IsAssemblyTarget(EffectTarget target);

// What instructions call a constant, "c.WORLD": effects can call theirs like a register, "a0".
std::string MarkedConstant(std::string_view name);

// Constants that every effect has. Shaders declare those that they use.
std::span<const EffectConstant> CommonConstants();

// What a vertex program hands to the pixel program, apart from the position.
struct Interpolant {
    int bit; // of VertexBits
    std::string_view output;
    std::string_view input;
    std::string_view member; // of the structure between the two
    std::string_view semantic;
};

std::span<const Interpolant> Interpolants();

// An input of the vertex program.
struct VertexInput {
    int bit;
    std::string_view name;
    std::string_view member;
    int components;
    std::string_view semantic;
    std::string_view attribute; // its name in OpenGL
};

// Of this vertex format.
std::vector<VertexInput> VertexInputs(int vertexFormat);
