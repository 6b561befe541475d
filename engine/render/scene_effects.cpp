#include "engine/render/scene_effects.h"

#include <algorithm>
#include <cassert>
#include <optional>

#include "platform/basics/text_scan.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr SceneEffect sceneEffects[] = {
    {"EFFECT_SCRIPT_SHADER_POINTCLOUD_SHADOWS", -1, 0},
    {"EFFECT_SCRIPT_SHADER_POINTCLOUD_SM1", -1, 0},
    {"EFFECT_SCRIPT_SHADER_POINTCLOUD_SM4", -1, 0},
    {"EFFECT_SCRIPT_SHADER_POINTCLOUD", -1, 0},
    {"EFFECT_SCRIPT_SHADER_DOF", -1, 0},
    {"EFFECT_SCRIPT_FLAT", 121, 0},
    {"EFFECT_SCRIPT_FLAT_MORPH", 122, 0},
    {"SHADOWMAPPING1", 0, 1},
    {"SHADOWMAPPING4", 1, 1},
    {"SHADOWMAPPINGS", 89, 1},
    {"SHADOWZBUFFER", 2, 1},
    {"SHADOWMAPPING1_MORPH", 3, 1},
    {"SHADOWMAPPING4_MORPH", 4, 1},
    {"SHADOWMAPPINGS_MORPH", 90, 1},
    {"SHADOWZBUFFER_MORPH", 5, 1},
    {"SHADOWMAPPING1_TREE", 6, 1},
    {"SHADOWMAPPING4_TREE", 7, 1},
    {"SHADOWMAPPINGS_TREE", 91, 1},
    {"SHADOWZBUFFER_TREE", 8, 1},
    {"EFFECT_SCRIPT_SHADOWVEGETALS", 9, 0},
    {"EFFECT_SCRIPT_REF", 10, 0},
    {"EFFECT_SCRIPT_REF_MORPH", 11, 0},
    {"EFFECT_SCRIPT_WATER_AMB_BASIC", 12, 0},
    {"EFFECT_SCRIPT_WATER_BASIC", 13, 0},
    {"EFFECT_SCRIPT_WATER_AMB_BUMP", 117, 0},
    {"EFFECT_SCRIPT_WATER_BUMP", 118, 0},
    {"EFFECT_SCRIPT_BUMP", 14, 0},
    {"EFFECT_SCRIPT_MORPH_EMPTY_BASIC", 15, 0},
    {"EFFECT_SCRIPT_MORPH_PLAIN_BASIC", 16, 0},
    {"EFFECT_SCRIPT_SHADOW_MORPH", 17, 0},
    {"EFFECT_SCRIPT_MORPH_AMB", 18, 0},
    {"EFFECT_SCRIPT_BUMP2_BASIC", 19, 0},
    {"EFFECT_SCRIPT_BUMP2_AMB", 20, 0},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_BASIC", 21, 0},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_MORPH_BASIC", 22, 0},
    {"EFFECT_SCRIPT_BUMPWO_BASIC", 23, 0},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_BASIC", 24, 0},
    {"EFFECT_SCRIPT_BUMPWO_A_BASIC", 25, 0},
    {"EFFECT_SCRIPT_BUMPWO_A_MORPH_BASIC", 26, 0},
    {"EFFECT_SCRIPT_BUMPWO_D_BASIC", 27, 0},
    {"EFFECT_SCRIPT_BUMPWO_D_MORPH_BASIC", 28, 0},
    {"EFFECT_SCRIPT_SHADOWS_INSIDE", 29, 0},
    {"EFFECT_SCRIPT_LIGHTMAPS", 30, 0},
    {"EFFECT_SCRIPT_BUMPWO_D_AMB", 31, 0},
    {"EFFECT_SCRIPT_BUMPWO_D_AMB_MORPH", 32, 0},
    {"EFFECT_SCRIPT_AMBIENT", 33, 0},
    {"EFFECT_SCRIPT_AMBIENT_MORPH", 34, 0},
    {"EFFECT_SCRIPT_SHADOWOBJTREE", 35, 0},
    {"EFFECT_SCRIPT_SHADOWVOLUM", 36, 0},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_AMB", 37, 0},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_MORPH_AMB", 38, 0},
    {"EFFECT_SCRIPT_MORPH_EMPTY_SPM", 112, 0},
    {"EFFECT_SCRIPT_MORPH_PLAIN_SPM", 113, 0},
    {"EFFECT_SCRIPT_BUMP2_SPM", 114, 0},
    {"EFFECT_SCRIPT_BUMPWO_SPM", 115, 0},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_SPM", 116, 0},
    {"EFFECT_SCRIPT_WATER_ONE_BASIC", 39, 2},
    {"EFFECT_SCRIPT_WATER_ONE_BUMP", 119, 2},
    {"EFFECT_SCRIPT_MORPH_EMPTY_ONE", 40, 2},
    {"EFFECT_SCRIPT_MORPH_PLAIN_ONE", 41, 2},
    {"EFFECT_SCRIPT_MORPH_EMPTY_FOURTY", 42, 2},
    {"EFFECT_SCRIPT_MORPH_PLAIN_FOURTY", 43, 2},
    {"EFFECT_SCRIPT_BUMP2_ONE", 44, 2},
    {"EFFECT_SCRIPT_BUMP2_FOURTY", 45, 2},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_ONE", 46, 2},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_MORPH_ONE", 47, 2},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_FOURTY", 48, 2},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_MORPH_FOURTY", 49, 2},
    {"EFFECT_SCRIPT_BUMPWO_ONE", 50, 2},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_ONE", 51, 2},
    {"EFFECT_SCRIPT_BUMPWO_FOURTY", 52, 2},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_FOURTY", 53, 2},
    {"EFFECT_SCRIPT_BUMPWO_A_ONE", 54, 2},
    {"EFFECT_SCRIPT_BUMPWO_A_MORPH_ONE", 55, 2},
    {"EFFECT_SCRIPT_BUMPWO_A_FOURTY", 56, 2},
    {"EFFECT_SCRIPT_BUMPWO_A_MORPH_FOURTY", 57, 2},
    {"EFFECT_SCRIPT_BUMPWO_D_ONE", 58, 2},
    {"EFFECT_SCRIPT_BUMPWO_D_MORPH_ONE", 59, 2},
    {"EFFECT_SCRIPT_BUMPWO_D_MIX_ONE", 60, 2},
    {"EFFECT_SCRIPT_BUMPWO_D_MIX_MORPH_ONE", 61, 2},
    {"EFFECT_SCRIPT_MORPH_EMPTY_SPOT", 92, 2},
    {"EFFECT_SCRIPT_MORPH_PLAIN_SPOT", 93, 2},
    {"EFFECT_SCRIPT_BUMP2_SPOT", 94, 2},
    {"EFFECT_SCRIPT_BUMPWO_SPOT", 95, 2},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_SPOT", 96, 2},
    {"EFFECT_SCRIPT_MORPH_EMPTY_SPOTM", 102, 2},
    {"EFFECT_SCRIPT_MORPH_PLAIN_SPOTM", 103, 2},
    {"EFFECT_SCRIPT_BUMP2_SPOTM", 104, 2},
    {"EFFECT_SCRIPT_BUMPWO_SPOTM", 105, 2},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_SPOTM", 106, 2},
    {"EFFECT_SCRIPT_WATER_ONE_SOFT_BASIC", 62, 3},
    {"EFFECT_SCRIPT_WATER_ONE_SOFT_BUMP", 120, 3},
    {"EFFECT_SCRIPT_MORPH_EMPTY_ONE_SOFT", 63, 3},
    {"EFFECT_SCRIPT_MORPH_PLAIN_ONE_SOFT", 64, 3},
    {"EFFECT_SCRIPT_MORPH_EMPTY_FOURTY_SOFT", 65, 3},
    {"EFFECT_SCRIPT_MORPH_PLAIN_FOURTY_SOFT", 66, 3},
    {"EFFECT_SCRIPT_BUMP2_ONE_SOFT", 67, 3},
    {"EFFECT_SCRIPT_BUMP2_FOURTY_SOFT", 68, 3},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_ONE_SOFT", 69, 3},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_MORPH_ONE_SOFT", 70, 3},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_FOURTY_SOFT", 71, 3},
    {"EFFECT_SCRIPT_BUMP_ENVMAP_MORPH_FOURTY_SOFT", 72, 3},
    {"EFFECT_SCRIPT_BUMPWO_ONE_SOFT", 73, 3},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_ONE_SOFT", 74, 3},
    {"EFFECT_SCRIPT_BUMPWO_FOURTY_SOFT", 75, 3},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_FOURTY_SOFT", 76, 3},
    {"EFFECT_SCRIPT_BUMPWO_A_ONE_SOFT", 77, 3},
    {"EFFECT_SCRIPT_BUMPWO_A_MORPH_ONE_SOFT", 78, 3},
    {"EFFECT_SCRIPT_BUMPWO_A_FOURTY_SOFT", 79, 3},
    {"EFFECT_SCRIPT_BUMPWO_A_MORPH_FOURTY_SOFT", 80, 3},
    {"EFFECT_SCRIPT_BUMPWO_D_ONE_SOFT", 81, 3},
    {"EFFECT_SCRIPT_BUMPWO_D_MORPH_ONE_SOFT", 82, 3},
    {"EFFECT_SCRIPT_BUMPWO_D_MIX_ONE_SOFT", 83, 3},
    {"EFFECT_SCRIPT_BUMPWO_D_MIX_MORPH_ONE_SOFT", 84, 3},
    {"EFFECT_SCRIPT_MORPH_EMPTY_SPOT_SOFT", 97, 3},
    {"EFFECT_SCRIPT_MORPH_PLAIN_SPOT_SOFT", 98, 3},
    {"EFFECT_SCRIPT_BUMP2_SPOT_SOFT", 99, 3},
    {"EFFECT_SCRIPT_BUMPWO_SPOT_SOFT", 100, 3},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_SPOT_SOFT", 101, 3},
    {"EFFECT_SCRIPT_MORPH_EMPTY_SPOTM_SOFT", 107, 3},
    {"EFFECT_SCRIPT_MORPH_PLAIN_SPOTM_SOFT", 108, 3},
    {"EFFECT_SCRIPT_BUMP2_SPOTM_SOFT", 109, 3},
    {"EFFECT_SCRIPT_BUMPWO_SPOTM_SOFT", 110, 3},
    {"EFFECT_SCRIPT_BUMPWO_MORPH_SPOTM_SOFT", 111, 3},
    {"EFFECT_SCRIPT_AMBIENT_ONE", 85, 2},
    {"EFFECT_SCRIPT_AMBIENT_MORPH_ONE", 86, 2},
    {"EFFECT_SCRIPT_AMBIENT_FOURTY", 87, 2},
    {"EFFECT_SCRIPT_AMBIENT_MORPH_FOURTY", 88, 2},
};

