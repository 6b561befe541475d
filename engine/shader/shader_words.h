#pragma once

// Generated code is written in the words of HLSL. This puts those of another language in their
// place.

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct TextureSample {
    std::string_view texture;
    std::string place; // two components
    bool firstLevel = false;
    bool inVertexProgram = false;
};

struct ShaderWords {
    std::string (*word)(std::string_view word) = nullptr;    // null: it is HLSL, too
    std::function<std::string(const TextureSample&)> sample; // null: as it stands
    // Inputs and outputs of the program, "i.t0" being one word. They come before all others.
    std::vector<std::pair<std::string, std::string>> members;
    bool hasReferences = false; // "inout float4 a" is "thread float4 &a"
};

std::string ExchangeWords(std::string_view line, const ShaderWords& words);
