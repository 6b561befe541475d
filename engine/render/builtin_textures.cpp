#include "engine/render/builtin_textures.h"

#include <algorithm>
#include <cmath>

#include "engine/render/builtin_pictures.h"
#include "engine/render/noise_picture.h"
#include "platform/jobs/jobs.h"

namespace {

using Rgba = std::array<uint8_t, 4>;

constexpr Rgba Grey(int shade, int alpha) {
    const auto byte = static_cast<uint8_t>(shade);
    return {byte, byte, byte, static_cast<uint8_t>(alpha)};
}

// 0 in the middle of the square, 1 on the circle within it.
float Away(int x, int y, int size) {
    const float radius = static_cast<float>(size) / 2;
    return std::hypot(static_cast<float>(x) - radius, static_cast<float>(y) - radius) / radius;
}

Rgba DiscPixel(int x, int y) {
    const float shade = 1 - std::min(Away(x, y, 128), 1.0f);
    return Grey(static_cast<int>(shade * 255), static_cast<int>(shade * shade * 255));
}

Rgba PointPixel(int x, int y) {
    return Grey(255, Away(x, y, 64) > 0.8f ? 0 : static_cast<int>(0.7f * 255));
}

Rgba BrushPixel(int x, int y) {
    return 1 - Away(x, y, 256) > 0.5f ? Grey(255, 255) : Grey(0, 0);
}

Rgba SoftBrushPixel(int x, int y) {
    const float shade = 1 - std::min(Away(x, y, 256), 1.0f);
    return Grey(shade > 0.5f ? 255 : 0, static_cast<int>(shade * shade * 255));
}

Rgba ChequersPixel(int x, int y) {
    return Grey((x / 32 % 2 != 0) != (y / 32 % 2 != 0) ? 170 : 100, 255);
}

Rgba DomePixel(int x, int y) {
    Vec3 normal = {static_cast<float>(128 - x), static_cast<float>(128 - y), 128};
    Vec3Normalize(normal);
    const auto byte = [](float part) { return static_cast<uint8_t>(part * 127 + 128); };
    return {byte(normal.x), byte(normal.y), byte(normal.z), 255};
}

template <uint8_t red, uint8_t green, uint8_t blue, uint8_t alpha>
Rgba PlainPixel(int, int) {
    return {red, green, blue, alpha};
}

struct BuiltInTexture {
    int number;
    int size;
    Rgba (*pixel)(int x, int y);
    std::string_view group;
    bool mipmaps = false;
};

constexpr std::string_view pictureGroup = "CLIPART";
constexpr std::string_view usefulGroup = "USEFULL";
constexpr std::string_view colourGroup = "USEFULL2";

constexpr BuiltInTexture builtInTextures[] = {
    {panelTexture, 256, PanelPixel, pictureGroup, true},
    {cameraIconTexture, 256, CameraIconPixel, pictureGroup, true},
    {tagIconTexture, 256, TagIconPixel, pictureGroup, true},
    {lightIconTexture, 256, LightIconPixel, pictureGroup, true},
    {whiteTexture, 32, PlainPixel<255, 255, 255, 255>, usefulGroup},
    {emptyTexture, 32, PlainPixel<0, 0, 0, 0>, usefulGroup},
    {discTexture, 128, DiscPixel, usefulGroup, true},
    {pointTexture, 64, PointPixel, usefulGroup, true},
    {brushTexture, 256, BrushPixel, usefulGroup, true},
    {softBrushTexture, 256, SoftBrushPixel, usefulGroup, true},
    {transparencyTexture, 128, ChequersPixel, usefulGroup},
    {purpleTexture, 8, PlainPixel<155, 40, 155, 255>, usefulGroup},
    {greyTexture, 8, PlainPixel<128, 128, 128, 128>, usefulGroup},
    {domeTexture, 256, DomePixel, usefulGroup},
    {flatReliefTexture, 8, PlainPixel<128, 128, 255, 128>, usefulGroup},
    {firstPlainTexture, 16, PlainPixel<255, 0, 0, 255>, colourGroup},
    {firstPlainTexture + 1, 16, PlainPixel<0, 255, 0, 255>, colourGroup},
    {firstPlainTexture + 2, 16, PlainPixel<0, 0, 255, 255>, colourGroup},
    {firstPlainTexture + 3, 16, PlainPixel<255, 0, 255, 255>, colourGroup},
    {firstPlainTexture + 4, 16, PlainPixel<255, 128, 255, 255>, colourGroup},
    {firstPlainTexture + 5, 16, PlainPixel<255, 255, 255, 255>, colourGroup},
};

std::vector<uint8_t> DrawPixels(const BuiltInTexture& texture) {
    std::vector<uint8_t> pixels;
    pixels.reserve(size_t{4} * texture.size * texture.size);
    for (int y = 0; y < texture.size; y++) {
        for (int x = 0; x < texture.size; x++) {
            const Rgba pixel = texture.pixel(x, y);
            pixels.insert(pixels.end(), pixel.begin(), pixel.end());
        }
    }
    return pixels;
}

// New textures get smaller versions and a group only as their flags say.
class PlainCreation {
public:
    explicit PlainCreation(RenderDevice& device)
        : device(device),
          name(TextureTableName(device)),
          mipmaps(GetRenderState(device, cachedNewMipmaps)) {
        SetRenderState(device, renderNewTextures, withoutMipmaps);
    }
    PlainCreation(const PlainCreation&) = delete;
    PlainCreation& operator=(const PlainCreation&) = delete;
    ~PlainCreation() {
        SetTextureTableName(device, name);
        SetRenderState(device, renderNewTextures, mipmaps == 1 ? withMipmaps : withoutMipmaps);
    }

private:
    RenderDevice& device;
    std::string name;
    int mipmaps;
};

} // namespace

