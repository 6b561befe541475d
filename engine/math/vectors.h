#pragma once

// Vectors, quaternions and matrices in 32-bit floats, and the tolerances that geometry compares
// with.
//
// Points are row vectors: p' = p * M, with the translation in the last row. Every rotate, scale and
// orient operation multiplies on the right, so it acts after what the matrix already does. Euler
// angles are degrees unless a name says radians; their rotation is Rx * Ry * Rz. Up is -y.

#include <cmath>
#include <string>

struct Vec2 {
    float x = 0, y = 0;
    bool operator==(const Vec2&) const = default;
};

struct Vec3 {
    float x = 0, y = 0, z = 0;
    bool operator==(const Vec3&) const = default;
};

// Also a plane: a, b, c, d with the signed distance ax + by + cz + d.
struct Vec4 {
    float x = 0, y = 0, z = 0, w = 0;
    bool operator==(const Vec4&) const = default;
};

struct Quat {
    float w = 1, x = 0, y = 0, z = 0;
    bool operator==(const Quat&) const = default;
};

// Element (row, column) stands at row * 4 + column.
struct Mat4 {
    float m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    float& operator[](int i) { return m[i]; }
    float operator[](int i) const { return m[i]; }
    bool operator==(const Mat4&) const = default;
};

constexpr float degreesToRadians = 0.017453292f;
constexpr float radiansToDegrees = 57.295776f;
constexpr float rightAngleRadians = 1.5707964f;

// Tolerances of all geometry. A scene's high-precision setting changes them; an operation that sets
// them for its own use puts the previous value back (ScopedValue). Each thread has its own, and
// jobs and parallel loops begin with those of the thread that starts them.
extern constinit thread_local float TINY_EPSILON;   // 1e-5
extern constinit thread_local float SMALL_EPSILON;  // 0.001
extern constinit thread_local float COARSE_EPSILON; // 0.01
// Factors of TINY_EPSILON: in floods over coplanar faces, and when contours are simplified.
extern constinit thread_local float coplanarToleranceScale;
extern constinit thread_local float minimumLengthScale;

// The up direction of the orientation builders: (0, -1, 0) unless an operation sets another. Kept
// like the tolerances.
extern constinit thread_local Vec3 upAxis;

// Sets a variable until the end of the block.
template <typename T>
class ScopedValue {
public:
    ScopedValue(T& variable, T value) : variable(variable), previous(variable) { variable = value; }
    ~ScopedValue() { variable = previous; }
    ScopedValue(const ScopedValue&) = delete;
    ScopedValue& operator=(const ScopedValue&) = delete;

private:
    T& variable;
    T previous;
};

