#include "engine/math/float4.h"

namespace {

Float4 Signs(Float4 x) {
    return _mm_and_ps(x, Splat(-0.0f));
}

// a0 + a1 * x + a2 * x^2 ...
template <typename... Coefficients>
Float4 Polynomial(Float4 x, float a0, Coefficients... others) {
    if constexpr (sizeof...(others) == 0) {
        return Splat(a0);
    } else {
        return Splat(a0) + x * Polynomial(x, others...);
    }
}

// Within a quarter turn either way; the error stays below 1e-7.
Float4 SineOfSmall(Float4 degrees) {
    const Float4 x = degrees * Splat(degreesToRadians);
    const Float4 x2 = x * x;
    return x * Polynomial(x2, 1, -0.16666666f, 0.0083332576f, -0.00019823419f, 2.6347390e-6f);
}

// In degrees, of a cosine from 0 to 1; Abramowitz and Stegun, 4.4.46.
Float4 ArcCosineDegrees(Float4 x) {
    return _mm_sqrt_ps(Splat(1) - x) * Splat(radiansToDegrees) *
           Polynomial(x, 1.5707963050f, -0.2145988016f, 0.0889789874f, -0.0501743046f,
                      0.0308918810f, -0.0170881256f, 0.0066700901f, -0.0012624911f);
}

// Takes whole half turns off, which leaves -90 to 90. Returns the sign that they give.
Float4 TakeHalfTurns(Float4& degrees) {
    const __m128i halfTurns = _mm_cvtps_epi32(degrees * Splat(1.0f / 180));
    degrees = degrees - _mm_cvtepi32_ps(halfTurns) * Splat(180);
    return _mm_castsi128_ps(_mm_slli_epi32(halfTurns, 31));
}

Float4 SineDegrees(Float4 degrees) {
    const Float4 sign = TakeHalfTurns(degrees);
    return _mm_xor_ps(SineOfSmall(degrees), sign);
}

bool AreAtRest(const Quat4& q) {
    const Float4 others = _mm_or_ps(_mm_or_ps(q.x, q.y), q.z);
    return _mm_movemask_ps(
               _mm_and_ps(_mm_cmpeq_ps(q.w, Splat(1)), _mm_cmpeq_ps(others, Splat(0)))) == 15;
}

} // namespace

void SinCosDegrees(Float4 degrees, Float4& sine, Float4& cosine) {
    const Float4 sign = TakeHalfTurns(degrees);
    sine = _mm_xor_ps(SineOfSmall(degrees), sign);
    cosine = _mm_xor_ps(SineOfSmall(Splat(90) - _mm_xor_ps(degrees, Signs(degrees))), sign);
}

Quat4 Slerp(const Quat4& q0, const Quat4& q1, float t) {
    if (AreAtRest(q0) && AreAtRest(q1)) { // as those of bones that only Euler angles turn
        return q0;
    }
    const Float4 dot = q0.w * q1.w + q0.x * q1.x + q0.y * q1.y + q0.z * q1.z;
    const Float4 cosine = _mm_xor_ps(dot, Signs(dot));
    Float4 w0 = Splat(1 - t);
    Float4 w1 = Splat(t);
    // The weights are off by a common factor: the length is mended below.
    if (_mm_movemask_ps(_mm_cmplt_ps(cosine, Splat(1))) != 0) {
        const Float4 smallest = Splat(0.1f); // below it the sines are as good as the angles
        const Float4 angle = _mm_max_ps(ArcCosineDegrees(_mm_min_ps(cosine, Splat(1))), smallest);
        w0 = SineDegrees(w0 * angle);
        w1 = SineDegrees(w1 * angle);
    }
    w1 = _mm_xor_ps(w1, Signs(dot)); // the shorter way round
    const Quat4 q = {w0 * q0.w + w1 * q1.w, w0 * q0.x + w1 * q1.x, w0 * q0.y + w1 * q1.y,
                     w0 * q0.z + w1 * q1.z};
    const Float4 inverse = Splat(1) / _mm_sqrt_ps(q.w * q.w + q.x * q.x + q.y * q.y + q.z * q.z);
    return {q.w * inverse, q.x * inverse, q.y * inverse, q.z * inverse};
}
