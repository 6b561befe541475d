#include "engine/math/vectors.h"

#include <emmintrin.h>
#include <cassert>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "engine/math/unit_length.h"
#include "platform/basics/text_numbers.h"
#include "platform/jobs/inherited_values.h"

constinit thread_local float TINY_EPSILON = 1e-5f;
constinit thread_local float SMALL_EPSILON = 0.001f;
constinit thread_local float COARSE_EPSILON = 0.01f;
constinit thread_local float coplanarToleranceScale = 1;
constinit thread_local float minimumLengthScale = 1;
constinit thread_local Vec3 upAxis = {0, -1, 0};

namespace {

[[maybe_unused]] const bool areInherited =
    InheritInJobs([] { return BytesOfVariable(TINY_EPSILON); }) &&
    InheritInJobs([] { return BytesOfVariable(SMALL_EPSILON); }) &&
    InheritInJobs([] { return BytesOfVariable(COARSE_EPSILON); }) &&
    InheritInJobs([] { return BytesOfVariable(coplanarToleranceScale); }) &&
    InheritInJobs([] { return BytesOfVariable(minimumLengthScale); }) &&
    InheritInJobs([] { return BytesOfVariable(upAxis); });

Vec3 Normalized(Vec3 v) {
    Vec3Normalize(v);
    return v;
}

// The part of the reference direction that is at right angles to d, with unit length.
Vec3 Perpendicular(const Vec3& reference, const Vec3& d) {
    return Normalized(reference - d * Vec3Dot(reference, d));
}

void SetRow(Mat4& m, int row, const Vec3& v) {
    m[row * 4] = v.x;
    m[row * 4 + 1] = v.y;
    m[row * 4 + 2] = v.z;
}

struct OrientedBasis {
    Vec3 along, up, across;
};

OrientedBasis BasisAlong(const Vec3& direction) {
    const Vec3 d = Normalized(direction);
    Vec3 up = upAxis;
    if (std::fabs(Vec3Dot(up, d)) > 0.9999f) {
        up = {upAxis.z, upAxis.x, upAxis.y};
    }
    up = Perpendicular(up, d);
    return {d, up, Normalized(Cross(d, up))};
}

void PostMultiplyBasis(Mat4& m, const Vec3& position, const Vec3& x, const Vec3& y, const Vec3& z) {
    Mat4 basis;
    SetRow(basis, 0, x);
    SetRow(basis, 1, y);
    SetRow(basis, 2, z);
    SetRow(basis, 3, position);
    Mat4PostMultiply(m, basis);
}

} // namespace

void Mat4Identity(Mat4& m) {
    m = Mat4();
}

void Mat4GetTranslation(const Mat4& m, Vec3& out) {
    out = {m[12], m[13], m[14]};
}

void Mat4Translate(Mat4& m, float x, float y, float z) {
    m[12] += x;
    m[13] += y;
    m[14] += z;
}

void Mat4TranslateVec(Mat4& m, const Vec3& v) {
    Mat4Translate(m, v.x, v.y, v.z);
}

Mat4& Mat4RotationPart(const Mat4& m, Mat4& out) {
    out = m;
    out[12] = out[13] = out[14] = 0;
    return out;
}

void Mat4Transpose(Mat4& out, const Mat4& m) {
    assert(&out != &m);
    const Mat4 source = m;
    for (int row = 0; row < 4; row++) {
        for (int column = 0; column < 4; column++) {
            out[row * 4 + column] = source[column * 4 + row];
        }
    }
}

Mat4& Mat4TransposeCopy(const Mat4& m, Mat4& out) {
    Mat4Transpose(out, m);
    return out;
}

void Mat4NegateYZColumns(Mat4& out, const Mat4& m) {
    out = m;
    for (const int i : {1, 2, 5, 6, 9, 10, 13, 14}) {
        out[i] = -out[i];
    }
}

void Vec3Cross(Vec3& out, const Vec3& a, const Vec3& b) {
    out = Cross(a, b);
}

void Vec3Negate(Vec3& v) {
    v = -v;
}

float Vec3NormalizeReturnLength(Vec3& v) {
    const float length = Vec3Length(v);
    if (length > 0) {
        v *= 1 / length;
    }
    return length;
}

