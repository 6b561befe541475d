// The fonts and icons of the toolkit.

#include <algorithm>
#include <cmath>

#include "engine/image/truetype.h"
#include "engine/render/render_device.h"
#include "engine/runtime/toolkit/toolkit_drawing.h"
#include "platform/files/files.h"
#include "platform/fonts/installed_fonts.h"

namespace {

// ---- Icons of 16 x 16 pixels. Each letter is a colour.

using IconRows = std::array<std::string_view, 16>;

struct IconColour {
    char letter;
    std::array<uint8_t, 4> rgba;
};

constexpr IconColour iconColours[] = {
    {'#', {40, 44, 52, 255}},   {'w', {240, 240, 240, 255}}, {'g', {170, 176, 186, 255}},
    {'y', {246, 200, 84, 255}}, {'o', {214, 156, 46, 255}},  {'b', {84, 156, 230, 255}},
    {'r', {226, 92, 84, 255}},  {'v', {96, 190, 112, 255}},  {'m', {180, 120, 220, 255}}};

constexpr IconRows folderIcon = {
    "                ", "                ", "  ooooo         ", " oyyyyyo        ",
    " oyyyyyyoooooo  ", " oyyyyyyyyyyyyo ", " oooooooooooooo ", " oyyyyyyyyyyyyo ",
    " oyyyyyyyyyyyyo ", " oyyyyyyyyyyyyo ", " oyyyyyyyyyyyyo ", " oyyyyyyyyyyyyo ",
    " oyyyyyyyyyyyyo ", " oooooooooooooo ", "                ", "                "};

constexpr IconRows sheetIcon = {
    "  #########     ", "  #wwwwwww##    ", "  #wwwwwww#g#   ", "  #wwwwwww###   ",
    "  #wwwwwwwww#   ", "  #wwwwwwwww#   ", "  #wwwwwwwww#   ", "  #wwwwwwwww#   ",
    "  #wwwwwwwww#   ", "  #wwwwwwwww#   ", "  #wwwwwwwww#   ", "  #wwwwwwwww#   ",
    "  #wwwwwwwww#   ", "  #wwwwwwwww#   ", "  ###########   ", "                "};

// What stands on the sheet of each kind of file: seven rows from row 6 on, column 3 to 11.
using SheetSign = std::array<std::string_view, 7>;

struct FileIcon {
    int texture;
    SheetSign sign;
};

constexpr FileIcon fileIcons[] = {
    {modelIconTexture,
     {"   bbb   ", "  b b b  ", " b  b  b ", " bbbbbbb ", " b  b  b ", "  b b b  ", "   bbb   "}},
    {projectIconTexture,
     {" r       ", " rrr     ", " rrrrr   ", " rrrrrrr ", " rrrrr   ", " rrr     ", " r       "}},
    {bankIconTexture,
     {" ooo ooo ", " oyo oyo ", " ooo ooo ", "         ", " ooo ooo ", " oyo oyo ", " ooo ooo "}},
    {meshIconTexture,
     {"  vvvvv  ", " v   vv  ", "vvvvv v  ", "v   v v  ", "v   v v  ", "v   vv   ", "vvvvv    "}},
    {pictureIconTexture,
     {"bbbbbbbbb", "bbbbbbyyb", "bbbbbbyyb", "bbvbbbbbb", "bvvvbbvbb", "vvvvvvvvb", "vvvvvvvvv"}},
    {effectIconTexture,
     {"  m   m  ", " m     m ", "m       m", "m   m   m", "m       m", " m     m ", "  m   m  "}},
    {soundIconTexture,
     {"   mmmmm ", "   m   m ", "   m   m ", "   m   m ", " mmm mmm ", "mmmmmmmm ", " mm  mm  "}},
    {fileIconTexture,
     {"ggggggg  ", "         ", "ggggggggg", "         ", "ggggg    ", "         ", "gggggggg "}}};

std::array<uint8_t, 4> ColourOf(char letter) {
    const auto* colour = std::ranges::find(iconColours, letter, &IconColour::letter);
    return colour != std::end(iconColours) ? colour->rgba : std::array<uint8_t, 4>{};
}

ImageBuffer PictureOf(const IconRows& rows) {
    ImageBuffer picture;
    if (CreateImage(picture, std::ssize(rows), std::ssize(rows))) {
        auto pixel = picture.pixels.begin();
        for (const std::string_view row : rows) {
            for (const char letter : row) {
                pixel = std::ranges::copy(ColourOf(letter), pixel).out;
            }
        }
    }
    return picture;
}

ImageBuffer PictureOfFile(const SheetSign& sign) {
    constexpr int firstRow = 6, firstColumn = 3;
    std::array<std::string, 16> rows;
    IconRows views;
    for (size_t y = 0; y < rows.size(); y++) {
        rows[y] = sheetIcon[y];
        if (y >= firstRow && y < firstRow + sign.size()) {
            const std::string_view line = sign[y - firstRow];
            for (size_t x = 0; x < line.size(); x++) {
                rows[y][firstColumn + x] = line[x] != ' ' ? line[x] : rows[y][firstColumn + x];
            }
        }
        views[y] = rows[y];
    }
    return PictureOf(views);
}

// A rounded plate that is brighter above.
ImageBuffer Plate(int size, float radius, int bright, int dark) {
    ImageBuffer picture;
    if (!CreateImage(picture, size, size)) {
        return picture;
    }
    const float half = static_cast<float>(size) / 2;
    for (int y = 0; y < size; y++) {
        for (int x = 0; x < size; x++) {
            const auto past = [&](int place) {
                return std::max(std::abs(static_cast<float>(place) + 0.5f - half) - half + radius,
                                0.0f);
            };
            const float distance = std::hypot(past(x), past(y));
            const auto shade = static_cast<uint8_t>(bright + (dark - bright) * y / size);
            const auto alpha =
                static_cast<uint8_t>(std::clamp(radius - distance + 0.5f, 0.0f, 1.0f) * 255);
            const std::array<uint8_t, 4> rgba = {shade, shade, shade, alpha};
            std::ranges::copy(rgba, picture.pixels.begin() + 4 * (int64_t{y} * size + x));
        }
    }
    return picture;
}

void SetPicture(Toolkit& toolkit, int texture, const ImageBuffer& picture) {
    CreateTextureSlot(*toolkit.device, *toolkit.textures, texture, picture.width, picture.height,
                      picture.pixels, picture.width, picture.height, 0);
}

// ---- Fonts

std::vector<uint8_t> ReadToolkitFont(const std::string& fileName) {
    const std::string installed = FindInstalledFont(fileName);
    return ReadWholeFile(installed.empty() ? FindSubstituteFont(fileName) : installed)
        .value_or(std::vector<uint8_t>());
}

void BuildToolkitFont(Toolkit& toolkit, BitmapFont& font, std::span<const uint8_t> file,
                      const TrueTypeOptions& look, int texture, float blankWidth) {
    const std::optional<ImageBuffer> picture = RasterizeTrueTypeFont(file, look);
    if (picture && BuildFontFromImage(font, *toolkit.device, *picture, {}, texture)) {
        font.blankWidth = blankWidth;
        font.letterSpacing = 0;
    }
}

// How many units of the layout go into the view's height, by its height in inches: a small screen
// is held close.
float UnitsOfView(float inches) {
    struct Step {
        int below;
        float units;
    };
    constexpr Step steps[] = {{2, 5},     {6, 6},    {8, 7},      {9, 8},   {10, 8.5f}, {12, 9},
                              {13, 9.5f}, {15, 10},  {16, 10.5f}, {19, 11}, {22, 12},   {26, 13},
                              {30, 14},   {34, 15},  {39, 16},    {45, 17}, {52, 18},   {59, 19},
                              {78, 20},   {103, 21}, {122, 22}};
    for (const Step& step : steps) {
        if (inches < static_cast<float>(step.below)) {
            return step.units;
        }
    }
    return 23;
}

} // namespace

