#include "engine/image/png_filters.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

int PaethGuess(int left, int above, int aboveLeft) {
    const int toLeft = std::abs(above - aboveLeft);
    const int toAbove = std::abs(left - aboveLeft);
    const int toAboveLeft = std::abs(left + above - 2 * aboveLeft);
    if (toLeft <= toAbove && toLeft <= toAboveLeft) {
        return left;
    }
    return toAbove <= toAboveLeft ? above : aboveLeft;
}

// ---- Four channels at a time, each in 16 bits. Every x86-64 processor has these instructions.

__m128i Widen(uint32_t pixel) {
    return _mm_unpacklo_epi8(_mm_cvtsi32_si128(static_cast<int>(pixel)), _mm_setzero_si128());
}

__m128i AddBytes(__m128i a, __m128i b) {
    return _mm_and_si128(_mm_add_epi16(a, b), _mm_set1_epi16(255));
}

__m128i Choose(__m128i mask, __m128i yes, __m128i no) {
    return _mm_or_si128(_mm_and_si128(mask, yes), _mm_andnot_si128(mask, no));
}

// Chooses as PaethGuess does, in half the steps that wait for the pixel to the left.
__m128i WidePaethGuess(__m128i left, __m128i above, __m128i aboveLeft) {
    const __m128i twice = _mm_add_epi16(aboveLeft, aboveLeft);
    const __m128i limit =
        _mm_sub_epi16(_mm_sub_epi16(_mm_add_epi16(twice, aboveLeft), above), left);
    const __m128i low = _mm_min_epi16(left, above);
    const __m128i high = _mm_max_epi16(left, above);
    return Choose(_mm_cmpgt_epi16(limit, low), Choose(_mm_cmpgt_epi16(high, limit), aboveLeft, low),
                  high);
}

// Restores a row of pixels with the guess from its neighbours. The fourth channel of RGB pixels
// holds whatever follows, and is replaced in the end.
template <int channels, typename Guess>
void RestorePixels(const uint8_t* filtered, const uint8_t* above, std::span<uint8_t> row,
                   uint8_t alpha, Guess guess) {
    const uint32_t alphaBits = static_cast<uint32_t>(alpha) << 24;
    __m128i left = _mm_setzero_si128();
    __m128i aboveLeft = _mm_setzero_si128();
    for (size_t i = 0; i < row.size(); i += 4) {
        uint32_t pixel;
        uint32_t abovePixel;
        std::memcpy(&pixel, filtered, 4);
        std::memcpy(&abovePixel, above + i, 4);
        filtered += channels;
        const __m128i wideAbove = Widen(abovePixel);
        left = AddBytes(Widen(pixel), guess(left, wideAbove, aboveLeft));
        aboveLeft = wideAbove;
        pixel = static_cast<uint32_t>(_mm_cvtsi128_si32(_mm_packus_epi16(left, left)));
        if (channels == 3) {
            pixel = (pixel & 0xffffff) | alphaBits;
        }
        std::memcpy(&row[i], &pixel, 4);
    }
}

template <int channels>
void RestoreRow(PngFilter filter, const uint8_t* filtered, const uint8_t* above,
                std::span<uint8_t> row, uint8_t alpha) {
    using Wide = __m128i;
    switch (filter) {
        case PngFilter::None:
            RestorePixels<channels>(filtered, above, row, alpha,
                                    [](Wide, Wide, Wide) { return _mm_setzero_si128(); });
            break;
        case PngFilter::Sub:
            RestorePixels<channels>(filtered, above, row, alpha,
                                    [](Wide left, Wide, Wide) { return left; });
            break;
        case PngFilter::Up:
            RestorePixels<channels>(filtered, above, row, alpha,
                                    [](Wide, Wide up, Wide) { return up; });
            break;
        case PngFilter::Average:
            RestorePixels<channels>(filtered, above, row, alpha, [](Wide left, Wide up, Wide) {
                return _mm_srli_epi16(_mm_add_epi16(left, up), 1);
            });
            break;
        default:
            RestorePixels<channels>(filtered, above, row, alpha, WidePaethGuess);
    }
}

} // namespace

void UndoPngFilter(PngFilter filter, std::span<uint8_t> row, const uint8_t* above, int pixelBytes) {
    const auto restore = [&](auto guess) {
        const size_t left = pixelBytes;
        for (size_t i = 0; i < std::min(left, row.size()); i++) {
            row[i] = static_cast<uint8_t>(row[i] + guess(0, above[i], 0));
        }
        for (size_t i = left; i < row.size(); i++) {
            row[i] = static_cast<uint8_t>(row[i] + guess(row[i - left], above[i], above[i - left]));
        }
    };
    switch (filter) {
        case PngFilter::None:
            break;
        case PngFilter::Sub:
            restore([](int left, int, int) { return left; });
            break;
        case PngFilter::Up:
            restore([](int, int up, int) { return up; });
            break;
        case PngFilter::Average:
            restore([](int left, int up, int) { return (left + up) / 2; });
            break;
        default:
            restore(PaethGuess);
    }
}

void UndoPngFilterToRgba(PngFilter filter, const uint8_t* filtered, int channels,
                         const uint8_t* above, std::span<uint8_t> row, uint8_t alpha) {
    if (channels == 3) {
        RestoreRow<3>(filter, filtered, above, row, alpha);
    } else {
        RestoreRow<4>(filter, filtered, above, row, alpha);
    }
}
