#include "engine/scene/script_textures.h"

#include <algorithm>
#include <cctype>
#include <span>
#include <string>
#include <vector>

#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr std::string_view textureIsFirst[] = {
    "QuadNA",
    "QuadZ",
    "Quad",
    "QuadBlendZ",
    "QuadBlendZNoMapNoTex",
    "QuadBlendColor",
    "QuadBlendColorZ",
    "QuadRotBlendColorZ",
    "QuadRotBlendColor",
    "QuadRotBlendColorMZ",
    "QuadRotBlendColorM",
    "QuadBlend",
    "quadNA",
    "quadZ",
    "quad",
    "quadBlendColor",
    "quadBlendZNoMapNoTex",
    "quadBlendColorZ",
    "quadRotBlendColorZ",
    "quadRotBlendColor",
    "quadRotBlendColorMZ",
    "quadRotBlendColorM",
    "quadBlendZ",
    "quadBlend",
    "setBackground",
    "setEnviroPrecalc",
    "setVolumetricFogNoErase",
    "setVolumetricFog",
    "quickballSetSprite",
    "quickballDraw",
    "quickballSmokeDraw",
    "quickballCloudDraw",
    "quickballOwnerDraw",
    "peekBump",
    "peekR",
    "peekG",
    "peekB",
    "peekA",
    "pokeBump",
    "pokeR",
    "pokeG",
    "pokeB",
    "pokeA",
    "pokeRGBA",
    "pokeRGB",
    "getTextureX",
    "getTextureY",
    "getBumpX",
    "getBumpY",
};

constexpr std::string_view textureIsLast[] = {
    "setTexture",      "setShaderTexture",   "setAddedEnvTexture",      "thunderSet",
    "thunderNew",      "petalsAddFireLapse", "petalsAddFireChaos",      "petalsAddFireBlend",
    "petalsAddFire",   "petalsAddFixed",     "petalsAddParticuleBlend", "petalsAddParticule",
    "petalsAddGroove", "petalsAddClouds",    "petalsAddImpostors",
};

bool IsNamePart(char character) {
    return std::isalnum(static_cast<unsigned char>(character)) != 0 || character == '_';
}

// Without comments, and with blanks in the place of what quotes hold.
std::string CodeOf(std::string_view script) {
    std::string code;
    char quote = 0;
    for (size_t i = 0; i < script.size(); i++) {
        const char character = script[i];
        if (quote != 0) {
            i += character == '\\' ? 1 : 0;
            quote = character == quote || character == '\n' ? 0 : quote;
            code += ' ';
        } else if (character == '#' || script.substr(i, 2) == "//") {
            i = std::min(script.find('\n', i), script.size()) - 1;
        } else if (script.substr(i, 2) == "/*") {
            i = std::min(script.find("*/", i + 2), script.size() - 1) + 1;
        } else {
            quote = character == '"' || character == '\'' ? character : 0;
            code += character;
        }
    }
    return code;
}

// The parts between the commas of a call whose parenthesis opens here.
std::vector<std::string_view> ArgumentsAt(std::string_view code, size_t open) {
    std::vector<std::string_view> arguments;
    size_t begin = open + 1;
    int depth = 0;
    for (size_t i = open; i < code.size(); i++) {
        depth += code[i] == '(' || code[i] == '[' ? 1 : code[i] == ')' || code[i] == ']' ? -1 : 0;
        if (depth == 0 || (depth == 1 && code[i] == ',')) {
            arguments.push_back(code.substr(begin, i - begin));
            begin = i + 1;
        }
        if (depth == 0) {
            return arguments;
        }
    }
    return {};
}

bool IsAmong(std::span<const std::string_view> names, std::string_view name) {
    return std::ranges::find(names, name) != names.end();
}

} // namespace

void FindScriptTextures(std::string_view script, ScriptTextures& textures) {
    const std::string code = CodeOf(script);
    for (size_t open = code.find('('); open != std::string::npos; open = code.find('(', open + 1)) {
        size_t end = open;
        while (end > 0 && IsBlank(code[end - 1])) {
            end--;
        }
        size_t begin = end;
        while (begin > 0 && IsNamePart(code[begin - 1])) {
            begin--;
        }
        const std::string_view name = std::string_view(code).substr(begin, end - begin);
        const bool isFirst = IsAmong(textureIsFirst, name);
        if (!isFirst && !IsAmong(textureIsLast, name)) {
            continue;
        }
        const std::vector<std::string_view> arguments = ArgumentsAt(code, open);
        const std::string argument =
            arguments.empty() ? "" : StripBlanks(isFirst ? arguments.front() : arguments.back());
        if (argument.empty() || !std::ranges::all_of(argument, [](char character) {
                return character >= '0' && character <= '9';
            })) {
            textures.isComplete = false;
        } else if (const int texture = ParseInt(argument, -1); IsTextureSlot(texture)) {
            textures.named[texture] = true;
        }
    }
}

ScriptTextures FindScriptTextures(const SceneRecord& scene) {
    ScriptTextures textures;
    for (const std::string& script : scene.scripts) {
        FindScriptTextures(script, textures);
    }
    return textures;
}
