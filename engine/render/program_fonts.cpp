#include "engine/render/program_fonts.h"

#include <utility>

#include "engine/image/truetype.h"
#include "engine/render/render_device.h"
#include "platform/files/files.h"
#include "platform/files/system_fonts.h"

namespace {

constexpr std::string_view fontFileName = "DejaVuSans.ttf";

struct FontRecipe {
    BitmapFont ProgramFonts::*font;
    int texture;
    float blankWidth, letterSpacing;
    TrueTypeOptions look;
};

// The small one's shadow keeps its letters apart.
constexpr FontRecipe recipes[] = {
    {&ProgramFonts::smallFont,
     1010,
     4,
     0,
     {.size = 12, .shadowX = 2, .shadowY = 2, .shadowAlpha = 60}},
    {&ProgramFonts::defaultTextFont,
     1014,
     12,
     5,
     {.size = 48, .bold = 12, .shadowX = 10, .shadowY = 10, .shadowAlpha = 150}}};

} // namespace

void StartProgramFonts(ProgramFonts& fonts) {
    if (fonts.job.Started()) {
        return;
    }
    fonts.job = StartJob([&pictures = fonts.pictures](JobControl&) {
        const std::vector<uint8_t> file =
            ReadWholeFile(FindSystemFont(fontFileName)).value_or(std::vector<uint8_t>());
        for (const FontRecipe& recipe : recipes) {
            pictures.push_back(RasterizeTrueTypeFont(file, recipe.look));
        }
    });
}

void CreateProgramFonts(RenderDevice& device, ProgramFonts& fonts) {
    StartProgramFonts(fonts);
    fonts.job.Join();
    SetTextureTableName(device, "RFONTS");
    for (int i = 0; const std::optional<ImageBuffer>& picture : std::exchange(fonts.pictures, {})) {
        const FontRecipe& recipe = recipes[i++];
        BitmapFont& font = fonts.*recipe.font;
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