// ---- What the names say ----

using Words = std::vector<std::string_view>;

Words Split(std::string_view text, char between) {
    Words words;
    for (size_t position = 0;
         const std::optional<std::string_view> word = NextTokenUntil(text, position, between);) {
        words.push_back(*word);
    }
    return words;
}

bool HasAny(const Words& words, std::string_view wanted) {
    const Words list = Split(wanted, ' ');
    return std::ranges::find_first_of(words, list) != words.end();
}

// Words that follow from those of the name and from the ones above: from any of some, unless it has
// one of the others.
struct DerivedWord {
    std::string_view word;
    std::string_view from;
    std::string_view unless = {};
};

constexpr DerivedWord derivedWords[] = {
    {"skinned", "BUMP2 TREE SHADOWOBJTREE"},
    {"plain", "all", "MORPH skinned"},
    {"insideout", "BUMP2 PLAIN"}, // meshes that are drawn so

    {"ambient", "AMB AMBIENT BUMP"}, // the light that is everywhere
    {"sun", "D"},
    {"sun", "BUMP", "AMB"},
    {"lamp", "BUMPWO BUMP2 EMPTY PLAIN SM4", "sun AMB"},
    {"added", "sun lamp", "ambient"}, // to what was drawn before

    {"factor", "BUMP2", "AMB"}, // tells how much is reflected
    {"reflecting", "ENVMAP factor"},
    {"picture", "SPOTM SPM"}, // thrown by the lamp

    {"onemap", "ONE SPOT SPOTM SM1 SHADOWMAPPING1 SHADOWMAPPINGS"}, // of shadows
    {"fourmaps", "FOURTY SM4 SHADOWMAPPING4"},
    {"maps", "onemap fourmaps"},
};

