#include "engine/game/script_fonts.h"

#include <algorithm>
#include <cmath>

#include "engine/game/run_shares.h"
#include "engine/render/program_fonts.h"
#include "engine/render/render_device.h"
#include "engine/session/game_host.h"
#include "platform/basics/utf8.h"

namespace {

// While it lives the device makes textures in this table and draws from it.
class ScopedTextureTable {
public:
    ScopedTextureTable(RenderDevice& device, std::shared_ptr<TextureManager> table)
        : device(device), before(device.textures) {
        SetTextureTable(device, std::move(table));
    }
    ScopedTextureTable(const ScopedTextureTable&) = delete;
    ScopedTextureTable& operator=(const ScopedTextureTable&) = delete;
    ~ScopedTextureTable() { SetTextureTable(device, before); }

private:
    RenderDevice& device;
    std::shared_ptr<TextureManager> before;
};

const std::shared_ptr<TextureManager>& PagesOf(ScriptFonts& fonts) {
    if (fonts.pages == nullptr) {
        fonts.pages = std::make_shared<TextureManager>();
    }
    return fonts.pages;
}

// Null: the program's.
BitmapFont* ChosenFont(ScriptFonts& fonts) {
    const int font = fonts.currentScriptFont;
    return font >= 0 && font < scriptFontCount ? &fonts.scriptFonts[font] : nullptr;
}

} // namespace

bool BuildScriptFont(Session& session, int font, const ImageBuffer& picture,
                     std::string_view characterSet) {
    constexpr int slotsOfFont = textureTableSize / scriptFontCount; // more than it has glyphs
    ScriptFonts& fonts = RunShare<ScriptFonts>(session);
    RenderDevice& device = *session.host->device;
    const ScopedTextureTable table(device, PagesOf(fonts));
    return BuildFontFromImage(fonts.scriptFonts[font], device, picture, characterSet,
                              font * slotsOfFont);
}

void FreeScriptFont(Session& session, int font) {
    ScriptFonts& fonts = RunShare<ScriptFonts>(session);
    const ScopedTextureTable table(*session.host->device, PagesOf(fonts));
    FreeFontTextures(fonts.scriptFonts[font]);
}

const BitmapFont& CurrentScriptFont(Session& session) {
    const BitmapFont* chosen = ChosenFont(RunShare<ScriptFonts>(session));
    return chosen != nullptr ? *chosen : session.host->fonts->defaultTextFont;
}

void SetScriptFontAlpha(Session& session, float alpha) {
    ScriptFonts& fonts = RunShare<ScriptFonts>(session);
    BitmapFont* chosen = ChosenFont(fonts);
    (chosen != nullptr ? chosen->alpha : fonts.defaultFontAlpha) = alpha;
}

void DrawPlainText(Session& session, Vec2 place, TextAnchor anchor, std::string_view text,
                   float scale, const Vec3& colour) {
    RenderDevice& device = *session.host->device;
    const BitmapFont& font = session.host->fonts->defaultTextFont;
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, blendAlpha);
    if (anchor == TextAnchor::Middle) {
        DrawFontTextCentered(font, place.x, place.y, text, scale, colour.x, colour.y, colour.z);
    } else {
        const float width =
            anchor == TextAnchor::Right ? std::trunc(MeasureFontTextScaled(font, text, scale)) : 0;
        DrawFontText(font, place.x - width, place.y, text, scale, colour.x, colour.y, colour.z);
    }
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepth, depthOn);
}

float DrawScriptCharacter(Session& session, Vec2 place, char character, float scale,
                          const Vec3& colour) {
    const BitmapFont& font = CurrentScriptFont(session);
    if (character == ' ') {
        return font.blankWidth * scale;
    }
    ScriptFonts& fonts = RunShare<ScriptFonts>(session);
    RenderDevice& device = *session.host->device;
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, blendAlpha);
    float width = 0;
    {
        const ScopedTextureTable table(
            device, ChosenFont(fonts) != nullptr ? PagesOf(fonts) : device.textures);
        width =
            DrawFontGlyph(font, place.x, place.y, character, scale, colour.x, colour.y, colour.z);
    }
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepth, depthOn);
    return width + font.letterSpacing * scale;
}

void DrawScriptText(Session& session, Vec2 place, TextAnchor anchor, std::string_view text,
                    float scale, Vec3 colour) {
    ScriptFonts& fonts = RunShare<ScriptFonts>(session);
    RenderDevice& device = *session.host->device;
    const bool glows = colour.x > 1 || colour.y > 1 || colour.z > 1;
    if (glows) {
        colour = {std::max(colour.x - 1, 0.0f), std::max(colour.y - 1, 0.0f),
                  std::max(colour.z - 1, 0.0f)};
    }
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, glows ? blendAdd : blendAlpha);
    {
        const ScopedTextureTable table(
            device, ChosenFont(fonts) != nullptr ? PagesOf(fonts) : device.textures);
        const ScopedValue alpha(session.host->fonts->defaultTextFont.alpha, fonts.defaultFontAlpha);
        const auto draw = anchor == TextAnchor::Middle ? DrawFontTextCentered : DrawFontText;
        draw(CurrentScriptFont(session), place.x, place.y, text, scale, colour.x, colour.y,
             colour.z);
    }
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepth, depthOn);
}

void DrawWithScriptFont(Session& session, const std::function<void(const BitmapFont& font)>& draw) {
    ScriptFonts& fonts = RunShare<ScriptFonts>(session);
    RenderDevice& device = *session.host->device;
    const ScopedTextureTable table(device,
                                   ChosenFont(fonts) != nullptr ? PagesOf(fonts) : device.textures);
    const ScopedValue alpha(session.host->fonts->defaultTextFont.alpha, fonts.defaultFontAlpha);
    draw(CurrentScriptFont(session));
    Flush2DBatch(device);
}
