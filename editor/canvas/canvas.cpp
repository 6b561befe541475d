#include "editor/canvas/canvas.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"

namespace {

static_assert(canvasTexture >= firstPanelTexture);
constexpr int textureSide = 2048;
constexpr int spacing = 2; // between pictures, so that filtering takes nothing from a neighbour
constexpr RgbColour white = {255, 255, 255};

void ClearCanvas(Canvas& canvas) {
    RenderDevice& device = *canvas.device;
    Flush2DBatch(device);
    const int mipmaps = GetRenderState(device, cachedNewMipmaps);
    SetRenderState(device, renderNewTextures, withoutMipmaps);
    const std::vector<uint8_t> empty(size_t{4} * textureSide * textureSide);
    CreateTexture(device, canvasTexture, textureSide, textureSide, empty, textureSide, textureSide,
                  0);
    SetRenderState(device, renderNewTextures, mipmaps == 1 ? withMipmaps : withoutMipmaps);
    const TextureSlot* slot = GetTextureSlot(*device.textures, canvasTexture);
    canvas.texture = slot != nullptr ? slot->texture : nullptr;
    canvas.pictures.clear();
    canvas.nextX = canvas.shelfY = canvas.shelfHeight = 0;
}

// The place of the picture with this key, which is made when it isn't there.
template <typename Make>
PixelBox FindPicture(Canvas& canvas, const std::string& key, Make make) {
    if (const auto found = canvas.pictures.find(key); found != canvas.pictures.end()) {
        return found->second;
    }
    const RgbaPicture picture = make();
    if (canvas.nextX + picture.width > textureSide) {
        canvas.shelfY += canvas.shelfHeight;
        canvas.nextX = canvas.shelfHeight = 0;
    }
    if (canvas.shelfY + picture.height > textureSide) {
        ClearCanvas(canvas);
    }
    UpdateTextureRectFromData(*canvas.device, canvasTexture, canvas.nextX, canvas.shelfY,
                              picture.width, picture.height, picture.pixels);
    const PixelBox place = {static_cast<float>(canvas.nextX), static_cast<float>(canvas.shelfY),
                            static_cast<float>(picture.width), static_cast<float>(picture.height)};
    canvas.nextX += picture.width + spacing;
    canvas.shelfHeight = std::max(canvas.shelfHeight, picture.height + spacing);
    return canvas.pictures[key] = place;
}

void DrawPart(Canvas& canvas, const PixelBox& to, const PixelBox& from, RgbColour colour,
              float alpha) {
    if (to.width <= 0 || to.height <= 0) {
        return;
    }
    const auto part = [](int level) { return static_cast<float>(level) / 255; };
    SetCurrentTexture(*canvas.device, canvasTexture);
    DrawQuad2DAlpha(*canvas.device, to.x, to.y, to.width, to.height, from.x / textureSide,
                    from.y / textureSide, (from.x + from.width) / textureSide,
                    (from.y + from.height) / textureSide, part(colour.red), part(colour.green),
                    part(colour.blue), alpha);
}

// The middle of a picture of this size comes to lie as near to the point as whole pixels allow.
void DrawCentred(Canvas& canvas, float x, float y, const PixelBox& from, RgbColour colour,
                 float alpha) {
    DrawPart(canvas,
             {std::floor(x - from.width / 2 + 0.5f), std::floor(y - from.height / 2 + 0.5f),
              from.width, from.height},
             from, colour, alpha);
}

RgbaPicture TurnedLeft(const RgbaPicture& picture) {
    RgbaPicture turned = {picture.height, picture.width, {}};
    turned.pixels.reserve(picture.pixels.size());
    for (int x = picture.width - 1; x >= 0; x--) {
        for (int y = 0; y < picture.height; y++) {
            const auto pixel = picture.pixels.begin() + 4 * (ptrdiff_t{1} * picture.width * y + x);
            turned.pixels.insert(turned.pixels.end(), pixel, pixel + 4);
        }
    }
    return turned;
}

constexpr int flatMiddle = 3; // pixels between the corners of a rounded square

RgbaPicture RoundedSquare(int radius) {
    const int side = 2 * radius + flatMiddle;
    RgbaPicture picture = {side, side, {}};
    const auto intoCorner = [&](int place) {
        return std::max(static_cast<float>(radius - std::min(place, side - 1 - place)) - 0.5f,
                        0.0f);
    };
    for (int y = 0; y < side; y++) {
        for (int x = 0; x < side; x++) {
            const float distance = std::hypot(intoCorner(x), intoCorner(y));
            const float cover =
                distance == 0
                    ? 1
                    : std::clamp(static_cast<float>(radius) + 0.5f - distance, 0.0f, 1.0f);
            picture.pixels.insert(picture.pixels.end(),
                                  {255, 255, 255, static_cast<uint8_t>(255 * cover)});
        }
    }
    return picture;
}

std::string KeyOfText(std::string_view text, TextStyle style) {
    return std::to_string(style.pixels) +
           (style.keepsEnd ? "RBCS" : "rbcs")[static_cast<int>(style.face)] + std::string(text);
}

std::string KeyOfColour(RgbColour colour) {
    return {static_cast<char>(colour.red), static_cast<char>(colour.green),
            static_cast<char>(colour.blue)};
}

} // namespace