// The file of an effect is that of the first word it has.
struct EffectFile {
    std::string_view words;
    std::string_view file;
};

constexpr EffectFile effectFiles[] = {
    {"POINTCLOUD", "points"},
    {"DOF", "blur"},
    {"FLAT", "flat"},
    {"SHADOWZBUFFER", "caster"},
    {"SHADOWMAPPING1 SHADOWMAPPING4 SHADOWMAPPINGS", "receiver"},
    {"SHADOWVEGETALS", "vegetal_shadows"},
    {"REF", "glass"},
    {"WATER", "water"},
    {"SHADOW SHADOWS SHADOWVOLUM SHADOWOBJTREE", "volume"},
    {"LIGHTMAPS", "lightmaps"},
    {"all", "surface"},
};

Words WordsOfEffect(std::string_view name) {
    Words words = Split(name, '_');
    words.push_back("all");
    for (const DerivedWord& each : derivedWords) {
        if (HasAny(words, each.from) && !HasAny(words, each.unless)) {
            words.push_back(each.word);
        }
    }
    return words;
}

std::string_view FileOfEffect(const Words& words) {
    const auto found = std::ranges::find_if(
        effectFiles, [&words](const EffectFile& each) { return HasAny(words, each.words); });
    return found->file;
}

// ---- The files ----
//
// Lines that begin with a question mark choose among the others:
//   ?sun lamp     up to ?else or ?end, for effects with one of these words; ?!sun: without it
//   ?each         up to ?end, for each shadow map. {n} stands for what its names end with, {i} for
//                 the number of its texture and of its texture coordinate.
//   ?include eye  the lines of this file

