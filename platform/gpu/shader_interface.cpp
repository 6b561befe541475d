#include "platform/gpu/shader_interface.h"

#include <algorithm>
#include <unordered_map>

namespace {

constexpr size_t headerWords = 5;
constexpr uint32_t magicNumber = 0x07230203;
constexpr uint32_t storageInput = 1;
constexpr uint32_t storageOutput = 3;
constexpr uint32_t decorationLocation = 30;

// An instruction's first word holds its length in words, then one of these.
enum Operation : uint32_t { EntryPoint = 15, Variable = 59, Decorate = 71 };

// A text in SPIR-V: four letters to a word, ended by a 0.
std::string ReadText(std::span<const uint32_t> words) {
    std::string text;
    for (const uint32_t word : words) {
        for (int shift = 0; shift < 32; shift += 8) {
            const char letter = static_cast<char>(word >> shift & 0xFF);
            if (letter == 0) {
                return text;
            }
            text += letter;
        }
    }
    return text;
}

} // namespace

ShaderInterface ReadShaderInterface(std::span<const uint32_t> spirv) {
    ShaderInterface result;
    if (spirv.size() < headerWords || spirv[0] != magicNumber) {
        return result;
    }
    std::unordered_map<uint32_t, int> locations; // by the variable's number
    for (size_t i = headerWords; i < spirv.size();) {
        const size_t length = spirv[i] >> 16;
        if (length == 0 || i + length > spirv.size()) {
            return {};
        }
        const auto words = spirv.subspan(i, length);
        const uint32_t operation = words[0] & 0xFFFF;
        if (operation == EntryPoint && length > 3) {
            result.entryPoint = ReadText(words.subspan(3));
        } else if (operation == Decorate && length == 4 && words[2] == decorationLocation) {
            locations[words[1]] = static_cast<int>(words[3]);
        } else if (operation == Variable && length >= 4 && locations.contains(words[2])) {
            if (words[3] == storageInput) {
                result.inputs.push_back(locations[words[2]]);
            } else if (words[3] == storageOutput) {
                result.outputs.push_back(locations[words[2]]);
            }
        }
        i += length;
    }
    std::sort(result.inputs.begin(), result.inputs.end());
    std::sort(result.outputs.begin(), result.outputs.end());
    return result;
}

std::string FindInterfaceProblem(const ShaderInterface& vertexShader,
                                 const ShaderInterface& pixelShader) {
    if (std::includes(vertexShader.outputs.begin(), vertexShader.outputs.end(),
                      pixelShader.inputs.begin(), pixelShader.inputs.end())) {
        return {};
    }
    return "The pixel shader " + pixelShader.entryPoint + " reads values that the vertex shader " +
           vertexShader.entryPoint + " doesn't write.";
}
