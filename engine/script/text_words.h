#pragma once

// Texts of scripts, several bytes at a time. Most are so short that calls of the C library would
// take much of the time.

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "engine/script/values.h"

static_assert(std::endian::native == std::endian::little);

// The first bytes, at most eight, with zeros behind them.
inline uint64_t LoadTextWord(const char* bytes, size_t count) {
    uint64_t word = 0;
    if (count >= 8) {
        std::memcpy(&word, bytes, 8);
    } else if (count >= 4) {
        uint32_t first = 0, last = 0; // they may overlap
        std::memcpy(&first, bytes, 4);
        std::memcpy(&last, bytes + count - 4, 4);
        word = first | uint64_t{last} << (8 * (count - 4));
    } else {
        for (size_t i = 0; i < count; i++) {
            word |= uint64_t{static_cast<unsigned char>(bytes[i])} << (8 * i);
        }
    }
    return word;
}

// The lowest bit that is set is the highest one of the first zero byte. 0: there is none.
inline uint64_t FindZeroByte(uint64_t word) {
    return (word - 0x0101010101010101) & ~word & 0x8080808080808080;
}

// A bit for each of the 16 bytes that is zero, or not the same in both texts.
inline uint32_t FindTextEnds(const char* a, const char* b) {
    const __m128i bytesA = _mm_loadu_si128(reinterpret_cast<const __m128i*>(a)),
                  bytesB = _mm_loadu_si128(reinterpret_cast<const __m128i*>(b));
    const __m128i same = _mm_min_epu8(_mm_cmpeq_epi8(bytesA, bytesB), bytesA);
    return static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(same, _mm_setzero_si128())));
}

// The text up to its first zero byte.
inline std::string_view ViewText(ScriptText text) {
    constexpr size_t longText = 128; // the C library is quicker with these
    const auto size = static_cast<size_t>(text.size);
    size_t length = 0;
    const size_t readable = text.isPadded ? PaddedTextSize(text.size) : size;
    for (; length + 16 <= readable && length < longText; length += 16) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data + length));
        const auto ends =
            static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128())));
        if (ends != 0) {
            return {text.data, length + static_cast<size_t>(std::countr_zero(ends))};
        }
    }
    if (length == longText) {
        return {text.data, length + strnlen(text.data + length, size - length)};
    }
    for (; length < size; length += 8) {
        const uint64_t zero = FindZeroByte(LoadTextWord(text.data + length, size - length));
        if (zero != 0) {
            length += static_cast<size_t>(std::countr_zero(zero)) / 8;
            break;
        }
    }
    return {text.data, std::min(length, size)};
}

// Whether the texts are the same up to their first zero bytes.
inline bool EqualTexts(ScriptText a, ScriptText b) {
    const auto sizeA = static_cast<size_t>(a.size), sizeB = static_cast<size_t>(b.size);
    size_t i = 0;
    for (; i + 16 <= std::min(sizeA, sizeB); i += 16) {
        const uint32_t ends = FindTextEnds(a.data + i, b.data + i);
        if (ends != 0) {
            i += static_cast<size_t>(std::countr_zero(ends));
            return a.data[i] == b.data[i];
        }
    }
    for (;; i += 8) {
        const uint64_t wordA = i < sizeA ? LoadTextWord(a.data + i, sizeA - i) : 0;
        const uint64_t wordB = i < sizeB ? LoadTextWord(b.data + i, sizeB - i) : 0;
        const uint64_t zero = FindZeroByte(wordA), difference = wordA ^ wordB;
        if (difference != 0) {
            return zero != 0 && std::countr_zero(zero) < std::countr_zero(difference);
        }
        if (zero != 0) {
            return true;
        }
    }
}

// Copies the text and ends it with a zero. There is room for both; they may overlap.
inline void CopyText(char* target, std::string_view text) {
    const size_t length = text.size();
    if (length >= 8 && length <= 16) {
        const uint64_t first = LoadTextWord(text.data(), 8),
                       last = LoadTextWord(text.data() + length - 8, 8);
        std::memcpy(target, &first, 8);
        std::memcpy(target + length - 8, &last, 8);
    } else if (length >= 4 && length < 8) {
        uint32_t first = 0, last = 0;
        std::memcpy(&first, text.data(), 4);
        std::memcpy(&last, text.data() + length - 4, 4);
        std::memcpy(target, &first, 4);
        std::memcpy(target + length - 4, &last, 4);
    } else if (length >= 1 && length < 4) {
        const char first = text[0], middle = text[length / 2], last = text[length - 1];
        target[0] = first;
        target[length / 2] = middle;
        target[length - 1] = last;
    } else if (length > 16) {
        std::char_traits<char>::move(target, text.data(), length);
    }
    target[length] = 0;
}

// Writes the bytes, then zeros. The room is larger and a multiple of 16. Their end is stored in one
// piece, so that the processor can hand it on to the next read.
inline void FillText(char* target, size_t room, std::string_view bytes) {
    for (; bytes.size() >= 16; bytes.remove_prefix(16), target += 16, room -= 16) {
        std::memcpy(target, bytes.data(), 16);
    }
    const uint64_t low = LoadTextWord(bytes.data(), bytes.size()),
                   high = bytes.size() > 8 ? LoadTextWord(&bytes[8], bytes.size() - 8) : 0;
    _mm_storeu_si128(reinterpret_cast<__m128i*>(target),
                     _mm_set_epi64x(static_cast<int64_t>(high), static_cast<int64_t>(low)));
    if (room > 16) {
        std::memset(target + 16, 0, room - 16);
    }
}