void Vec3NormalizeFast(Vec4& plane) {
    const float length = Vec3Length({plane.x, plane.y, plane.z});
    if (length > 0) {
        const float inverse = 1 / length;
        plane = {plane.x * inverse, plane.y * inverse, plane.z * inverse, plane.w * inverse};
    }
}

void Vec2RotateDegrees(Vec2& v, float degrees) {
    const float angle = degrees * degreesToRadians;
    const float c = std::cos(angle);
    const float s = std::sin(angle);
    v = {v.x * c + v.y * s, v.y * c - v.x * s};
}

float PlaneDistance(const Vec4& plane, const Vec3& p) {
    return plane.x * p.x + plane.y * p.y + plane.z * p.z + plane.w;
}

Vec3& TransformPointByMatrix(Vec3& out, const Vec3& p, const Mat4& m) {
    out = Transformed(p, m);
    return out;
}

float FastInverseSqrt(float x) {
    const int32_t bits = 0x5F3759DF - (std::bit_cast<int32_t>(x) >> 1);
    float y = std::bit_cast<float>(bits);
    for (int step = 0; step < 2; step++) {
        y = y * (1.5f - 0.5f * x * y * y);
    }
    return y;
}

// A parabola through the sine's zeros and peaks; odd half turns have the other sign.
float FastSin(float x) {
    constexpr float pi = 3.1415927f;
    constexpr float b = 4 / pi;
    constexpr float c = -4 / (pi * pi);
    const float halfTurns = x / pi;
    const float whole = std::trunc(halfTurns);
    const float r = (halfTurns - whole) * pi;
    const float s = (c * std::fabs(r) + b) * r;
    return std::fmod(whole, 2.0f) != 0 ? -s : s;
}

Mat4& Mat4Multiply(Mat4& out, const Mat4& a, const Mat4& b) {
    assert(&out != &a && &out != &b);
    const __m128 rows[4] = {_mm_loadu_ps(&b.m[0]), _mm_loadu_ps(&b.m[4]), _mm_loadu_ps(&b.m[8]),
                            _mm_loadu_ps(&b.m[12])};
    for (int row = 0; row < 4; row++) {
        const float* r = &a.m[row * 4];
        _mm_storeu_ps(&out.m[row * 4], _mm_set1_ps(r[0]) * rows[0] + _mm_set1_ps(r[1]) * rows[1] +
                                           _mm_set1_ps(r[2]) * rows[2] +
                                           _mm_set1_ps(r[3]) * rows[3]);
    }
    return out;
}

void Mat4PostMultiply(Mat4& m, const Mat4& r) {
    Mat4 product;
    m = Mat4Multiply(product, m, r);
}

void Mat4RotateEulerDegrees(Mat4& m, float x, float y, float z) {
    Mat4RotateEulerRadians(m, x * degreesToRadians, y * degreesToRadians, z * degreesToRadians);
}

void Mat4RotateEulerDegreesVec(Mat4& m, const Vec3& v) {
    Mat4RotateEulerDegrees(m, v.x, v.y, v.z);
}

void Mat4RotateEulerRadians(Mat4& m, float x, float y, float z) {
    const float cx = std::cos(x), sx = std::sin(x);
    const float cy = std::cos(y), sy = std::sin(y);
    const float cz = std::cos(z), sz = std::sin(z);
    Mat4 r;
    SetRow(r, 0, {cz * cy, -sz * cy, sy});
    SetRow(r, 1, {sy * sx * cz + sz * cx, cz * cx - sy * sx * sz, -cy * sx});
    SetRow(r, 2, {sz * sx - sy * cx * cz, sy * cx * sz + cz * sx, cy * cx});
    Mat4PostMultiply(m, r);
}

void Mat4RotateEulerRadiansVec(Mat4& m, const Vec3& v) {
    Mat4RotateEulerRadians(m, v.x, v.y, v.z);
}

void Mat4RotateAxisRadians(Mat4& m, const Vec3& axis, float angle) {
    assert(HasUnitLength(axis));
    const float c = std::cos(angle), s = std::sin(angle), t = 1 - c;
    const auto [x, y, z] = axis;
    Mat4 r;
    SetRow(r, 0, {x * x * t + c, x * y * t + z * s, x * z * t - y * s});
    SetRow(r, 1, {y * x * t - z * s, y * y * t + c, y * z * t + x * s});
    SetRow(r, 2, {z * x * t + y * s, z * y * t - x * s, z * z * t + c});
    Mat4PostMultiply(m, r);
}

