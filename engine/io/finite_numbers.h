#pragma once

// For records that may be damaged: 0 in the place of what is no finite number.

#include <cmath>

#include "engine/io/memory_stream.h"

inline float ReadFinite(MemoryReadStream& stream) {
    const float value = ReadFloat(stream);
    return std::isfinite(value) ? value : 0;
}

inline Vec2 ReadFiniteVec2(MemoryReadStream& stream) {
    const float x = ReadFinite(stream);
    return {x, ReadFinite(stream)};
}

inline Vec3 ReadFiniteVec3(MemoryReadStream& stream) {
    const Vec2 xy = ReadFiniteVec2(stream);
    return {xy.x, xy.y, ReadFinite(stream)};
}
