#pragma once

// What a compiled shader reads and writes, taken from its SPIR-V.

#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct ShaderInterface {
    std::string entryPoint;  // empty: the words are no SPIR-V
    std::vector<int> inputs; // locations, ascending
    std::vector<int> outputs;
};

ShaderInterface ReadShaderInterface(std::span<const uint32_t> spirv);

// Why the two can't draw together; empty: they can.
std::string FindInterfaceProblem(const ShaderInterface& vertexShader,
                                 const ShaderInterface& pixelShader);
