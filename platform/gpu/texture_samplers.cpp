#include "platform/gpu/texture_samplers.h"

#include <map>
#include <unordered_map>

#include "platform/gpu/gpu.h"
#include "platform/shaders/hlsl.h"

namespace {

constexpr size_t headerWords = 5;
constexpr size_t idCountWord = 3; // of the header
constexpr uint32_t decorationBinding = 33, decorationDescriptorSet = 34;

// An instruction's first word holds its length in words, then one of these.
enum Operation : uint32_t { Variable = 59, Load = 61, Decorate = 71, SampledImage = 86 };

uint32_t FirstWord(uint32_t length, Operation operation) {
    return length << 16 | operation;
}

// False: the words are no SPIR-V.
template <typename Visitor>
bool ForEachInstruction(std::span<const uint32_t> spirv, const Visitor& visit) {
    for (size_t i = headerWords; i < spirv.size();) {
        const size_t length = spirv[i] >> 16;
        if (length == 0 || i + length > spirv.size()) {
            return false;
        }
        visit(spirv[i] & 0xFFFF, spirv.subspan(i, length));
        i += length;
    }
    return spirv.size() > headerWords;
}

struct LoadedValue {
    uint32_t type = 0, variable = 0;
};

// The sampler that a texture gets, made like the one that it is read with.
struct OwnSampler {
    uint32_t variable = 0, model = 0, binding = 0;
};

struct ShaderTextures {
    std::unordered_map<uint32_t, uint32_t> bindings; // by variable
    std::unordered_map<uint32_t, LoadedValue> loads; // by the value's number
    std::map<uint32_t, OwnSampler> samplers;         // by the texture's variable
};

void NoteInstruction(ShaderTextures& textures, uint32_t operation, std::span<const uint32_t> words,
                     uint32_t& idCount) {
    if (operation == Decorate && words.size() == 4 && words[2] == decorationBinding) {
        textures.bindings[words[1]] = words[3];
    } else if (operation == Load && words.size() >= 4) {
        textures.loads[words[2]] = {words[1], words[3]};
    } else if (operation == SampledImage && words.size() == 5) {
        const uint32_t texture = textures.loads[words[3]].variable;
        const uint32_t model = textures.loads[words[4]].variable;
        const auto binding = textures.bindings.find(texture);
        if (model != 0 && binding != textures.bindings.end() &&
            binding->second - textureBinding < gpuTextureCount &&
            !textures.samplers.contains(texture)) {
            const uint32_t own = binding->second - textureBinding + samplerBinding;
            textures.samplers[texture] = {idCount++, model, own};
        }
    }
}

} // namespace

std::vector<uint32_t> SeparateSamplers(std::span<const uint32_t> spirv) {
    std::vector<uint32_t> result(spirv.begin(), spirv.end());
    ShaderTextures textures;
    uint32_t idCount = spirv.size() > headerWords ? spirv[idCountWord] : 0;
    const bool isWhole =
        ForEachInstruction(spirv, [&](uint32_t operation, std::span<const uint32_t> words) {
            NoteInstruction(textures, operation, words, idCount);
        });
    if (!isWhole || textures.samplers.empty()) {
        return result;
    }
    result.resize(headerWords);
    const auto add = [&result](std::initializer_list<uint32_t> words) {
        result.insert(result.end(), words);
    };
    ForEachInstruction(spirv, [&](uint32_t operation, std::span<const uint32_t> words) {
        if (operation == SampledImage) {
            const auto own = textures.samplers.find(textures.loads[words[3]].variable);
            if (own != textures.samplers.end()) {
                const uint32_t sampler = idCount++;
                add({FirstWord(4, Load), textures.loads[words[4]].type, sampler,
                     own->second.variable});
                add({words[0], words[1], words[2], words[3], sampler});
                return;
            }
        }
        result.insert(result.end(), words.begin(), words.end());
        for (const auto& [texture, own] : textures.samplers) {
            if (operation == Decorate && words[1] == own.model &&
                words[2] == decorationDescriptorSet) {
                add({words[0], own.variable, decorationDescriptorSet, words[3]});
                add({words[0], own.variable, decorationBinding, own.binding});
            } else if (operation == Variable && words[2] == own.model) {
                add({words[0], words[1], own.variable, words[3]});
            }
        }
    });
    result[idCountWord] = idCount;
    return result;
}
