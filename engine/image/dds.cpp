#include "engine/image/dds.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <string_view>
#include <utility>

#include "engine/image/byte_fields.h"
#include "engine/image/channel_mask.h"
#include "platform/basics/convert.h"

namespace {

constexpr size_t headersSize = 128;

// Flags of the pixel format.
constexpr uint32_t alphaPixels = 0x1;
constexpr uint32_t fourCcGiven = 0x4;
constexpr uint32_t luminance = 0x20000;

using Pixel = std::array<uint8_t, 4>;  // R, G, B, A
using Block = std::array<Pixel, 16>;   // 4 x 4 pixels, row by row
using Levels = std::array<uint8_t, 8>; // what the 3-bit indices of a block stand for

constexpr uint32_t FourCc(std::string_view name) {
    uint32_t code = 0;
    for (size_t i = 0; i < 4; i++) {
        code |= uint32_t{static_cast<uint8_t>(name[i])} << (8 * i);
    }
    return code;
}

// ---- Layouts of blocks

enum class ColourForm {
    OrderDecides, // four colours, or three and a transparent one if the first is not the larger
    FourColours,
    FourColoursUnfilled, // the low bits of each channel stay 0
};

Pixel ExpandColour(int packed, bool fill) {
    const int red = packed >> 11, green = packed >> 5 & 63, blue = packed & 31;
    Pixel colour = {static_cast<uint8_t>(red << 3), static_cast<uint8_t>(green << 2),
                    static_cast<uint8_t>(blue << 3), 255};
    if (fill) {
        colour[0] |= red >> 2;
        colour[1] |= green >> 4;
        colour[2] |= blue >> 2;
    }
    return colour;
}

// Two colours of 5, 6 and 5 bits, then two bits for each pixel.
void DecodeColours(const uint8_t* stored, ColourForm form, Block& block) {
    const int first = stored[0] | stored[1] << 8;
    const int second = stored[2] | stored[3] << 8;
    const bool fill = form != ColourForm::FourColoursUnfilled;
    std::array<Pixel, 4> colours = {ExpandColour(first, fill), ExpandColour(second, fill)};
    const bool four = form != ColourForm::OrderDecides || first > second;
    for (int channel = 0; channel < 3; channel++) {
        const int a = colours[0][channel], b = colours[1][channel];
        colours[2][channel] = static_cast<uint8_t>(four ? (2 * a + b + 1) / 3 : (a + b) / 2);
        colours[3][channel] = static_cast<uint8_t>((a + 2 * b + 1) / 3);
    }
    colours[2][3] = 255;
    colours[3][3] = four ? 255 : 0;
    for (int i = 0; i < 16; i++) {
        block[i] = colours[stored[4 + i / 4] >> (2 * (i % 4)) & 3];
    }
}

// Sets a channel of the block from two end points and three bits for each pixel.
void DecodeLevels(const uint8_t* stored, const Levels& levels, int channel, Block& block) {
    uint64_t indices = 0;
    for (int i = 0; i < 6; i++) {
        indices |= uint64_t{stored[2 + i]} << (8 * i);
    }
    for (int i = 0; i < 16; i++) {
        block[i][channel] = levels[indices >> (3 * i) & 7];
    }
}

// Steps between the end points, rounded to the nearest; with the smaller one first, 0 and 255 too.
Levels AlphaLevels(int a, int b) {
    Levels levels = {static_cast<uint8_t>(a), static_cast<uint8_t>(b), 0, 0, 0, 0, 0, 255};
    const int steps = a > b ? 7 : 5;
    for (int i = 1; i < steps; i++) {
        levels[i + 1] = static_cast<uint8_t>(((steps - i) * a + i * b + steps / 2) / steps);
    }
    return levels;
}

// The same, rounded towards the first.
Levels ValueLevels(int a, int b) {
    Levels levels = {static_cast<uint8_t>(a), static_cast<uint8_t>(b), 0, 0, 0, 0, 0, 255};
    const int steps = a > b ? 7 : 5;
    for (int i = 1; i < steps; i++) {
        levels[i + 1] = static_cast<uint8_t>(a + (b - a) * i / steps);
    }
    return levels;
}

void DecodeDxt1(const uint8_t* stored, Block& block) {
    DecodeColours(stored, ColourForm::OrderDecides, block);
}

void DecodeDxt3(const uint8_t* stored, Block& block) {
    DecodeColours(stored + 8, ColourForm::FourColours, block);
    for (int i = 0; i < 16; i++) {
        block[i][3] = static_cast<uint8_t>((stored[i / 2] >> (4 * (i % 2)) & 15) * 17);
    }
}

void DecodeDxt5(const uint8_t* stored, Block& block) {
    DecodeColours(stored + 8, ColourForm::FourColours, block);
    DecodeLevels(stored, AlphaLevels(stored[0], stored[1]), 3, block);
}

// Normal maps with x in the place of alpha.
void DecodeRxgb(const uint8_t* stored, Block& block) {
    DecodeColours(stored + 8, ColourForm::FourColoursUnfilled, block);
    DecodeLevels(stored, AlphaLevels(stored[0], stored[1]), 0, block);
}

// Normal maps of y and x; z follows from the unit length.
void DecodeAti2(const uint8_t* stored, Block& block) {
    DecodeLevels(stored, ValueLevels(stored[0], stored[1]), 1, block);
    DecodeLevels(stored + 8, ValueLevels(stored[8], stored[9]), 0, block);
    for (Pixel& pixel : block) {
        const int x = pixel[0], y = pixel[1];
        const int square = 16256 - (x - 127) * (x - 128) - (y - 127) * (y - 128);
        pixel[2] = static_cast<uint8_t>(
            square > 0 ? 128 + static_cast<int>(std::sqrt(static_cast<double>(square))) : 127);
        pixel[3] = 255;
    }
}

void DecodeAti1(const uint8_t* stored, Block& block) {
    DecodeLevels(stored, ValueLevels(stored[0], stored[1]), 0, block);
    for (Pixel& pixel : block) {
        pixel = {pixel[0], pixel[0], pixel[0], 255};
    }
}

struct BlockLayout {
    uint32_t fourCc;
    int blockBytes;
    void (*decode)(const uint8_t* stored, Block& block);
    bool premultiplied; // the colours were multiplied by alpha
};
constexpr std::array blockLayouts = {
    BlockLayout{FourCc("DXT1"), 8, DecodeDxt1, false},
    BlockLayout{FourCc("DXT2"), 16, DecodeDxt3, true},
    BlockLayout{FourCc("DXT3"), 16, DecodeDxt3, false},
    BlockLayout{FourCc("DXT4"), 16, DecodeDxt5, true},
    BlockLayout{FourCc("DXT5"), 16, DecodeDxt5, false},
    BlockLayout{FourCc("RXGB"), 16, DecodeRxgb, false},
    BlockLayout{FourCc("ATI2"), 16, DecodeAti2, false},
    BlockLayout{FourCc("ATI1"), 8, DecodeAti1, false},
};

void DecodeBlocks(const uint8_t* stored, const BlockLayout& layout, ImageBuffer& picture) {
    Block block;
    for (int top = 0; top < picture.height; top += 4) {
        for (int left = 0; left < picture.width; left += 4, stored += layout.blockBytes) {
            layout.decode(stored, block);
            const int columns = std::min(4, picture.width - left);
            for (int y = 0; y < std::min(4, picture.height - top); y++) {
                const size_t start = size_t{1} * (top + y) * picture.width + left;
                std::memcpy(&picture.pixels[start * 4], &block[y * 4], columns * sizeof(Pixel));
            }
        }
    }
}

// ---- Layouts with up to four equal channels for each pixel

float HalfToFloat(uint16_t half) {
    const int exponent = half >> 10 & 31;
    const int fraction = half & 1023;
    const float size = exponent == 0    ? std::ldexp(static_cast<float>(fraction), -24)
                       : exponent == 31 ? (fraction == 0 ? INFINITY : NAN)
                                        : std::ldexp(1024.0f + fraction, exponent - 25);
    return half >> 15 != 0 ? -size : size;
}

// 0 to 1 becomes 0 to 255.
uint8_t ByteOfFloat(float value) {
    return static_cast<uint8_t>(TruncateToRange(value * 255.0 + 0.5, 0, 255));
}

uint8_t DecodeInteger16(const uint8_t* stored) {
    return stored[1];
}
uint8_t DecodeHalf(const uint8_t* stored) {
    return ByteOfFloat(HalfToFloat(static_cast<uint16_t>(stored[0] | stored[1] << 8)));
}
uint8_t DecodeFloat(const uint8_t* stored) {
    return ByteOfFloat(std::bit_cast<float>(U32At({stored, 4}, 0)));
}

struct ChannelLayout {
    uint32_t fourCc; // a number here
    int channels;    // from R on; the others are 255
    int channelBytes;
    uint8_t (*decode)(const uint8_t* stored);
};
constexpr std::array channelLayouts = {
    ChannelLayout{36, 4, 2, DecodeInteger16}, ChannelLayout{111, 1, 2, DecodeHalf},
    ChannelLayout{112, 2, 2, DecodeHalf},     ChannelLayout{113, 4, 2, DecodeHalf},
    ChannelLayout{114, 1, 4, DecodeFloat},    ChannelLayout{115, 2, 4, DecodeFloat},
    ChannelLayout{116, 4, 4, DecodeFloat},
};

void DecodeChannels(const uint8_t* stored, const ChannelLayout& layout, ImageBuffer& picture) {
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        for (int channel = 0; channel < 4; channel++) {
            uint8_t& value = picture.pixels[i + channel];
            value = 255;
            if (channel < layout.channels) {
                value = layout.decode(stored);
                stored += layout.channelBytes;
            }
        }
    }
}

