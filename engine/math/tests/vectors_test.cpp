#include "engine/math/vectors.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "platform/jobs/jobs.h"

namespace {

void ExpectNear(const Vec3& a, const Vec3& b, float tolerance = 1e-4f) {
    EXPECT_LT(Vec3Length(a - b), tolerance)
        << FormatVec3Debug(a) << " is not " << FormatVec3Debug(b);
}

void ExpectNear(const Mat4& a, const Mat4& b) {
    for (int i = 0; i < 16; i++) {
        EXPECT_NEAR(a[i], b[i], 1e-4f) << "element " << i;
    }
}

} // namespace

// Stored scenes rely on the sense of every rotation and on the order in which steps act.
TEST(Matrices, RotationSenseAndOrder) {
    Mat4 euler;
    Mat4RotateEulerDegrees(euler, 90, 0, 0);
    ExpectNear(Transformed({0, 1, 0}, euler), {0, 0, -1});

    Mat4 axis;
    Mat4RotateAxisDegrees(axis, {1, 0, 0}, 90);
    ExpectNear(Transformed({0, 1, 0}, axis), {0, 0, 1});

    Mat4 moved;
    Mat4RotateEulerDegrees(moved, 0, 0, 90);
    Mat4Translate(moved, 10, 0, 0);
    ExpectNear(Transformed({1, 0, 0}, moved), {10, -1, 0});
}

TEST(Matrices, EulerAnglesAndQuaternionsAgree) {
    for (const Vec3& angles :
         {Vec3{30, 40, 50}, Vec3{-170, 80, 10}, Vec3{0, 0, 0}, Vec3{5, -85, 179}}) {
        Mat4 m;
        Mat4RotateEulerDegreesVec(m, angles);
        Vec3 back;
        Mat4ToEulerDegrees(m, back.x, back.y, back.z);
        ExpectNear(back, angles, 0.01f);

        Quat q, fromMatrix;
        QuatFromEulerDegrees(q, angles.x, angles.y, angles.z);
        Mat4 fromQuat;
        ExpectNear(Mat4FromQuat(q, fromQuat), m);
        QuatFromMatrix(fromMatrix, m);
        EXPECT_NEAR(std::fabs(QuatDot(q, fromMatrix)), 1, 1e-5f);
        QuatToEulerDegrees(q, back.x, back.y, back.z);
        ExpectNear(back, -angles, 0.02f);
    }
}

// Made of two turns, whose matrices are rounded.
TEST(Matrices, QuaternionsOfHalfTurns) {
    for (float angle = 0; angle <= 180; angle += 5) {
        Mat4 m;
        Mat4RotateEulerDegrees(m, 0, angle, 0);
        Mat4RotateEulerDegrees(m, 0, 180 - angle, 0);
        Quat q;
        QuatFromMatrix(q, m);
        EXPECT_NEAR(std::fabs(q.y), 1, 1e-5f) << angle;
    }
}

TEST(Matrices, InverseNeedsRowExchanges) {
    Mat4 m;
    const float rows[16] = {0, 1, 0, 0, 3, 0, 0, 0, 2, 0, 1, 0, 5, 6, 7, 1};
    std::memcpy(m.m, rows, sizeof(rows));
    Mat4 inverse, product;
    Mat4Inverse(inverse, m);
    ExpectNear(Mat4Multiply(product, m, inverse), Mat4());
}

TEST(Matrices, BasesStandUprightAlongADirection) {
    for (const Vec3& direction : {Vec3{0, -1, 0}, Vec3{0, 1, 0}, Vec3{1, 2, 3}, Vec3{0, 0, 1}}) {
        using Orient = void (*)(Mat4&, const Vec3&, const Vec3&);
        int row = 0;
        for (const Orient orient : {Mat4OrientXAlong, Mat4OrientYAlong, Mat4OrientZAlong}) {
            Mat4 m;
            orient(m, {1, 2, 3}, direction);
            EXPECT_NEAR(Mat4Determinant3x3(m), 1, 1e-4f);
            Vec3 along = direction;
            Vec3Normalize(along);
            ExpectNear({m[row * 4], m[row * 4 + 1], m[row * 4 + 2]}, along);
            ExpectNear(Transformed({}, m), {1, 2, 3});
            row++;
        }
        Mat4 view;
        Mat4LookAlong(view, {4, 5, 6}, direction, 0);
        Vec3 ahead = direction;
        Vec3Normalize(ahead);
        ExpectNear(Transformed(Vec3{4, 5, 6} + ahead, view), {0, 0, 1});
    }
    Mat4 view;
    Mat4LookAlong(view, {4, 5, 6}, {0, 0, 1}, 0);
    ExpectNear(Transformed({5, 5, 6}, view), {1, 0, 0});
}