inline Vec2 operator+(Vec2 a, Vec2 b) {
    return {a.x + b.x, a.y + b.y};
}
inline Vec2 operator-(Vec2 a, Vec2 b) {
    return {a.x - b.x, a.y - b.y};
}
inline Vec2 operator*(Vec2 v, float s) {
    return {v.x * s, v.y * s};
}
inline Vec2& operator+=(Vec2& a, Vec2 b) {
    return a = a + b;
}
inline Vec2& operator-=(Vec2& a, Vec2 b) {
    return a = a - b;
}
inline Vec3 operator+(const Vec3& a, const Vec3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline Vec3 operator-(const Vec3& a, const Vec3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline Vec3 operator-(const Vec3& v) {
    return {-v.x, -v.y, -v.z};
}
inline Vec3 operator*(const Vec3& v, float s) {
    return {v.x * s, v.y * s, v.z * s};
}
inline Vec3& operator+=(Vec3& a, const Vec3& b) {
    return a = a + b;
}
inline Vec3& operator-=(Vec3& a, const Vec3& b) {
    return a = a - b;
}
inline Vec3& operator*=(Vec3& v, float s) {
    return v = v * s;
}

// ---- Making and reading

void Mat4Identity(Mat4& m);
void Mat4GetTranslation(const Mat4& m, Vec3& out);
void Mat4Translate(Mat4& m, float x, float y, float z);
void Mat4TranslateVec(Mat4& m, const Vec3& v);
Mat4& Mat4RotationPart(const Mat4& m, Mat4& out); // without its translation
void Mat4Transpose(Mat4& out, const Mat4& m);
Mat4& Mat4TransposeCopy(const Mat4& m, Mat4& out);
void Mat4NegateYZColumns(Mat4& out, const Mat4& m);

// ---- Vectors

inline float Vec3Dot(const Vec3& a, const Vec3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

inline Vec3 Cross(const Vec3& a, const Vec3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

inline float Vec3LengthSquared(const Vec3& v) {
    return Vec3Dot(v, v);
}

inline float Vec3Length(const Vec3& v) {
    return std::sqrt(Vec3LengthSquared(v));
}

inline float Vec2Dot(const Vec2& a, const Vec2& b) {
    return a.x * b.x + a.y * b.y;
}

inline float Vec2Length(const Vec2& v) {
    return std::sqrt(Vec2Dot(v, v));
}

void Vec3Cross(Vec3& out, const Vec3& a, const Vec3& b);
void Vec3Negate(Vec3& v);

// These leave a vector of length 0 as it is.
inline float Vec3Normalize(Vec3& v) { // returns 1 / length, or 0
    const float length = Vec3Length(v);
    if (!(length > 0)) {
        return 0;
    }
    const float inverse = 1 / length;
    v *= inverse;
    return inverse;
}
inline float Vec2Normalize(Vec2& v) { // likewise
    const float length = Vec2Length(v);
    if (!(length > 0)) {
        return 0;
    }
    const float inverse = 1 / length;
    v = v * inverse;
    return inverse;
}
float Vec3NormalizeReturnLength(Vec3& v); // returns the length
void Vec3NormalizeFast(Vec4& plane);      // all four numbers, by the length of the normal
void Vec2RotateDegrees(Vec2& v, float degrees);
float PlaneDistance(const Vec4& plane, const Vec3& p);

// p * m, for points; for directions m has no translation.
inline Vec3 Transformed(const Vec3& p, const Mat4& m) {
    return {p.x * m[0] + p.y * m[4] + p.z * m[8] + m[12],
            p.x * m[1] + p.y * m[5] + p.z * m[9] + m[13],
            p.x * m[2] + p.y * m[6] + p.z * m[10] + m[14]};
}
inline Vec3 TranslationOf(const Mat4& m) {
    return {m[12], m[13], m[14]};
}
Vec3& TransformPointByMatrix(Vec3& out, const Vec3& p, const Mat4& m);

// Quick approximations for inner loops; scripts use the sine.
float FastInverseSqrt(float x);
float FastSin(float x);

// ---- Matrices. Unless said otherwise, an output may not be one of the inputs.

Mat4& Mat4Multiply(Mat4& out, const Mat4& a, const Mat4& b);
void Mat4PostMultiply(Mat4& m, const Mat4& r); // m may be r
void Mat4RotateEulerDegrees(Mat4& m, float x, float y, float z);
void Mat4RotateEulerDegreesVec(Mat4& m, const Vec3& v);
void Mat4RotateEulerRadians(Mat4& m, float x, float y, float z);
void Mat4RotateEulerRadiansVec(Mat4& m, const Vec3& v);
// The axis has unit length. Turns the other way from an Euler angle about the same axis.
void Mat4RotateAxisRadians(Mat4& m, const Vec3& axis, float angle);
void Mat4RotateAxisDegrees(Mat4& m, const Vec3& axis, float degrees);
void Mat4RotateQuat(Mat4& m, const Quat& q);
Mat4& Mat4FromQuat(const Quat& q, Mat4& out);
void Mat4Scale(Mat4& m, float sx, float sy, float sz);
void Mat4ScaleVec(Mat4& m, const Vec3& v);
// Sets m to the reflection in the plane, whose normal has unit length.
void Mat4Reflect(Mat4& m, float a, float b, float c, float d);
float Mat4Determinant3x3(const Mat4& m);
// A matrix without inverse gives infinities or NaN. The output may be the input.
void Mat4Inverse(Mat4& out, const Mat4& m);
Mat4& Mat4InverseTo(const Mat4& m, Mat4& out);
// The matrix that turns normals: the inverse of the transposed 3x3 part.
void Mat4NormalMatrix(Mat4& out, const Mat4& m);
Mat4& Mat4NormalMatrixTo(const Mat4& m, Mat4& out);
float Mat4RowLengthSquaredSum(const Mat4& m);
void Mat4AxisScales(const Mat4& m, Vec3& out);
Mat4& Mat4NormalizeColumns3(const Mat4& m, Mat4& out);
void Mat4ToEulerRadians(const Mat4& m, float& x, float& y, float& z);
void Mat4ToEulerDegrees(const Mat4& m, float& x, float& y, float& z);
// Put a basis along the direction, and the position, behind what m does.
void Mat4OrientXAlong(Mat4& m, const Vec3& position, const Vec3& direction);
void Mat4OrientYAlong(Mat4& m, const Vec3& position, const Vec3& direction);
void Mat4OrientZAlong(Mat4& m, const Vec3& position, const Vec3& direction);
void Mat4LookAlong(Mat4& out, const Vec3& eye, const Vec3& direction, float rollDegrees);
// A unit vector at right angles to the direction: the one nearest to up, or with the flag the one
// across both. Returns the length of their cross product.
float Vec3PerpendicularBasis(Vec3& out, const Vec3& direction, int flag);
// Rows 0 to 2 of out become the eigenvectors of the symmetric 3x3 part.
void Mat4SymmetricEigenvectors(Mat4& out, const Mat4& m);

// ---- Quaternions

void QuatFromAxisAngle(Quat& q, const Vec3& axis, float radians);
void QuatFromEulerDegrees(Quat& q, float x, float y, float z);
float QuatFromMatrix(Quat& q, const Mat4& m);
// Angles with the opposite sign of QuatFromEulerDegrees; scripts rely on it. For the matrices'
// angles go through Mat4FromQuat and Mat4ToEulerDegrees.
void QuatToEulerDegrees(const Quat& q, float& x, float& y, float& z);
void QuatToAxisAngle(const Quat& q, Vec3& axis, float& radians);
void QuatMultiply(const Quat& a, Quat& out, const Quat& b);
Quat& QuatConjugate(const Quat& q, Quat& out);
Quat& QuatInverse(const Quat& q, Quat& out);
float QuatDot(const Quat& a, const Quat& b);
float QuatLength(const Quat& q);
float QuatNormalize(Quat& q);
float QuatSlerp(Quat& out, const Quat& q0, const Quat& q1, float t);
void QuatPairMatrix(Mat4& out, const Quat& q1, const Quat& q2);

// ---- Texts for logs

std::string FormatVec3Debug(const Vec3& v);
std::string FormatVec3Plain(const Vec3& v);
std::string FormatVec4Debug(const Vec4& v);
std::string FormatQuatDebug(const Quat& q);
