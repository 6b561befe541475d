#include "engine/sound/voice.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/sound/song.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace {

// The share of the next value is taken from the highest bits of a position's fraction: as many as a
// float holds.
constexpr int shareBits = 24;
constexpr float shareUnit = 1.0f / (1 << shareBits);

void AddHalf(int16_t& sum, int value) {
    sum = static_cast<int16_t>(std::clamp(sum + (value >> 1), -INT16_MAX, +INT16_MAX));
}

#ifdef __SSE2__

// The value at the position in the low half, the next one in the high half.
__m128i LoadPair(const int16_t* values, uint64_t position) {
    int32_t pair;
    std::memcpy(&pair, values + (position >> samplePositionBits), sizeof(pair));
    return _mm_cvtsi32_si128(pair);
}

// Mixes four frames at a time, and returns how many samples that made.
size_t MixFours(VoiceRun& run, const Voice& voice, std::span<int16_t> frames) {
    const __m128 gain = _mm_set1_ps(voice.gain);
    const __m128 leftShare = _mm_set1_ps(voice.leftShare);
    const auto [values, start, step] = run;
    const auto fraction = [](uint64_t position) { return static_cast<int32_t>(position); };
    const __m128i fractionStep = _mm_set1_epi32(fraction(4 * step));
    __m128i fractions = _mm_setr_epi32(fraction(start), fraction(start + step),
                                       fraction(start + 2 * step), fraction(start + 3 * step));
    uint64_t position = start;
    size_t i = 0;
    for (; i + 8 <= frames.size(); i += 8, position += 4 * step) {
        const __m128i pairs = _mm_unpacklo_epi64(
            _mm_unpacklo_epi32(LoadPair(values, position), LoadPair(values, position + step)),
            _mm_unpacklo_epi32(LoadPair(values, position + 2 * step),
                               LoadPair(values, position + 3 * step)));
        const __m128 first = _mm_cvtepi32_ps(_mm_srai_epi32(_mm_slli_epi32(pairs, 16), 16));
        const __m128 second = _mm_cvtepi32_ps(_mm_srai_epi32(pairs, 16));
        const __m128 share = _mm_cvtepi32_ps(_mm_srli_epi32(fractions, 32 - shareBits)) * shareUnit;
        fractions = _mm_add_epi32(fractions, fractionStep);

        const __m128i value = _mm_cvttps_epi32((first + (second - first) * share) * gain);
        const __m128i left = _mm_cvttps_epi32(_mm_cvtepi32_ps(value) * leftShare);
        const __m128i right = _mm_sub_epi32(value, left);
        const __m128i both =
            _mm_packs_epi32(_mm_unpacklo_epi32(left, right), _mm_unpackhi_epi32(left, right));
        auto* target = reinterpret_cast<__m128i*>(&frames[i]);
        const __m128i sums = _mm_adds_epi16(_mm_loadu_si128(target), _mm_srai_epi16(both, 1));
        _mm_storeu_si128(target, _mm_max_epi16(sums, _mm_set1_epi16(-INT16_MAX)));
    }
    run.position = position;
    return i;
}

#endif

} // namespace

void MixVoiceRunPlain(VoiceRun run, const Voice& voice, std::span<int16_t> frames) {
    for (size_t i = 0; i < frames.size(); i += 2, run.position += run.step) {
        const int16_t* pair = run.values + (run.position >> samplePositionBits);
        const float first = pair[0];
        const float second = pair[1];
        const float share =
            static_cast<float>(static_cast<uint32_t>(run.position) >> (32 - shareBits)) * shareUnit;
        const int value = static_cast<int>((first + (second - first) * share) * voice.gain);
        const int left = static_cast<int>(static_cast<float>(value) * voice.leftShare);
        AddHalf(frames[i], left);
        AddHalf(frames[i + 1], value - left);
    }
}

void MixVoiceRun(VoiceRun run, const Voice& voice, std::span<int16_t> frames) {
#ifdef __SSE2__
    frames = frames.subspan(MixFours(run, voice, frames));
#endif
    MixVoiceRunPlain(run, voice, frames);
}

bool MixVoice(const SampleWave& wave, const Voice& voice, float step, uint64_t& position,
              std::span<int16_t> frames) {
    const uint64_t end = static_cast<uint64_t>(wave.length) << samplePositionBits;
    const uint64_t loopLength = static_cast<uint64_t>(wave.loopLength) << samplePositionBits;
    const auto fixedStep =
        std::max<uint64_t>(static_cast<uint64_t>(std::ldexp(step, samplePositionBits)), 1);
    while (!frames.empty()) {
        if (position >= end) {
            if (loopLength == 0) {
                return false;
            }
            position = end - loopLength + (position - end) % loopLength;
        }
        const size_t count = std::min(frames.size() / 2, (end - position - 1) / fixedStep + 1);
        if (voice.gain > 0) {
            MixVoiceRun({wave.data.data(), position, fixedStep}, voice, frames.first(2 * count));
        }
        position += count * fixedStep;
        frames = frames.subspan(2 * count);
    }
    return true;
}