void Mat4RotateAxisDegrees(Mat4& m, const Vec3& axis, float degrees) {
    Mat4RotateAxisRadians(m, axis, degrees * degreesToRadians);
}

void Mat4RotateQuat(Mat4& m, const Quat& q) {
    const auto [w, x, y, z] = q;
    Mat4 r;
    SetRow(r, 0, {1 - 2 * y * y - 2 * z * z, 2 * x * y + 2 * w * z, 2 * x * z - 2 * w * y});
    SetRow(r, 1, {2 * x * y - 2 * w * z, 1 - 2 * x * x - 2 * z * z, 2 * y * z + 2 * w * x});
    SetRow(r, 2, {2 * x * z + 2 * w * y, 2 * y * z - 2 * w * x, 1 - 2 * x * x - 2 * y * y});
    Mat4PostMultiply(m, r);
}

Mat4& Mat4FromQuat(const Quat& q, Mat4& out) {
    const Quat rotation = q;
    Mat4Identity(out);
    Mat4RotateQuat(out, rotation);
    return out;
}

void Mat4Scale(Mat4& m, float sx, float sy, float sz) {
    for (int row = 0; row < 4; row++) {
        m[row * 4] *= sx;
        m[row * 4 + 1] *= sy;
        m[row * 4 + 2] *= sz;
    }
}

void Mat4ScaleVec(Mat4& m, const Vec3& v) {
    Mat4Scale(m, v.x, v.y, v.z);
}

void Mat4Reflect(Mat4& m, float a, float b, float c, float d) {
    Mat4Identity(m);
    SetRow(m, 0, {1 - 2 * a * a, -2 * a * b, -2 * a * c});
    SetRow(m, 1, {-2 * a * b, 1 - 2 * b * b, -2 * b * c});
    SetRow(m, 2, {-2 * a * c, -2 * b * c, 1 - 2 * c * c});
    SetRow(m, 3, {-2 * a * d, -2 * b * d, -2 * c * d});
}

float Mat4Determinant3x3(const Mat4& m) {
    return m[0] * m[5] * m[10] + m[1] * m[6] * m[8] + m[2] * m[4] * m[9] - m[2] * m[5] * m[8] -
           m[0] * m[6] * m[9] - m[1] * m[4] * m[10];
}

// Gauss-Jordan elimination with the largest pivot of each column.
void Mat4Inverse(Mat4& out, const Mat4& m) {
    Mat4 work = m;
    Mat4Identity(out);
    for (int i = 0; i < 4; i++) {
        int pivot = i;
        for (int row = i + 1; row < 4; row++) {
            if (std::fabs(work[row * 4 + i]) > std::fabs(work[pivot * 4 + i])) {
                pivot = row;
            }
        }
        if (pivot != i) {
            std::swap_ranges(&work.m[i * 4], &work.m[i * 4] + 4, &work.m[pivot * 4]);
            std::swap_ranges(&out.m[i * 4], &out.m[i * 4] + 4, &out.m[pivot * 4]);
        }
        const float scale = 1 / work[i * 4 + i];
        for (int column = 0; column < 4; column++) {
            work[i * 4 + column] *= scale;
            out[i * 4 + column] *= scale;
        }
        for (int row = 0; row < 4; row++) {
            const float factor = work[row * 4 + i];
            if (row == i) {
                continue;
            }
            for (int column = 0; column < 4; column++) {
                work[row * 4 + column] -= factor * work[i * 4 + column];
                out[row * 4 + column] -= factor * out[i * 4 + column];
            }
        }
    }
}

Mat4& Mat4InverseTo(const Mat4& m, Mat4& out) {
    Mat4Inverse(out, m);
    return out;
}

void Mat4NormalMatrix(Mat4& out, const Mat4& m) {
    const Vec3 x = {m[0], m[1], m[2]}, y = {m[4], m[5], m[6]}, z = {m[8], m[9], m[10]};
    const float inverse = 1 / Mat4Determinant3x3(m);
    Mat4Identity(out);
    SetRow(out, 0, Cross(y, z) * inverse);
    SetRow(out, 1, Cross(z, x) * inverse);
    SetRow(out, 2, Cross(x, y) * inverse);
}

