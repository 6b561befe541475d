#pragma once

// What the functions that draw texts and sprites look up. The sprites are a run share, the
// parameters a thread share.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

constexpr size_t maximumTextParams = 32;

// A conversion takes the field of its kind, whatever the script has set.
struct TextParam {
    int32_t whole = 0;
    float real = 0;
    std::string text;
};

struct TextParams {
    std::vector<TextParam> textParams;
};

// Puts the parameters in the places of %s, %c, %d and %f, from the first one on in each call.
std::string FormatTextParams(const TextParams& params, std::string_view format);

struct ScriptSprite {
    std::string name;
    int texture = 0;
    float xm1 = 0, ym1 = 0, xm2 = 0, ym2 = 0; // its corners in the texture
};

struct ScriptSprites {
    std::vector<ScriptSprite> sprites;
};

// The first one of this name; -1: there is none.
int FindSpriteByName(const ScriptSprites& table, std::string_view name);
