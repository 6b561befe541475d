// Keywords that change the textures of the scene.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/textures/texture_cleaning.h"
#include "engine/edit/textures/texture_meshes.h"

namespace {

Outcome Truncate(Edit& edit, const KeywordCall& call) {
    return TruncateTexture(edit, call.Int(0), call.Int(1));
}

Outcome Ungroup(Edit& edit) {
    return TileMapToTexelCells(edit);
}

struct GlowColour {
    std::string_view word;
    int red, green, blue; // in quarters
};

constexpr GlowColour glowColours[] = {
    {"RED", 15, 0, 0},     {"GREEN", 0, 15, 0}, {"BLUE", 0, 0, 15},   {"CYAN", 0, 15, 15},
    {"YELLOW", 15, 15, 0}, {"GREY", 8, 8, 8},   {"PURPLE", 8, 0, 10}, {"MAGENTA", 15, 0, 15},
};

Outcome SetGlow(Edit& edit, const KeywordCall& call) {
    if (call.Word(0).empty()) {
        return NothingToDo();
    }
    GlowColour colour = {"WHITE", 15, 15, 15};
    for (const GlowColour& named : glowColours) {
        colour = named.word == call.Word(0) ? named : colour;
    }
    return SetAllGlow(edit, colour.red, colour.green, colour.blue);
}

Outcome Relief(Edit& edit, const KeywordCall& call) {
    return TesselateBump(
        edit, {.iterations = call.Int(0), .scale = call.Float(1), .keepsBorder = call.Int(2) != 0});
}

constexpr Keyword rows[] = {
    {"TRUNCATE", Truncate},
    {"TEXTURE UNGROUP", Ungroup},
    {"SETALLOVERGLOW", SetGlow},
    {"TESSELATEBUMP", Relief},
};

} // namespace

std::span<const Keyword> TextureKeywords() {
    return rows;
}