Mat4& Mat4NormalMatrixTo(const Mat4& m, Mat4& out) {
    Mat4NormalMatrix(out, m);
    return out;
}

float Mat4RowLengthSquaredSum(const Mat4& m) {
    float sum = 0;
    for (int i = 0; i < 12; i++) {
        sum += m[i] * m[i];
    }
    return sum;
}

void Mat4AxisScales(const Mat4& m, Vec3& out) {
    out = {Vec3Length({m[0], m[4], m[8]}), Vec3Length({m[1], m[5], m[9]}),
           Vec3Length({m[2], m[6], m[10]})};
}

Mat4& Mat4NormalizeColumns3(const Mat4& m, Mat4& out) {
    Vec3 scales;
    Mat4AxisScales(m, scales);
    out = m;
    for (int row = 0; row < 3; row++) {
        out[row * 4] /= scales.x;
        out[row * 4 + 1] /= scales.y;
        out[row * 4 + 2] /= scales.z;
    }
    return out;
}

void Mat4ToEulerRadians(const Mat4& m, float& x, float& y, float& z) {
    if (std::fabs(m[2]) <= 0.9995f) {
        x = std::atan2(-m[6], m[10]);
        y = std::asin(m[2]);
        z = std::atan2(-m[1], m[0]);
        return;
    }
    // Near a pole x and z turn about nearly one axis: z makes up for what x isn't exactly.
    constexpr float atPole = 1e-4f;
    const float sideways = std::hypot(m[0], m[1]);
    x = sideways < atPole ? 0 : std::atan2(-m[6], m[10]);
    y = std::atan2(m[2], sideways);
    Mat4 soFar, back, rest;
    Mat4RotateEulerRadians(soFar, x, y, 0);
    Mat4Multiply(rest, Mat4TransposeCopy(soFar, back), m);
    z = std::atan2(-rest[1], rest[0]);
}

void Mat4ToEulerDegrees(const Mat4& m, float& x, float& y, float& z) {
    Mat4ToEulerRadians(m, x, y, z);
    x *= radiansToDegrees;
    y *= radiansToDegrees;
    z *= radiansToDegrees;
}

void Mat4OrientXAlong(Mat4& m, const Vec3& position, const Vec3& direction) {
    const OrientedBasis b = BasisAlong(direction);
    PostMultiplyBasis(m, position, b.along, b.up, b.across);
}

void Mat4OrientYAlong(Mat4& m, const Vec3& position, const Vec3& direction) {
    const OrientedBasis b = BasisAlong(direction);
    PostMultiplyBasis(m, position, b.across, b.along, b.up);
}

void Mat4OrientZAlong(Mat4& m, const Vec3& position, const Vec3& direction) {
    const OrientedBasis b = BasisAlong(direction);
    PostMultiplyBasis(m, position, b.up, b.across, b.along);
}

void Mat4LookAlong(Mat4& out, const Vec3& eye, const Vec3& direction, float rollDegrees) {
    const Vec3 d = Normalized(direction);
    const float k = Vec3Dot(upAxis, d);
    Vec3 up;
    if (std::fabs(k) > 1 - TINY_EPSILON) {
        up = {0, 0, k > 0 ? -1.0f : 1.0f};
    } else {
        up = Perpendicular(upAxis, d);
    }
    const Vec3 side = Normalized(Cross(d, up));

    Mat4 move;
    Mat4Translate(move, -eye.x, -eye.y, -eye.z);
    Mat4 turn;
    SetRow(turn, 0, {up.x, side.x, d.x});
    SetRow(turn, 1, {up.y, side.y, d.y});
    SetRow(turn, 2, {up.z, side.z, d.z});
    Mat4Multiply(out, move, turn);
    Mat4RotateEulerDegrees(out, 0, 0, rollDegrees + 90);
}

float Vec3PerpendicularBasis(Vec3& out, const Vec3& direction, int flag) {
    const Vec3 d = Normalized(direction);
    const float k = -d.y;
    Vec3 nearUp;
    if (std::fabs(k) > 1 - TINY_EPSILON) {
        nearUp = {k > 0 ? 1.0f : -1.0f, 0, 0};
    } else {
        nearUp = Perpendicular({0, -1, 0}, d);
    }
    Vec3 across = Cross(d, nearUp);
    const float length = Vec3NormalizeReturnLength(across);
    out = flag == 0 ? nearUp : across;
    return length;
}