struct Composition {
    std::string folder;
    Words words;
    std::string text;
    bool isComplete = true; // no file is missing
};

void ReplaceFrom(size_t start, std::string& text, std::string_view mark, std::string_view value) {
    for (size_t at = start; (at = text.find(mark, at)) != text.npos; at += value.size()) {
        text.replace(at, mark.size(), value);
    }
}

using Lines = std::span<const std::string_view>;

void AddLines(Composition& composition, Lines lines);

void AddFile(Composition& composition, std::string_view name) {
    const std::optional<std::string> text =
        ReadTextFile(JoinPath(composition.folder, std::string(name) + ".txt"));
    composition.isComplete &= text.has_value();
    if (text) {
        AddLines(composition, Split(*text, '\n'));
    }
}

void AddForEachMap(Composition& composition, Lines lines) {
    constexpr int firstNumber = 4;
    const bool hasFour = HasAny(composition.words, "fourmaps");
    const int count = hasFour ? 4 : HasAny(composition.words, "onemap") ? 1 : 0;
    for (int map = 0; map < count; map++) {
        const size_t start = composition.text.size();
        AddLines(composition, lines);
        ReplaceFrom(start, composition.text, "{n}", hasFour ? std::to_string(map + 1) : "");
        ReplaceFrom(start, composition.text, "{i}", std::to_string(firstNumber + map));
    }
}

