#pragma once

// The fonts that a game has made, and drawing with the one that it has chosen.

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "engine/math/vectors.h"
#include "engine/render/bitmap_font.h"

struct Session;
struct TextureManager;

constexpr int scriptFontCount = 16;

// A run share. The pages of the fonts lie in a texture table of their own, which goes with it: so
// they meet no scene's textures, and are there whichever scene is the current one.
struct ScriptFonts {
    std::array<BitmapFont, scriptFontCount> scriptFonts;
    int currentScriptFont = -1; // any number that no font has: the program's defaultTextFont
    float defaultFontAlpha = 1;
    std::shared_ptr<TextureManager> pages; // null until a font is made
};

// As BuildFontFromImage. False: the font stays as it was.
[[nodiscard]] bool BuildScriptFont(Session& session, int font, const ImageBuffer& picture,
                                   std::string_view characterSet);
void FreeScriptFont(Session& session, int font);

const BitmapFont& CurrentScriptFont(Session& session);
void SetScriptFontAlpha(Session& session, float alpha);

enum class TextAnchor { Left, Middle, Right };

// Over all that is drawn. A colour with a part above 1 is added to the picture, less 1 in each
// part.
void DrawScriptText(Session& session, Vec2 place, TextAnchor anchor, std::string_view text,
                    float scale, Vec3 colour);
// The same with the program's font, whatever the game has chosen.
void DrawPlainText(Session& session, Vec2 place, TextAnchor anchor, std::string_view text,
                   float scale, const Vec3& colour);
// One character of the chosen font; a blank draws nothing. Gives the way to the next one.
float DrawScriptCharacter(Session& session, Vec2 place, char character, float scale,
                          const Vec3& colour);
// For many texts: the function draws with the chosen font, and nothing else.
void DrawWithScriptFont(Session& session, const std::function<void(const BitmapFont& font)>& draw);