// Jacobi rotations: each one clears the largest element beside the diagonal.
void Mat4SymmetricEigenvectors(Mat4& out, const Mat4& m) {
    constexpr int pairs[3][2] = {{0, 1}, {0, 2}, {1, 2}};
    // Smaller elements are rounding errors, and would turn equal axes by any angle.
    constexpr float roundingError = 1e-6f;
    float largestElement = 0;
    for (const int i : {0, 1, 2, 4, 5, 6, 8, 9, 10}) {
        largestElement = std::max(largestElement, std::fabs(m[i]));
    }

    Mat4 a = m;
    Mat4 vectors;
    for (int iteration = 0; iteration < 250; iteration++) {
        int p = 0, q = 0;
        float largest = roundingError * largestElement;
        for (const auto& [row, column] : pairs) {
            const float value = std::fabs(a[row * 4 + column]);
            if (value > largest) {
                largest = value;
                p = row;
                q = column;
            }
        }
        if (p == q) {
            break;
        }

        // Equal diagonal elements need an eighth of a turn, whatever stands between them.
        const float difference = a[q * 4 + q] - a[p * 4 + p];
        const float angle = difference != 0 ? 0.5f * std::atan(2 * a[p * 4 + q] / difference)
                                            : rightAngleRadians / 2;
        Mat4 rotation;
        rotation[p * 4 + p] = rotation[q * 4 + q] = std::cos(angle);
        rotation[p * 4 + q] = std::sin(angle);
        rotation[q * 4 + p] = -rotation[p * 4 + q];
        Mat4 transposed, product;
        Mat4Transpose(transposed, rotation);
        vectors = Mat4Multiply(product, transposed, vectors);
        Mat4Multiply(a, Mat4Multiply(product, transposed, a), rotation);
    }
    out = vectors;
}

void QuatFromAxisAngle(Quat& q, const Vec3& axis, float radians) {
    const Vec3 v = Normalized(axis) * std::sin(radians * 0.5f);
    q = {std::cos(radians * 0.5f), v.x, v.y, v.z};
}

void QuatFromEulerDegrees(Quat& q, float x, float y, float z) {
    constexpr float degreesToNegatedHalfAngle = -0.008726646f;
    const float hx = x * degreesToNegatedHalfAngle;
    const float hy = y * degreesToNegatedHalfAngle;
    const float hz = z * degreesToNegatedHalfAngle;
    const Quat qx = {std::cos(hx), std::sin(hx), 0, 0};
    const Quat qy = {std::cos(hy), 0, std::sin(hy), 0};
    const Quat qz = {std::cos(hz), 0, 0, std::sin(hz)};
    Quat zy;
    QuatMultiply(qz, zy, qy);
    QuatMultiply(zy, q, qx);
}

float QuatFromMatrix(Quat& q, const Mat4& m) {
    constexpr float nearHalfTurn = 1e-3f; // rounding would choose the axis there
    const float trace = m[0] + m[5] + m[10] + 1;
    if (trace > nearHalfTurn) {
        const float s = 2 * std::sqrt(trace);
        q = {s / 4, (m[6] - m[9]) / s, (m[8] - m[2]) / s, (m[1] - m[4]) / s};
    } else if (m[0] > m[5] && m[0] > m[10]) {
        const float s = 2 * std::sqrt(1 + m[0] - m[5] - m[10]);
        q = {(m[6] - m[9]) / s, s / 4, (m[1] + m[4]) / s, (m[2] + m[8]) / s};
    } else if (m[5] > m[10]) {
        const float s = 2 * std::sqrt(1 - m[0] + m[5] - m[10]);
        q = {(m[8] - m[2]) / s, (m[1] + m[4]) / s, s / 4, (m[6] + m[9]) / s};
    } else {
        const float s = 2 * std::sqrt(1 - m[0] - m[5] + m[10]);
        q = {(m[1] - m[4]) / s, (m[2] + m[8]) / s, (m[6] + m[9]) / s, s / 4};
    }
    return QuatNormalize(q);
}

