#pragma once

// Generated code is written in the words of HLSL. This puts those of another language in their
// place.

#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct TextureSample {
    std::string_view texture;
    std::string place; // two components
    bool firstLevel = false;
};

struct ShaderWords {
    std::string (*word)(std::string_view word);
    std::string (*sample)(const TextureSample& sample);
    // Inputs and outputs of the program, "i.t0" being one word. They come before all others.
    std::vector<std::pair<std::string, std::string>> members;
};

std::string ExchangeWords(std::string_view line, const ShaderWords& words);
