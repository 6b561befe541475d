// Making fonts, and drawing texts with them.

#include "engine/game/script_fonts.h"
#include "engine/image/png.h"
#include "engine/image/truetype.h"
#include "engine/scriptapi/arguments/reports.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/fonts/installed_fonts.h"

namespace {

BitmapFont* FontAt(const ScriptCall& call, int argument) {
    return ElementAt(call, argument, RunShare<ScriptFonts>(call).scriptFonts);
}

// ---- Making fonts

// Packed, installed, in the work folder, or the nearest of those that are installed.
std::vector<uint8_t> ReadFontFile(const ScriptCall& call, int argument) {
    const std::string name = ToUtf8(call.Text(argument));
    GameFile file = ScriptPath(call, argument);
    if (std::string installed = FindInstalledFont(name); !installed.empty()) {
        file.path = std::move(installed);
    }
    std::optional<std::vector<uint8_t>> bytes = ReadScriptBytes(file);
    if (!bytes) {
        bytes = ReadWholeFile(FindSubstituteFont(name));
    }
    return std::move(bytes).value_or(std::vector<uint8_t>());
}

std::array<uint8_t, 3> ColourFrom(const ScriptCall& call, int first) {
    const auto part = [&](int i) { return static_cast<uint8_t>(call.Int(first + i)); };
    return {part(0), part(1), part(2)};
}

// When there is no such font, the game goes on with its others.
int32_t CreateFromTrueType(ScriptCall& call) {
    constexpr int largestSize = 64, boldest = 16, widestOutline = 16, farthestShadow = 256;
    BitmapFont* font = FontAt(call, 0);
    const int size = call.Int(8), force = call.Int(11);
    if (font == nullptr) {
        ReportOnce(*call.session,
                   Joined("createFont: there is no font ", call.Int(0), ", only 0 to 15."));
    }
    if (font == nullptr || size < 1) {
        return 0;
    }
    const auto shadow =
        static_cast<int>(std::clamp<int64_t>(int64_t{size} * force / 255, 0, farthestShadow));
    const std::optional<ImageBuffer> picture = RasterizeTrueTypeFont(
        ReadFontFile(call, 1), {.size = std::min(size, largestSize),
                                .bold = std::clamp(call.Int(9), 0, boldest),
                                .outline = std::clamp(call.Int(10), 0, widestOutline),
                                .fillColour = ColourFrom(call, 2),
                                .outlineColour = ColourFrom(call, 5),
                                .shadowX = shadow,
                                .shadowY = shadow,
                                .shadowAlpha = static_cast<uint8_t>(force)});
    if (!picture) {
        ReportOnce(*call.session,
                   "createFont: " + ToUtf8(call.Text(1)) + " is no font with outlines.");
    } else if (BuildScriptFont(*call.session, call.Int(0), *picture, {})) {
        const int blankWidth = size / 2, letterSpacing = size / 10;
        font->blankWidth = static_cast<float>(blankWidth);
        font->letterSpacing = static_cast<float>(letterSpacing);
    }
    return 0;
}

int32_t CreateFromPicture(ScriptCall& call) {
    constexpr float blankOfCell = 0.4f, spacingOfCell = 0.08f;
    BitmapFont* font = FindElement(call, 0, RunShare<ScriptFonts>(call).scriptFonts);
    const auto bytes = font != nullptr ? FindFileBytes(call, 1, LoadPath(call, 1)) : std::nullopt;
    if (!bytes) {
        return -1;
    }
    const std::string characters = ToFontText(call.Text(2));
    ImageBuffer picture;
    if (characters.empty() || !LoadPngFileBytes(*bytes, picture) ||
        !BuildScriptFont(*call.session, call.Int(0), picture, characters)) {
        return call.Fail(parametersInvalid);
    }
    const float cell = static_cast<float>(picture.width) / static_cast<float>(characters.size());
    font->blankWidth = cell * blankOfCell;
    font->letterSpacing = cell * spacingOfCell;
    return 0;
}

int32_t FreeFont(ScriptCall& call) {
    if (FontAt(call, 0) != nullptr) {
        FreeScriptFont(*call.session, call.Int(0));
    }
    return 0;
}

// ---- The chosen font

int32_t ChooseFont(ScriptCall& call) {
    RunShare<ScriptFonts>(call).currentScriptFont = call.Int(0);
    return 0;
}

int32_t SetAlpha(ScriptCall& call) {
    SetScriptFontAlpha(*call.session, call.Float(0));
    return 0;
}

float GetHeight(ScriptCall& call) {
    return static_cast<float>(CurrentScriptFont(*call.session).glyphHeight) * call.Float(0);
}

float GetWidth(ScriptCall& call) {
    return MeasureFontTextScaled(CurrentScriptFont(*call.session), ToFontText(call.Text(0)),
                                 call.Float(1));
}

template <TextAnchor anchor>
int32_t DrawText(ScriptCall& call) {
    DrawScriptText(*call.session, {call.Float(0), call.Float(1)}, anchor, ToFontText(call.Text(2)),
                   call.Float(3), VectorFrom(call, 4));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"createFont", CreateFromTrueType, Gate::Device},
    {"createFontFromImage", CreateFromPicture, Gate::Device},
    {"freeFont", FreeFont, Gate::Device},
    {"setFont", ChooseFont},
    {"setAlphaFont", SetAlpha},
    {"heightFont", GetHeight},
    {"lenString", GetWidth},
    {"drawString", DrawText<TextAnchor::Left>, Gate::Device},
    {"drawStringCenter", DrawText<TextAnchor::Middle>, Gate::Device},
};

} // namespace

void BindFontsFontFunctions(Session& session) {
    BindHandlers(session, handlers);
    KeepForEachThread(
        session,
        [](Session & its) -> auto& { return RunShare<ScriptFonts>(its).currentScriptFont; });
    KeepForEachThread(
        session,
        [](Session & its) -> auto& { return RunShare<ScriptFonts>(its).defaultFontAlpha; });
}
