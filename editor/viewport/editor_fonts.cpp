#include "editor/viewport/editor_fonts.h"

#include "engine/image/truetype.h"
#include "engine/render/render_device.h"
#include "platform/files/files.h"
#include "platform/files/system_fonts.h"

namespace {

constexpr std::string_view fontFileName = "DejaVuSans.ttf";

struct FontRecipe {
    BitmapFont EditorFonts::*font;
    int texture;
    float blankWidth, letterSpacing;
    TrueTypeOptions look;
};

// The small one's shadow keeps its letters apart.
constexpr FontRecipe recipes[] = {
    {&EditorFonts::smallFont,
     1010,
     4,
     0,
     {.size = 12, .shadowX = 2, .shadowY = 2, .shadowAlpha = 60}},
    {&EditorFonts::defaultTextFont,
     1014,
     12,
     5,
     {.size = 48, .bold = 12, .shadowX = 10, .shadowY = 10, .shadowAlpha = 150}}};

} // namespace

void CreateEditorFonts(RenderDevice& device, EditorFonts& fonts) {
    if (fonts.defaultTextFont.device != nullptr) {
        return;
    }
    const std::vector<uint8_t> file =
        ReadWholeFile(FindSystemFont(fontFileName)).value_or(std::vector<uint8_t>());
    SetTextureTableName(device, "RFONTS");
    for (const FontRecipe& recipe : recipes) {
        BitmapFont& font = fonts.*recipe.font;
        const std::optional<ImageBuffer> picture = RasterizeTrueTypeFont(file, recipe.look);
        if (!picture || !BuildFontFromImage(font, device, *picture, {}, recipe.texture)) {
            ReportMessage(device, "The font " + std::string(fontFileName) +
                                      " is not installed, or can't be read.");
            break;
        }
        font.blankWidth = recipe.blankWidth;
        font.letterSpacing = recipe.letterSpacing;
    }
    SetTextureTableName(device, {});
}