void BeginCanvas(Canvas& canvas, RenderDevice& device) {
    canvas.device = &device;
    const TextureSlot* slot = GetTextureSlot(*device.textures, canvasTexture);
    if (slot == nullptr || slot->texture != canvas.texture.lock()) {
        ClearCanvas(canvas);
    }
    canvas.scriptEffect = device.batch2D.custom2DEffect;
    Set2DBatchEffect(device, nullptr);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderCull, cullNone);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    SetRenderState(device, renderBlend, blendAlpha);
}

void EndCanvas(Canvas& canvas) {
    Set2DBatchEffect(*canvas.device, std::exchange(canvas.scriptEffect, nullptr));
    canvas.device = nullptr;
}

void FillBox(Canvas& canvas, const PixelBox& box, RgbColour colour, float radius, float alpha) {
    const float left = std::round(box.x), right = std::round(box.x + box.width);
    const float top = std::round(box.y), bottom = std::round(box.y + box.height);
    const float corner =
        std::floor(std::min({radius + 0.5f, (right - left) / 2, (bottom - top) / 2}));
    if (corner < 0) {
        return;
    }
    const int pixels = static_cast<int>(corner);
    const PixelBox square =
        FindPicture(canvas, "o" + std::to_string(pixels), [&] { return RoundedSquare(pixels); });
    // Three by three parts: the corners as they are, and what lies between them stretched.
    const float xs[] = {left, left + corner, right - corner, right};
    const float ys[] = {top, top + corner, bottom - corner, bottom};
    const float starts[] = {0, corner + 1, corner + flatMiddle};
    const float sizes[] = {corner, 1, corner};
    for (int row = 0; row < 3; row++) {
        for (int column = 0; column < 3; column++) {
            DrawPart(canvas,
                     {xs[column], ys[row], xs[column + 1] - xs[column], ys[row + 1] - ys[row]},
                     {square.x + starts[column], square.y + starts[row], sizes[column], sizes[row]},
                     colour, alpha);
        }
    }
}

void FillFramedBox(Canvas& canvas, const PixelBox& box, RgbColour face, RgbColour frame,
                   float radius, float frameWidth) {
    const float width = std::max(std::floor(frameWidth), 1.0f);
    FillBox(canvas, box, frame, radius);
    FillBox(canvas, Inset(box, width, width), face, std::max(radius - width, 0.0f));
}

void DrawLabel(Canvas& canvas, const PixelBox& box, std::string_view text, TextStyle style,
               RgbColour colour, TextAlign align, float alpha) {
    constexpr float widest = textureSide - 2 * spacing;
    if (text.empty() || box.width < 1) {
        return;
    }
    const float room = std::min(std::ceil(box.width), widest);
    const auto limit = static_cast<int>(TextWidth(canvas, text, style) <= room ? widest : room);
    const PixelBox from = FindPicture(canvas, std::to_string(limit) + ' ' + KeyOfText(text, style),
                                      [&] { return MakeTextPicture(text, style, limit); });
    const float half = from.width / 2 - textPictureMargin;
    const float x = align == TextAlign::Left    ? half
                    : align == TextAlign::Right ? box.width - half
                                                : box.width / 2;
    DrawCentred(canvas, box.x + x, box.y + box.height / 2, from, colour, alpha);
}

void DrawUprightLabel(Canvas& canvas, const PixelBox& box, std::string_view text, TextStyle style,
                      RgbColour colour) {
    constexpr float longest = textureSide - 2 * spacing;
    const auto limit = static_cast<int>(std::min(std::ceil(box.height), longest));
    if (text.empty() || limit < 1) {
        return;
    }
    const PixelBox from =
        FindPicture(canvas, "^" + std::to_string(limit) + ' ' + KeyOfText(text, style),
                    [&] { return TurnedLeft(MakeTextPicture(text, style, limit)); });
    DrawCentred(canvas, box.x + box.width / 2, box.y + box.height / 2, from, colour, 1);
}

float TextWidth(Canvas& canvas, std::string_view text, TextStyle style) {
    constexpr size_t mostRemembered = 20000;
    if (canvas.widths.size() > mostRemembered) {
        canvas.widths.clear();
    }
    const auto [entry, isNew] = canvas.widths.try_emplace(KeyOfText(text, style));
    if (isNew) {
        entry->second = MeasureText(text, style);
    }
    return entry->second;
}

void DrawCanvasIcon(Canvas& canvas, const PixelBox& box, std::string_view name,
                    const IconColours& colours, float alpha) {
    const int pixels = std::min(static_cast<int>(std::min(box.width, box.height)), textureSide);
    const std::string key = "i" + KeyOfColour(colours.ink) + KeyOfColour(colours.accent) +
                            std::to_string(pixels) + std::string(name);
    const PixelBox from = FindPicture(canvas, key, [&] { return DrawIcon(name, pixels, colours); });
    DrawCentred(canvas, box.x + box.width / 2, box.y + box.height / 2, from, white, alpha);
}
