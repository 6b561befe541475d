#pragma once

// Colour channels that lie anywhere in a pixel's number, named by a mask.

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

struct ChannelMask {
    uint32_t mask = 0;
    int shift = 0;                        // to the lowest of the channel's upper eight bits
    int bitCount = 0;                     // of them, 0 to 8
    std::array<uint8_t, 256> levels = {}; // the byte for each value of these bits
};

// The levels run evenly from 0 to 255. Without a mask the byte is always 255.
inline ChannelMask MakeChannelMask(uint32_t mask) {
    ChannelMask channel;
    const int lowest = mask == 0 ? 0 : std::countr_zero(mask);
    const int width = std::countr_one(mask >> lowest);
    channel.mask = mask;
    channel.shift = lowest + std::max(0, width - 8);
    channel.bitCount = std::min(width, 8);
    const int highest = (1 << channel.bitCount) - 1;
    channel.levels[0] = mask == 0 ? 255 : 0;
    for (int value = 1; value <= highest; value++) {
        channel.levels[value] = static_cast<uint8_t>(value * 255 / highest);
    }
    return channel;
}

inline uint8_t MaskedByte(uint32_t pixel, const ChannelMask& channel) {
    return channel.levels[(pixel & channel.mask) >> channel.shift & 255];
}
