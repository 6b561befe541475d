#pragma once

// What was pushed by the wheel or a drag goes on by itself, more and more slowly.

#include <cmath>

// How far it goes in this time, in sixtieths of a second. In each of them its speed falls to this
// part of itself; 0: it rests.
inline float Glide(float& speed, float keptPart, float frames) {
    constexpr float slowest = 0.1f; // pixels
    const float kept = std::pow(keptPart, frames);
    const float way = speed * (1 - kept) / (1 - keptPart);
    speed *= std::abs(speed * kept) < slowest ? 0 : kept;
    return way;
}