// ---- Layouts with masks

// Colours keep their stored bits on top and zeros below.
ChannelMask MakeColourMask(uint32_t mask) {
    ChannelMask channel = MakeChannelMask(mask);
    for (int value = 0; value < 1 << channel.bitCount; value++) {
        channel.levels[value] = static_cast<uint8_t>(value << (8 - channel.bitCount));
    }
    return channel;
}

void DecodeMasks(std::span<const uint8_t> stored, std::span<const uint8_t> header,
                 ImageBuffer& picture) {
    const uint32_t flags = U32At(header, 80);
    const size_t pixelBytes = U32At(header, 88) / 8;
    const ChannelMask red = MakeColourMask(U32At(header, 92));
    const ChannelMask green = MakeColourMask(U32At(header, 96));
    const ChannelMask blue = MakeColourMask(U32At(header, 100));
    const ChannelMask alpha = MakeChannelMask((flags & alphaPixels) != 0 ? U32At(header, 104) : 0);
    for (size_t i = 0; i < picture.pixels.size() / 4; i++) {
        uint32_t value = 0;
        for (size_t byte = 0; byte < pixelBytes; byte++) {
            value |= uint32_t{stored[i * pixelBytes + byte]} << (8 * byte);
        }
        uint8_t* pixel = &picture.pixels[i * 4];
        pixel[0] = MaskedByte(value, red);
        pixel[1] = (flags & luminance) != 0 ? pixel[0] : MaskedByte(value, green);
        pixel[2] = (flags & luminance) != 0 ? pixel[0] : MaskedByte(value, blue);
        pixel[3] = MaskedByte(value, alpha);
    }
}