// The line's place that ends the part at the start of the lines: that of its ?end, or of its ?else.
// The number of lines: there is none.
size_t PartEnd(Lines lines, std::string_view end) {
    int depth = 0;
    for (size_t i = 0; i < lines.size(); i++) {
        if (depth == 0 && lines[i] == end) {
            return i;
        }
        const bool begins =
            lines[i].starts_with('?') && lines[i] != "?else" && !lines[i].starts_with("?include ");
        depth += lines[i] == "?end" ? -1 : begins ? 1 : 0;
        if (depth < 0) {
            break;
        }
    }
    return lines.size();
}

void AddLines(Composition& composition, Lines lines) {
    while (!lines.empty()) {
        std::string_view line = lines.front();
        lines = lines.subspan(1);
        if (!line.starts_with('?')) {
            composition.text += line;
            composition.text += '\n';
            continue;
        }
        line.remove_prefix(1);
        if (line.starts_with("include ")) {
            AddFile(composition, line.substr(line.find(' ') + 1));
            continue;
        }
        const size_t end = PartEnd(lines, "?end");
        const size_t otherwise = std::min(PartEnd(lines, "?else"), end);
        if (line == "each") {
            AddForEachMap(composition, lines.first(end));
        } else if (line.starts_with('!') ? !HasAny(composition.words, line.substr(1))
                                         : HasAny(composition.words, line)) {
            AddLines(composition, lines.first(otherwise));
        } else if (otherwise < end) {
            AddLines(composition, lines.subspan(otherwise + 1, end - otherwise - 1));
        }
        lines = lines.subspan(std::min(end + 1, lines.size()));
    }
}

} // namespace

std::span<const SceneEffect> SceneEffects() {
    return sceneEffects;
}

size_t PlaceOfSceneEffect(std::string_view name) {
    const auto* const found = std::ranges::find(sceneEffects, name, &SceneEffect::name);
    assert(found != std::end(sceneEffects));
    return static_cast<size_t>(found - sceneEffects);
}

std::string SceneEffectSource(std::string_view programFolder, std::string_view name) {
    if (std::ranges::find(sceneEffects, name, &SceneEffect::name) == std::end(sceneEffects)) {
        return {};
    }
    Composition composition{JoinPath(JoinPath(programFolder, "effects"), "scene"),
                            WordsOfEffect(name)};
    AddFile(composition, FileOfEffect(composition.words));
    return composition.isComplete ? composition.text : std::string();
}

std::vector<SceneEffectTexture> SceneEffectTextures(std::string_view name, bool bumpStage) {
    const Words words = WordsOfEffect(name);
    const std::string_view file = FileOfEffect(words);
    std::vector<SceneEffectTexture> textures;
    if (file == "lightmaps") {
        return {{"LightTex", 1}};
    }
    const bool isOfMaps = file == "caster" || file == "receiver";
    if (!isOfMaps && file != "surface" && file != "water" && file != "flat") {
        return {};
    }
    const int firstStage = 6;
    textures.push_back({"Tex", 1});
    if (!isOfMaps) {
        textures.push_back({"Bump", bumpStage ? 14 : 5});
    }
    if (file == "water") {
        textures.push_back({"Env", firstStage});
    } else if (HasAny(words, "reflecting")) {
        textures.push_back({"Env", 2});
    }
    if (HasAny(words, "fourmaps")) {
        for (int map = 0; const std::string_view shadowMap : {"Shd1", "Shd2", "Shd3", "Shd4"}) {
            textures.push_back({shadowMap, firstStage + map++});
        }
    } else if (HasAny(words, "onemap")) {
        textures.push_back({"Shd", firstStage + (file == "water" ? 1 : 0)});
    }
    if (HasAny(words, "picture")) {
        textures.push_back({"Spot", firstStage + 1});
    }
    return textures;
}
