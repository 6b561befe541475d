#pragma once

// The record of one effect: what compiling its source gave, for whoever draws with it, and the
// error when the source was refused. Each compile has its own, so effects compile on any number of
// threads.

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/shader/render_state_block.h"

// ---- What the source declares ----

enum class ConstantKind { Matrix, Vector, Dword };

struct EffectConstant {
    std::string name;
    ConstantKind kind = ConstantKind::Vector;
    int arrayLength = 0;       // 0: no array
    std::vector<float> values; // written into the shader; empty: set while drawing
    int firstRegister = 0;     // in the constant buffer, in steps of four floats, when set by draws
};

// Registers that a constant takes in the constant buffer; of a Dword, too, which shaders read as a
// vector.
int ConstantRegisters(const EffectConstant& constant);

constexpr int maxConstantRegisters = 2048; // of one shader stage
constexpr int maxStageTextures = 16;

// Bits of the vertex format, and of what a vertex program hands to the pixel program.
enum VertexBits {
    vertexPosition = 0x4,
    vertexNormal = 0x8,
    vertexDiffuse = 0x10,
    vertexSpecular = 0x20,
    vertexTexture0 = 0x40,
    vertexTexture1 = 0x80,
    vertexTexture2 = 0x100,
    vertexTexture3 = 0x200,
    vertexTexture4 = 0x400, // from here on only between the two programs
    vertexBlend = 0x8000,   // bone numbers and weights
    vertexMorph = 0x20000,  // two positions and normals, in two streams; no other bit counts
    vertexTexture5 = 0x100000,
    vertexTexture6 = 0x200000,
    vertexTexture7 = 0x400000
};

// ---- What it became ----

struct GeneratedLine {
    std::string text;
    int sourceLine = -1; // of the effect's source, counted from 0; -1: stands for none
};

enum class RegisterType : uint8_t { Unused, Vector, Number, Matrix };

// The inside of a function.
struct ShaderCode {
    std::vector<RegisterType> registers; // r0 first
    std::vector<GeneratedLine> lines;
};

struct TranslatedFunction {
    GeneratedLine header; // "float4 f(inout float4 a,float b)"
    ShaderCode code;
};

// The extra functions that upscaling and sharpening need.
enum class FsrFunctions { None, Easu, Rcas };

// One stage of a pass in the words of HLSL; the writers put the target's frame around it.
struct StageProgram {
    std::vector<TranslatedFunction> functions;
    ShaderCode main;
    std::vector<std::string> usedConstants; // of those that every effect has
    bool functionsReadInputs = false;
    FsrFunctions fsr = FsrFunctions::None;
};

struct EffectPass {
    int outputs = 0; // VertexBits that the vertex program writes
    RenderStateBlock renderStates;
    StageProgram vertex;
    StageProgram pixel;
};

// ---- Errors ----

enum class EffectErrorKind {
    SemicolonInBraces,
    Loop,
    Parameters,
    Condition,
    RenderState,
    UndefinedFunction,
    UndefinedParameters,
    UndefinedVariable,
    NothingAssigned, // read before the first assignment
    UnusedVariable,
    Syntax,
    Modifiers // components that don't fit
};

struct EffectError {
    EffectErrorKind kind = EffectErrorKind::Syntax;
    int line = 0;       // of the source, counted from 0
    std::string text;   // the statement or word, without blanks
    std::string detail; // the name that is meant
};

// ---- The record ----

enum class EffectTarget {
    Hlsl, // shader models 4 and 5
    Glsl,
    Metal,
    Direct3D9, // HLSL of shader model 3
    // Instructions, for hardware without a shading language
    Direct3D9Assembly,
    ArbAssembly,
    Emulator
};

struct EffectCompilerState {
    // Set before the compile.
    int vertexAnimMode = 0;         // 0 or less: plain, 1: morphing, 2: skinned by two bones
    bool strictEffectCheck = false; // variables that are never read are errors

    EffectTarget target = EffectTarget::Hlsl;
    int vertexFormat = 0;
    std::vector<EffectConstant> constants;      // of the vertex stage
    std::vector<EffectConstant> pixelConstants; // written into the shader
    std::vector<std::string> pixelVectors; // set while drawing, in the order of their registers
    std::vector<std::string> textures;     // of the pixel stage, t0 first
    std::vector<std::string> vertexTextures;
    std::map<std::string, int> declarationLines; // of the source, by name
    bool depthOutput = false;                    // the pixel program writes the depth, too
    int selectedTechnique = -1;
    std::vector<EffectPass> passes; // of that technique; none: the source has no technique to draw

    std::optional<EffectError> error; // the first one
};

// The constant that draws set by this name, or null.
const EffectConstant* FindEffectDeclaration(const EffectCompilerState& state,
                                            std::string_view name);

// The message for the user, which names the line; empty without an error.
std::string FormatEffectParseError(const EffectCompilerState& state);