template <typename Layouts>
auto FindLayout(const Layouts& layouts, uint32_t fourCc) {
    const auto found = std::find_if(layouts.begin(), layouts.end(),
                                    [&](const auto& layout) { return layout.fourCc == fourCc; });
    return found == layouts.end() ? nullptr : &*found;
}

} // namespace

bool DecodeDds(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    // Some writers repeat the magic number in place of the header's size.
    const uint32_t magic = FourCc("DDS ");
    const uint32_t size = U32At(bytes, 4);
    const int64_t height = U32At(bytes, 12);
    const int64_t width = U32At(bytes, 16);
    const int64_t depth = std::max<int64_t>(1, U32At(bytes, 24));
    const bool isCube = (U32At(bytes, 108) & 0x8) != 0 && (U32At(bytes, 112) & 0x200) != 0;
    if (U32At(bytes, 0) != magic || (size != 124 && size != magic) || U32At(bytes, 76) != 32 ||
        isCube || !IsPictureSize(width, height)) {
        return false;
    }

    // The size of a slice follows from the layout; the size in the header is often wrong.
    const bool hasFourCc = (U32At(bytes, 80) & fourCcGiven) != 0;
    const uint32_t fourCc = U32At(bytes, 84);
    const BlockLayout* blocks = hasFourCc ? FindLayout(blockLayouts, fourCc) : nullptr;
    const ChannelLayout* channels = hasFourCc ? FindLayout(channelLayouts, fourCc) : nullptr;
    int64_t sliceBytes = 0;
    if (blocks != nullptr) {
        sliceBytes = (width + 3) / 4 * ((height + 3) / 4) * blocks->blockBytes;
    } else if (channels != nullptr) {
        sliceBytes = width * height * channels->channels * channels->channelBytes;
    } else if (!hasFourCc && U32At(bytes, 92) != 0 && U32At(bytes, 88) <= 32) {
        sliceBytes = width * height * (U32At(bytes, 88) / 8);
    }
    const std::span<const uint8_t> stored = BytesFrom(bytes, headersSize);
    ImageBuffer decoded;
    if (sliceBytes == 0 || depth > std::ssize(stored) / sliceBytes ||
        !CreateImage(decoded, width, height)) {
        return false;
    }

    if (blocks != nullptr) {
        DecodeBlocks(stored.data(), *blocks, decoded);
        if (blocks->premultiplied) {
            DivideByAlpha(decoded);
        }
    } else if (channels != nullptr) {
        DecodeChannels(stored.data(), *channels, decoded);
    } else {
        DecodeMasks(stored, bytes, decoded);
    }
    decoded.hasAlpha = true;
    picture = std::move(decoded);
    return true;
}