void EnsureBuiltInTextures(RenderDevice& device) {
    const bool isComplete = TextureExists(device, noiseTexture) &&
                            std::ranges::all_of(builtInTextures, [&](const BuiltInTexture& made) {
                                return TextureExists(device, made.number);
                            });
    if (isComplete) {
        return;
    }
    std::array<std::vector<uint8_t>, std::size(builtInTextures)> pictures;
    ParallelFor(static_cast<int>(pictures.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (!TextureExists(device, builtInTextures[i].number)) {
                pictures[i] = DrawPixels(builtInTextures[i]);
            }
        }
    });
    const PlainCreation creation(device);
    for (size_t i = 0; i < pictures.size(); i++) {
        const BuiltInTexture& texture = builtInTextures[i];
        if (!pictures[i].empty()) {
            SetTextureTableName(device, std::string(texture.group));
            CreateTextureSquare(device, texture.number, texture.size, pictures[i], texture.size,
                                texture.mipmaps ? textureMipmaps : 0);
        }
    }
    if (!TextureExists(device, noiseTexture)) {
        SetTextureTableName(device, std::string(usefulGroup));
        CreateTextureSquare(device, noiseTexture, noiseSize, MakeNoisePicture(), noiseSize, 0);
    }
}

void ShareProgramTextures(const TextureManager& from, TextureManager& to) {
    if (&from == &to || from.slots.empty()) {
        return;
    }
    to.slots.resize(textureTableSize);
    for (int i = firstProgramTexture; i < endOfProgramTextures; i++) {
        const auto ofProgram = from.replaced.find(i);
        const auto kept = to.replaced.find(i);
        (kept != to.replaced.end() ? kept->second : to.slots[i]) =
            ofProgram != from.replaced.end() ? ofProgram->second : from.slots[i];
    }
}

void ShareShownTextures(const TextureManager& from, TextureManager& to) {
    if (&from == &to || from.slots.empty()) {
        return;
    }
    ShareProgramTextures(from, to);
    for (auto i = from.replaced.lower_bound(firstProgramTexture);
         i != from.replaced.lower_bound(endOfProgramTextures); ++i) {
        KeepReplacedTexture(to, i->first);
        to.slots[i->first] = from.slots[i->first];
    }
}

EnvironmentPictures MakeEnvironmentPictures() {
    EnvironmentPictures pictures;
    pictures.picture = DrawLandscape();
    pictures.darkened = DarkenEnvironment(pictures.picture);
    return pictures;
}

ImageBuffer DarkenEnvironment(const ImageBuffer& picture) {
    ImageBuffer dark = picture;
    for (size_t i = 0; i < dark.pixels.size(); i++) {
        const int shade = dark.pixels[i];
        dark.pixels[i] =
            i % 4 == 3 ? uint8_t{255} : static_cast<uint8_t>(shade * shade * shade >> 16);
    }
    return dark;
}

void ShowEnvironment(RenderDevice& device, const EnvironmentPictures& pictures) {
    const PlainCreation creation(device);
    SetTextureTableName(device, "ENVIRO");
    for (const auto& [number, picture] : {std::pair{environmentTexture, &pictures.picture},
                                          {darkEnvironmentTexture, &pictures.darkened}}) {
        CreateTexture(device, number, picture->width, picture->height, picture->pixels,
                      picture->width, picture->height, textureMipmaps);
    }
}
