#include "platform/fonts/installed_fonts.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <memory>

#include "platform/basics/utf8.h"
#include "platform/files/path_names.h"

namespace {

using Pattern = std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)>;

// Files of Windows. Their names end in "b" or "bd" for bold, "i" for italic, "bi" or "z" for both.
struct KnownFont {
    std::string_view stem;
    const char* family;
    const char* kind;
};

constexpr KnownFont knownFonts[] = {
    {"arial", "Arial", "sans-serif"},         {"ariblk", "Arial Black", "sans-serif"},
    {"calibri", "Calibri", "sans-serif"},     {"cambria", "Cambria", "serif"},
    {"comic", "Comic Sans MS", "sans-serif"}, {"consola", "Consolas", "monospace"},
    {"cour", "Courier New", "monospace"},     {"georgia", "Georgia", "serif"},
    {"lucon", "Lucida Console", "monospace"}, {"pala", "Palatino Linotype", "serif"},
    {"segoeui", "Segoe UI", "sans-serif"},    {"tahoma", "Tahoma", "sans-serif"},
    {"times", "Times New Roman", "serif"},    {"trebuc", "Trebuchet MS", "sans-serif"},
    {"verdana", "Verdana", "sans-serif"}};

struct StyleEnding {
    std::string_view letters;
    bool bold, italic;
};

constexpr StyleEnding styleEndings[] = {
    {"", false, false},  {"b", true, false}, {"bd", true, false}, {"i", false, true},
    {"it", false, true}, {"bi", true, true}, {"z", true, true}};

struct WantedFont {
    std::string family;
    const char* kind = "sans-serif";
    bool bold = false, italic = false;
};

// A name that isn't known is tried as that of a family.
WantedFont WantedBy(std::string_view fileName) {
    const std::string name = FoldCase(FileNameOfPath(fileName));
    const std::string stem = name.substr(0, name.rfind('.'));
    for (const KnownFont& known : knownFonts) {
        for (const StyleEnding& ending : styleEndings) {
            if (stem == std::string(known.stem) + std::string(ending.letters)) {
                return {known.family, known.kind, ending.bold, ending.italic};
            }
        }
    }
    return {stem};
}

std::string PathOf(const FcPattern* font) {
    FcChar8* path = nullptr;
    return font != nullptr && FcPatternGetString(font, FC_FILE, 0, &path) == FcResultMatch
               ? reinterpret_cast<const char*>(path)
               : "";
}

// Those made of pictures, such as colour emoji, are of no use here.
Pattern OutlineFonts() {
    Pattern pattern(FcPatternCreate(), FcPatternDestroy);
    FcPatternAddBool(pattern.get(), FC_OUTLINE, FcTrue);
    return pattern;
}

std::vector<std::string> InstalledPaths() {
    const std::unique_ptr<FcObjectSet, decltype(&FcObjectSetDestroy)> fields(
        FcObjectSetBuild(FC_FILE, nullptr), FcObjectSetDestroy);
    const std::unique_ptr<FcFontSet, decltype(&FcFontSetDestroy)> fonts(
        FcFontList(nullptr, OutlineFonts().get(), fields.get()), FcFontSetDestroy);
    std::vector<std::string> paths;
    for (int i = 0; fonts != nullptr && i < fonts->nfont; i++) {
        paths.push_back(PathOf(fonts->fonts[i]));
    }
    return paths;
}

} // namespace

std::string FindInstalledFont(std::string_view fileName) {
    const std::string name = FoldCase(fileName);
    for (std::string& path : InstalledPaths()) {
        if (FoldCase(FileNameOfPath(path)) == name) {
            return std::move(path);
        }
    }
    return {};
}

std::string FindSubstituteFont(std::string_view fileName) {
    const WantedFont wanted = WantedBy(fileName);
    const Pattern pattern = OutlineFonts();
    for (const char* family : {wanted.family.c_str(), wanted.kind}) {
        FcPatternAddString(pattern.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(family));
    }
    FcPatternAddInteger(pattern.get(), FC_WEIGHT, wanted.bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
    FcPatternAddInteger(pattern.get(), FC_SLANT, wanted.italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    FcConfigSubstitute(nullptr, pattern.get(), FcMatchPattern);
    FcDefaultSubstitute(pattern.get());
    FcResult result = FcResultNoMatch;
    return PathOf(Pattern(FcFontMatch(nullptr, pattern.get(), &result), FcPatternDestroy).get());
}

std::vector<std::string> ListInstalledFonts() {
    std::vector<std::string> names;
    for (const std::string& path : InstalledPaths()) {
        if (FileExtensionUpper(path) == "TTF") {
            names.push_back(FileNameOfPath(path));
        }
    }
    std::ranges::sort(names, {}, FoldCase);
    const auto [first, last] = std::ranges::unique(names);
    names.erase(first, last);
    return names;
}
