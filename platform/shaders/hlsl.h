#pragma once

// HLSL text (shader models 4 and 5) to SPIR-V, at run time and on any number of threads.
//
// Where a shader finds its things, so that two stages that were compiled apart fit together:
//   descriptor set    0 vertex stage, 1 pixel stage
//   binding           register bN at N, tN at textureBinding + N, sN at samplerBinding + N
//   vertex inputs     at VertexSemanticLocation of their semantic, in whatever order they stand
//   stage to stage    at the same locations
//
// So every cbuffer, texture and sampler must name its register, and every input and output a
// semantic that has a location. Global variables are static or stand in a cbuffer.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

constexpr int textureBinding = 16;
constexpr int samplerBinding = 48;

enum class ShaderStage { Vertex, Pixel };

struct HlslSource {
    ShaderStage stage = ShaderStage::Vertex;
    std::string_view text;
    std::string entryPoint; // "RenderPassVS0", also in the SPIR-V
};

struct CompiledHlsl {
    std::vector<uint32_t> spirv; // empty: refused
    std::string messages; // a line each, "(line,column): text", lines counted in the given text
};

// Matrices are packed row by row. Results are kept in the cache folder by a hash of all that they
// depend on; without such a folder nothing is kept.
CompiledHlsl CompileHlsl(const HlslSource& source, const std::string& cacheFolder = {});

// Location of a vertex input such as "POSITION0" or "TEXCOORD3", letter case and a missing 0 aside;
// -1: unknown.
int VertexSemanticLocation(std::string_view semantic);
