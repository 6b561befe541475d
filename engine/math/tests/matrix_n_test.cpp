#include "engine/math/matrix_n.h"

#include <gtest/gtest.h>

#include <random>

namespace {

MatrixN Make(int rows, int cols, const std::vector<float>& data) {
    return {.data = data, .rows = rows, .cols = cols};
}

MatrixN MakeRandom(int rows, int cols, unsigned seed) {
    std::mt19937 random(seed);
    MatrixN m;
    MatrixNResize(m, rows, cols);
    for (float& element : m.data) {
        element = static_cast<float>(random() % 2001) / 1000 - 1;
    }
    return m;
}

void ExpectNear(const MatrixN& a, const MatrixN& b) {
    ASSERT_EQ(a.rows, b.rows);
    ASSERT_EQ(a.cols, b.cols);
    for (size_t i = 0; i < a.data.size(); i++) {
        EXPECT_NEAR(a.data[i], b.data[i], 1e-3f) << "element " << i;
    }
}

} // namespace

TEST(MatrixN, InverseAndSolutionUndoTheProduct) {
    const MatrixN exchange = Make(3, 3, {0, 1, 0, 1, 0, 0, 0, 0, 2});
    for (const MatrixN& a : {exchange, MakeRandom(5, 5, 1), MakeRandom(12, 12, 2)}) {
        const MatrixN x = MakeRandom(a.rows, 1, 3);
        MatrixN b, back;
        MatrixNMultiply(b, a, x);
        ExpectNear(MatrixNSolve(a, b).value(), x);
        MatrixNMultiply(back, MatrixNInverse(a).value(), b);
        ExpectNear(back, x);
    }
}

// Bodies with a joint too many still get a finite answer.
TEST(MatrixN, SolvesWhatIsNotDetermined) {
    const auto x = MatrixNSolve(Make(2, 2, {2, 0, 0, 0}), Make(2, 1, {4, 1}));
    EXPECT_FLOAT_EQ(x->data[0], 2);
    EXPECT_FLOAT_EQ(x->data[1], 100000);
}

TEST(MatrixN, RefusesSizesThatDontMatch) {
    const MatrixN wide = MakeRandom(2, 3, 1);
    MatrixN m = Make(1, 1, {5});
    EXPECT_FALSE(MatrixNInverse(wide));
    EXPECT_FALSE(MatrixNSolve(wide, Make(2, 1, {1, 1})));
    EXPECT_FALSE(MatrixNSolve(MakeRandom(2, 2, 1), wide));
    MatrixNMultiply(m, wide, wide);
    EXPECT_EQ(m.data, std::vector<float>{5});
}

// The rows times the speeds of a body are the speed of the joint's point on it.
TEST(JointRows, GiveTheSpeedOfThePoint) {
    const Vec3 r = {1, 2, 3}, spin = {0.5f, -1, 2}, speed = {3, 4, -5};
    const MatrixN body = Make(6, 1, {spin.x, spin.y, spin.z, speed.x, speed.y, speed.z});
    MatrixN rows, result;
    JointPointRows(rows, r, -1);
    EXPECT_EQ(std::vector(rows.data.begin(), rows.data.begin() + 6),
              (std::vector<float>{0, -3, 2, -1, 0, 0}));
    MatrixNMultiply(result, rows, body);
    const Vec3 expected = -(speed + Cross(spin, r));
    ExpectNear(result, Make(3, 1, {expected.x, expected.y, expected.z}));

    Joint2DPointRows(rows, 2, 3, 1);
    MatrixNMultiply(result, rows, Make(3, 1, {1, 10, 20}));
    ExpectNear(result, Make(2, 1, {13, 18}));
}
