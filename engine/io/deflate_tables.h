#pragma once

// Tables of the deflate format (RFC 1951).

#include <array>
#include <cstdint>

constexpr int deflateLiteralCount = 286; // symbols: bytes, the end of a block and match lengths
constexpr int deflateDistanceCount = 30;
constexpr int deflateEndOfBlock = 256;
constexpr int deflateFirstLength = 257;
constexpr int deflateLongestCode = 15;

// Code lengths of blocks that bring no codes of their own.
constexpr uint8_t DeflateFixedLength(int symbol) {
    return symbol < 144 ? 8 : symbol < 256 ? 9 : symbol < 280 ? 7 : 8;
}
constexpr uint8_t deflateFixedDistanceLength = 5;

// Values that share a symbol; extra bits tell them apart.
struct DeflateRange {
    uint16_t base;
    uint8_t extraBits;
};

// Match lengths 3 to 258, from symbol 257 on.
constexpr std::array<DeflateRange, 29> deflateLengths = {
    {{3, 0},  {4, 0},  {5, 0},  {6, 0},   {7, 0},   {8, 0},   {9, 0},   {10, 0},  {11, 1}, {13, 1},
     {15, 1}, {17, 1}, {19, 2}, {23, 2},  {27, 2},  {31, 2},  {35, 3},  {43, 3},  {51, 3}, {59, 3},
     {67, 4}, {83, 4}, {99, 4}, {115, 4}, {131, 5}, {163, 5}, {195, 5}, {227, 5}, {258, 0}}};

// Match distances 1 to 32768.
constexpr std::array<DeflateRange, deflateDistanceCount> deflateDistances = {
    {{1, 0},     {2, 0},     {3, 0},     {4, 0},      {5, 1},      {7, 1},
     {9, 2},     {13, 2},    {17, 3},    {25, 3},     {33, 4},     {49, 4},
     {65, 5},    {97, 5},    {129, 6},   {193, 6},    {257, 7},    {385, 7},
     {513, 8},   {769, 8},   {1025, 9},  {1537, 9},   {2049, 10},  {3073, 10},
     {4097, 11}, {6145, 11}, {8193, 12}, {12289, 12}, {16385, 13}, {24577, 13}}};

// In this order a block's header lists the code lengths of the code that it is written in.
constexpr std::array<uint8_t, 19> deflateHeaderOrder = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                                        11, 4,  12, 3, 13, 2, 14, 1, 15};

// The number of the last range that starts at or below the value.
template <size_t count>
constexpr uint8_t FindDeflateRange(const std::array<DeflateRange, count>& ranges, int value) {
    uint8_t number = 0;
    while (number + 1u < count && ranges[number + 1].base <= value) {
        number++;
    }
    return number;
}

constexpr auto deflateLengthNumbers = [] {
    std::array<uint8_t, 259> numbers = {};
    for (int length = 3; length <= 258; length++) {
        numbers[length] = FindDeflateRange(deflateLengths, length);
    }
    return numbers;
}();

// Distances up to 256 one by one, then in steps of 128, within which they share a range.
constexpr auto deflateDistanceNumbers = [] {
    std::array<uint8_t, 512> numbers = {};
    for (int i = 0; i < 256; i++) {
        numbers[i] = FindDeflateRange(deflateDistances, i + 1);
        numbers[256 + i] = FindDeflateRange(deflateDistances, i * 128 + 1);
    }
    return numbers;
}();

// The number of a match length in deflateLengths.
constexpr int DeflateLengthNumber(int length) {
    return deflateLengthNumbers[length];
}

// The number of a match distance in deflateDistances.
constexpr int DeflateDistanceNumber(int distance) {
    return deflateDistanceNumbers[distance <= 256 ? distance - 1 : 256 + (distance - 1) / 128];
}
