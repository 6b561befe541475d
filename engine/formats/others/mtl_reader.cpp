#include "engine/formats/others/mtl_reader.h"

#include <algorithm>
#include <set>

#include "engine/formats/model/model_text.h"
#include "platform/basics/text_scan.h"
#include "platform/files/path_names.h"

namespace {

// What may stand before the name of a picture: options with a word, and those with numbers.
constexpr std::string_view wordOptions[] = {"-blendu", "-blendv",  "-cc",
                                            "-clamp",  "-imfchan", "-type"};
constexpr std::string_view numberOptions[] = {"-bm", "-boost", "-mm", "-o", "-s", "-t", "-texres"};

bool IsAmong(std::string_view word, std::span<const std::string_view> words) {
    return std::find(words.begin(), words.end(), word) != words.end();
}

void SkipNumbers(std::string_view& line) {
    for (std::string_view rest = line;; line = rest) {
        std::string_view word = TakeWord(rest);
        if (!TakeFloat(word) || !word.empty()) {
            return;
        }
    }
}

std::string WithoutQuotes(std::string name) {
    const bool quoted = name.size() > 1 && name.front() == '"' && name.back() == '"';
    return quoted ? name.substr(1, name.size() - 2) : name;
}

std::string PictureName(std::string_view line, ModelResult& result) {
    for (std::string_view rest = line;; line = rest) {
        const std::string_view option = TakeWord(rest);
        if (IsAmong(option, wordOptions)) {
            TakeWord(rest);
        } else if (IsAmong(option, numberOptions)) {
            const Vec3 neutral = option == "-s" ? Vec3{1, 1, 1} : Vec3();
            std::string_view numbers = rest;
            if ((option == "-s" || option == "-o") && TakeVec3(numbers) != neutral) {
                AddRemark(result, pictureMovesLeftOut);
            }
            SkipNumbers(rest);
        } else {
            return WithoutQuotes(CleanModelTextLine(line));
        }
    }
}

// False: there is no such file.
bool ReadMtlFile(const ModelSource& source, std::string_view name,
                 std::vector<MtlMaterial>& materials, ModelResult& result) {
    const std::optional<std::vector<uint8_t>> bytes = ReadSideFile(source, name);
    if (!bytes) {
        return false;
    }
    std::string storage;
    ColourScale scale = ColourScale::Screen;
    for (std::string_view text = ModelText(*bytes, storage); !text.empty();) {
        std::string_view line = TakeLine(text);
        const std::string keyword = UpperCaseText(TakeWord(line));
        if (keyword == "#") { // one of them tells who wrote the file
            scale = std::max(scale, ScaleOfColours(line));
        } else if (keyword == "NEWMTL") {
            if (materials.size() == maximumModelMaterials) {
                AddRemark(result, tooManyMaterials);
                break;
            }
            materials.push_back({.name = CleanModelTextLine(line), .scale = scale});
        } else if (keyword == "MAP_KD" && !materials.empty()) {
            const std::string picture = PictureName(line, result);
            materials.back().texture = picture.empty() || picture[0] == '/'
                                           ? picture
                                           : JoinPath(FolderOfPath(name), picture);
        } else if (keyword == "KD" && !materials.empty()) {
            if (const std::optional<float> red = TakeFloat(line)) {
                materials.back().diffuse = {*red, TakeFloat(line).value_or(*red),
                                            TakeFloat(line).value_or(*red)};
            }
        }
    }
    return true;
}

} // namespace

std::vector<MtlMaterial> ReadMtlFiles(const ModelSource& source,
                                      const std::vector<std::string>& libraries,
                                      ModelResult& result) {
    std::vector<MtlMaterial> materials;
    std::set<std::string_view> seen;
    for (const std::string& line : libraries) {
        if (line.empty() || !seen.insert(line).second ||
            ReadMtlFile(source, WithoutQuotes(line), materials, result)) {
            continue;
        }
        // The line is no name with blanks: it may be several names, or one that was changed along
        // with the model's.
        bool found = false;
        for (std::string_view rest = line, word; !(word = TakeWord(rest)).empty();) {
            found =
                (seen.insert(word).second && ReadMtlFile(source, word, materials, result)) || found;
        }
        if (!found &&
            (!materials.empty() ||
             !ReadMtlFile(source, WithExtension(source.fileName, "mtl"), materials, result))) {
            AddRemark(result, "The library of materials \"" + line + "\" was not found.");
        }
    }
    return materials;
}
