#pragma once

// Four numbers at once, for inner loops. Results agree with those of vectors.h to six digits.

#include <emmintrin.h>

#include "engine/math/vectors.h"

using Float4 = __m128; // with + - * /

inline Float4 Splat(float value) {
    return _mm_set1_ps(value);
}

void SinCosDegrees(Float4 degrees, Float4& sine, Float4& cosine);

// Four quaternions: the w of all of them, their x and so on.
struct Quat4 {
    Float4 w, x, y, z;
};

inline Quat4 LoadQuats(const Quat& a, const Quat& b, const Quat& c, const Quat& d) {
    Quat4 q = {_mm_loadu_ps(&a.w), _mm_loadu_ps(&b.w), _mm_loadu_ps(&c.w), _mm_loadu_ps(&d.w)};
    _MM_TRANSPOSE4_PS(q.w, q.x, q.y, q.z);
    return q;
}
inline void StoreQuats(Quat4 q, Quat& a, Quat& b, Quat& c, Quat& d) {
    _MM_TRANSPOSE4_PS(q.w, q.x, q.y, q.z);
    _mm_storeu_ps(&a.w, q.w);
    _mm_storeu_ps(&b.w, q.x);
    _mm_storeu_ps(&c.w, q.y);
    _mm_storeu_ps(&d.w, q.z);
}

// As QuatSlerp.
Quat4 Slerp(const Quat4& q0, const Quat4& q1, float t);
