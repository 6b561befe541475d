#include "engine/game/text_parameters.h"

#include <algorithm>

#include "platform/basics/text_numbers.h"

namespace {

std::string TextOf(const TextParam& param, char conversion) {
    switch (conversion) {
        case 's':
            return param.text;
        case 'c':
            return param.whole % 256 != 0 ? std::string(1, static_cast<char>(param.whole)) : "";
        case 'd':
            return std::to_string(param.whole);
        default:
            return FormatFixed(param.real, 6);
    }
}

} // namespace

std::string FormatTextParams(const TextParams& params, std::string_view format) {
    constexpr size_t longestParam = 127, longestText = 1023;
    constexpr std::string_view conversions = "scdf";
    std::string text;
    size_t next = 0;
    for (size_t i = 0; i < format.size() && text.size() < longestText; i++) {
        if (format[i] != '%' || i + 1 == format.size() ||
            conversions.find(format[i + 1]) == std::string_view::npos) {
            text += format[i];
        } else if (i++; next < params.textParams.size()) {
            text += TextOf(params.textParams[next++], format[i]).substr(0, longestParam);
        }
    }
    return text.substr(0, longestText);
}

int FindSpriteByName(const ScriptSprites& table, std::string_view name) {
    const auto found = std::ranges::find(table.sprites, name, &ScriptSprite::name);
    return found != table.sprites.end() ? static_cast<int>(found - table.sprites.begin()) : -1;
}
