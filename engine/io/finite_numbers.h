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

// Stored as w, x, y, z. One that is damaged doesn't turn.
inline Quat ReadFiniteQuatFromW(MemoryReadStream& stream) {
    Quat q;
    for (float* value : {&q.w, &q.x, &q.y, &q.z}) {
        *value = ReadFloat(stream);
    }
    return std::isfinite(q.w + q.x + q.y + q.z) ? q : Quat();
}
