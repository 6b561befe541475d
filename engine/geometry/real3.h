#pragma once

// Vectors in double, for what is measured between points that lie close together.

#include <cmath>

#include "engine/math/vectors.h"

struct Real3 {
    double x = 0, y = 0, z = 0;

    Real3() = default;
    Real3(double x, double y, double z) : x(x), y(y), z(z) {}
    explicit Real3(const Vec3& v) : x(v.x), y(v.y), z(v.z) {}
};

inline Vec3 Narrow(const Real3& v) {
    return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
}

inline Real3 operator+(const Real3& a, const Real3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline Real3 operator-(const Real3& a, const Real3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline Real3 operator*(const Real3& v, double s) {
    return {v.x * s, v.y * s, v.z * s};
}
inline double Dot(const Real3& a, const Real3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline Real3 Cross(const Real3& a, const Real3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline double Length(const Real3& v) {
    return std::sqrt(Dot(v, v));
}
// (0, 0, 0) stays.
inline Real3 Unit(const Real3& v) {
    const double length = Length(v);
    return length > 0 ? v * (1 / length) : v;
}