ToolkitTextures::ToolkitTextures(Toolkit& toolkit)
    : device(*toolkit.device), table(toolkit.device->textures) {
    for (const std::unique_ptr<bwDialog>& dialog : toolkit.scriptDialogs) {
        if (dialog == nullptr) {
            continue;
        }
        for (DialogItem& item : dialog->items) {
            auto* view = std::get_if<BitmapView>(&item.own);
            if (view != nullptr && !view->isUploaded && view->textureSlot >= 0) {
                SetPicture(toolkit, view->textureSlot, view->picture);
                view->isUploaded = true;
            }
        }
    }
    const std::vector<TextureSlot>& own = toolkit.textures->slots;
    Flush2DBatch(device);
    if (!own.empty() && table->slots.empty()) {
        table->slots.resize(textureTableSize);
    }
    for (size_t i = 0; i < own.size(); i++) {
        if (own[i].texture != nullptr) {
            former.emplace_back(static_cast<int>(i), std::exchange(table->slots[i], own[i]));
        }
    }
}

ToolkitTextures::~ToolkitTextures() {
    Flush2DBatch(device);
    for (auto& [texture, slot] : former) {
        table->slots[texture] = std::move(slot);
    }
}

void InitWindowingContext(Toolkit& toolkit, const ToolkitLook& look) {
    constexpr float keyboardPart = 2.52f, menuPart = 0.2184f, textPart = 0.168f;
    constexpr float letterPixels = 15, blankPixels = 4.5f, largestScale = 4, smallestScale = 0.25f;
    WindowingContext& windowing = toolkit.windowing;
    const WindowingContext usual;
    windowing.titleColour = usual.titleColour;
    windowing.dialogColour = usual.dialogColour;
    windowing.menuColour = usual.menuColour;
    windowing.buttonColour = usual.buttonColour;
    windowing.frameLines = true;
    windowing.frameBlack = false;
    windowing.reliefSize = 0;

    const float scale =
        look.scale > smallestScale ? std::min(look.scale, largestScale) : smallestScale; // also NaN
    const float unit = static_cast<float>(windowing.viewHeight) / UnitsOfView(look.viewInches) /
                       std::max(look.desktopScale, smallestScale);
    windowing.keyboardHeight = static_cast<int>(unit * keyboardPart);
    windowing.menuTextScale = unit * menuPart / (scale * letterPixels);
    windowing.textScale = unit * textPart / (scale * letterPixels);

    if (windowing.fontName == look.fontName && windowing.fontScale == scale) {
        return;
    }
    windowing.fontName = look.fontName;
    windowing.fontScale = scale;
    RenderDevice& device = *toolkit.device;
    const std::shared_ptr<TextureManager> scenes = device.textures;
    SetTextureTable(device, toolkit.textures);
    const std::vector<uint8_t> file = ReadToolkitFont(look.fontName);
    const int shadow = static_cast<int>(scale * 3);
    BuildToolkitFont(toolkit, windowing.mainFont, file,
                     {.size = static_cast<int>(scale * letterPixels),
                      .outlineColour = {50, 50, 50},
                      .shadowX = shadow,
                      .shadowY = shadow,
                      .shadowAlpha = 150},
                     mainFontTexture, blankPixels * scale);
    BuildToolkitFont(toolkit, windowing.keyFont, file,
                     {.size = 64, .bold = 1, .outline = 6, .outlineColour = {50, 50, 50}},
                     keyFontTexture, 10);
    SetTextureTable(device, scenes);

    SetPicture(toolkit, folderIconTexture, PictureOf(folderIcon));
    for (const FileIcon& icon : fileIcons) {
        SetPicture(toolkit, icon.texture, PictureOfFile(icon.sign));
    }
    SetPicture(toolkit, keyCapTexture, Plate(96, 14, 250, 200));
    SetPicture(toolkit, toolbarBackTexture, Plate(20, 4, 120, 84));
}

void FreeWindowingTextures(Toolkit& toolkit) {
    for (int texture = toolbarBackTexture; texture < keyFontTexture + 5; texture++) {
        FreeTextureSlot(*toolkit.textures, texture);
    }
    toolkit.windowing.fontName.clear();
}

void SetToolbarPicture(Toolkit& toolkit, ImageBuffer picture) {
    constexpr uint8_t clearGrey = 192, disabledGrey = 128;
    ExpandGreyImage(picture);
    ImageBuffer grey = picture;
    for (size_t i = 0; i + 3 < picture.pixels.size(); i += 4) {
        uint8_t* rgba = &picture.pixels[i];
        const bool isClear = rgba[0] == clearGrey && rgba[1] == clearGrey && rgba[2] == clearGrey;
        rgba[3] = isClear ? 0 : 255;
        std::fill_n(&grey.pixels[i], 3, disabledGrey);
        grey.pixels[i + 3] = rgba[3];
    }
    SetPicture(toolkit, toolsTexture, picture);
    SetPicture(toolkit, greyToolsTexture, grey);
    toolkit.toolbar.shown = true;
    toolkit.toolbar.pictureW = std::max(picture.width, 1);
}