void QuatToEulerDegrees(const Quat& q, float& x, float& y, float& z) {
    const auto [qw, qx, qy, qz] = q;
    const float pitch = 2 * (qw * qy - qx * qz);
    x = std::atan2(2 * (qw * qx + qy * qz), 1 - 2 * (qx * qx + qy * qy)) * radiansToDegrees;
    y = std::asin(std::clamp(pitch, -1.0f, 1.0f)) * radiansToDegrees;
    z = std::atan2(2 * (qx * qy + qw * qz), 1 - 2 * (qy * qy + qz * qz)) * radiansToDegrees;
}

void QuatToAxisAngle(const Quat& q, Vec3& axis, float& radians) {
    radians = 2 * std::acos(std::clamp(q.w, -1.0f, 1.0f));
    const float s = std::sin(radians / 2);
    if (std::fabs(s) > TINY_EPSILON) {
        axis = Normalized(Vec3{q.x, q.y, q.z} * (1 / s));
    } else {
        axis = {1, 0, 0};
        radians = 0;
    }
}

void QuatMultiply(const Quat& a, Quat& out, const Quat& b) {
    assert(&out != &a && &out != &b);
    out = {a.w * b.w - (a.x * b.x + a.y * b.y + a.z * b.z),
           a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
           a.w * b.y + a.y * b.w + a.z * b.x - a.x * b.z,
           a.w * b.z + a.z * b.w + a.x * b.y - a.y * b.x};
}

Quat& QuatConjugate(const Quat& q, Quat& out) {
    out = {q.w, -q.x, -q.y, -q.z};
    return out;
}

Quat& QuatInverse(const Quat& q, Quat& out) {
    const float length = QuatLength(q);
    out = {q.w / length, -q.x / length, -q.y / length, -q.z / length};
    return out;
}

float QuatDot(const Quat& a, const Quat& b) {
    return a.w * b.w + a.x * b.x + a.y * b.y + a.z * b.z;
}

float QuatLength(const Quat& q) {
    return std::sqrt(QuatDot(q, q));
}

float QuatNormalize(Quat& q) {
    const float length = QuatLength(q);
    q = {q.w / length, q.x / length, q.y / length, q.z / length};
    return length;
}

// A quaternion and its negative are one rotation: take the nearer of the two, so that the turn is
// the short way round at an even speed.
float QuatSlerp(Quat& out, const Quat& q0, const Quat& q1, float t) {
    assert(&out != &q0 && &out != &q1);
    const float dot = QuatDot(q0, q1);
    const float cosine = std::fabs(dot);
    float w0 = 1 - t;
    float w1 = t;
    if (cosine < 1) {
        const float angle = std::acos(cosine);
        const float sine = std::sin(angle);
        w0 = std::sin(w0 * angle) / sine;
        w1 = std::sin(w1 * angle) / sine;
    }
    if (dot < 0) {
        w1 = -w1;
    }
    out = {w0 * q0.w + w1 * q1.w, w0 * q0.x + w1 * q1.x, w0 * q0.y + w1 * q1.y,
           w0 * q0.z + w1 * q1.z};
    return QuatNormalize(out);
}

void QuatPairMatrix(Mat4& out, const Quat& q1, const Quat& q2) {
    const float dot = QuatDot(q1, q2);
    const float a[4] = {q1.w, q1.x, q1.y, q1.z};
    const float b[4] = {q2.w, q2.x, q2.y, q2.z};
    for (int i = 0; i < 4; i++) {
        for (int j = 0; j < 4; j++) {
            out[i * 4 + j] = (i == j ? dot : 0) - b[i] * a[j];
        }
    }
}

std::string FormatVec3Debug(const Vec3& v) {
    return "xyz: " + FormatVec3Plain(v);
}

std::string FormatVec3Plain(const Vec3& v) {
    return FormatFixed(v.x, 5) + " " + FormatFixed(v.y, 5) + " " + FormatFixed(v.z, 5);
}

std::string FormatVec4Debug(const Vec4& v) {
    return FormatVec3Plain({v.x, v.y, v.z}) + " " + FormatFixed(v.w, 5);
}

std::string FormatQuatDebug(const Quat& q) {
    return "s:" + FormatFixed(q.w, 5) + " n:" + FormatVec3Plain({q.x, q.y, q.z});
}