TEST(Matrices, EigenvectorsAlsoWithEqualDiagonal) {
    struct Case {
        float xx, yy, zz, xy, xz, yz;
    };
    for (const Case& c :
         {Case{1, 1, 2, 1, 0, 0}, Case{1, 2, 3, 0.5f, 0.2f, -0.4f}, Case{2, 2, 2, 1, 1, 1}}) {
        Mat4 m;
        const float rows[12] = {c.xx, c.xy, c.xz, 0, c.xy, c.yy, c.yz, 0, c.xz, c.yz, c.zz, 0};
        std::memcpy(m.m, rows, sizeof(rows));
        Mat4 vectors;
        Mat4SymmetricEigenvectors(vectors, m);
        for (int row = 0; row < 3; row++) {
            const Vec3 v = {vectors[row * 4], vectors[row * 4 + 1], vectors[row * 4 + 2]};
            const Vec3 turned = Transformed(v, m);
            EXPECT_NEAR(Vec3Length(v), 1, 1e-4f);
            EXPECT_LT(Vec3Length(Cross(v, turned)), 1e-3f);
        }
    }
}

// The axes of a cube must not turn by what rounding leaves between them.
TEST(Matrices, EigenvectorsIgnoreRoundingErrors) {
    for (const float size : {1e-6f, 1.0f, 1e6f}) {
        Mat4 m, vectors;
        Mat4Scale(m, size, size, size);
        m[1] = m[4] = 6e-8f * size;
        m[6] = m[9] = -1e-7f * size;
        Mat4SymmetricEigenvectors(vectors, m);
        EXPECT_EQ(vectors, Mat4());
    }
}

// Opposite quaternions are one rotation: nothing may turn between them.
TEST(Quaternions, SlerpTakesTheShortWayAtEvenSpeed) {
    Quat from, to, middle;
    QuatFromAxisAngle(from, {0, 1, 0}, 0);
    QuatFromAxisAngle(to, {0, 1, 0}, 1);
    for (const float sign : {1.0f, -1.0f}) {
        const Quat end = {to.w * sign, to.x * sign, to.y * sign, to.z * sign};
        QuatSlerp(middle, from, end, 0.25f);
        Vec3 axis;
        float angle = 0;
        QuatToAxisAngle(middle, axis, angle);
        EXPECT_NEAR(angle, 0.25f, 1e-4f);
    }
    QuatSlerp(middle, to, {-to.w, -to.x, -to.y, -to.z}, 0.5f);
    EXPECT_NEAR(QuatDot(middle, to), 1, 1e-5f);
}

TEST(FastFunctions, StayNearTheExactOnes) {
    EXPECT_NEAR(FastSin(rightAngleRadians), 1, 1e-6f);
    EXPECT_NEAR(FastSin(3 * rightAngleRadians), -1, 1e-5f);
    for (float x = -20; x < 20; x += 0.1f) {
        EXPECT_NEAR(FastSin(x), std::sin(x), 0.06f);
    }
    EXPECT_NEAR(FastInverseSqrt(4), 0.5f, 1e-5f);
    Vec3 none;
    EXPECT_EQ(Vec3Normalize(none), 0);
}

TEST(Tolerances, GoAlongWithWorkAndNeverBack) {
    for (const auto start : {StartJob, StartThread}) {
        std::atomic<int> rangesWithOthers = 0;
        Job job;
        {
            const ScopedValue tiny(TINY_EPSILON, 0.5f);
            job = start([&](JobControl&) {
                upAxis = {1, 0, 0};
                ParallelFor(100000, 1, [&](int, int) {
                    rangesWithOthers += TINY_EPSILON != 0.5f || upAxis.x != 1 ? 1 : 0;
                });
            });
        }
        job.Join();
        ParallelFor(100000, 1, [&](int, int) {
            rangesWithOthers += TINY_EPSILON != 1e-5f || upAxis.x != 0 ? 1 : 0;
        });
        EXPECT_EQ(rangesWithOthers, 0);
    }
}
