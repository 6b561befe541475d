#include "engine/math/matrix_n.h"

#include <algorithm>
#include <cassert>
#include <cmath>

namespace {

void SwapRows(MatrixN& m, int a, int b) {
    float* const rows = m.data.data();
    std::swap_ranges(rows + a * m.cols, rows + (a + 1) * m.cols, rows + b * m.cols);
}

// Takes the pivot's row off a row below it, so that the row's element in the pivot's column goes.
void Eliminate(MatrixN& m, int pivot, int row) {
    const float factor = m(row, pivot) / m(pivot, pivot);
    const float* const from = &m.data[pivot * m.cols];
    float* const to = &m.data[row * m.cols];
    for (int column = pivot + 1; column < m.cols; column++) {
        to[column] -= factor * from[column];
    }
    to[pivot] = 0;
}

MatrixN Transposed(const MatrixN& m, float sign) {
    MatrixN result;
    MatrixNResize(result, m.cols, m.rows);
    for (int row = 0; row < m.rows; row++) {
        for (int column = 0; column < m.cols; column++) {
            result(column, row) = sign * m(row, column);
        }
    }
    return result;
}

void SetRow(MatrixN& m, int row, const Vec3& angular) {
    m(row, 0) = angular.x;
    m(row, 1) = angular.y;
    m(row, 2) = angular.z;
}

// Sets the first three rows of a matrix of this many rows.
void PointRows(MatrixN& m, int rows, const Vec3& r, float s, float linear) {
    MatrixNResize(m, rows, 6);
    SetRow(m, 0, {0, s * r.z, -s * r.y});
    SetRow(m, 1, {-s * r.z, 0, s * r.x});
    SetRow(m, 2, {s * r.y, -s * r.x, 0});
    for (int axis = 0; axis < 3; axis++) {
        m(axis, 3 + axis) = linear;
    }
}

} // namespace

void MatrixNResize(MatrixN& m, int rows, int cols) {
    assert(rows >= 0 && cols >= 0);
    m.data.assign(static_cast<size_t>(rows) * cols, 0.0f);
    m.rows = rows;
    m.cols = cols;
}

void MatrixNSetBlock(MatrixN& m, int row, int col, const MatrixN& src) {
    MatrixNCopyBlock(m, row, col, src, 0, 0, src.rows, src.cols);
}

void MatrixNCopyBlock(MatrixN& m, int row, int col, const MatrixN& src, int srcRow, int srcCol,
                      int count, int width) {
    if (m.data.empty()) {
        return;
    }
    assert(row + count <= m.rows && col + width <= m.cols);
    assert(srcRow + count <= src.rows && srcCol + width <= src.cols);
    for (int i = 0; i < count; i++) {
        for (int k = 0; k < width; k++) {
            m(row + i, col + k) = src(srcRow + i, srcCol + k);
        }
    }
}

void MatrixNMultiply(MatrixN& m, const MatrixN& a, const MatrixN& b) {
    assert(&m != &a && &m != &b);
    if (b.rows != a.cols) {
        return;
    }
    MatrixNResize(m, a.rows, b.cols);
    for (int row = 0; row < a.rows; row++) {
        for (int k = 0; k < a.cols; k++) {
            const float factor = a(row, k);
            for (int column = 0; column < b.cols; column++) {
                m(row, column) += factor * b(k, column);
            }
        }
    }
}

MatrixN MatrixNTransposed(const MatrixN& m) {
    return Transposed(m, 1);
}

// Elimination with the largest pivot of each column, the matrix and the identity side by side.
std::optional<MatrixN> MatrixNInverse(const MatrixN& m) {
    if (m.rows != m.cols) {
        return std::nullopt;
    }
    const int n = m.rows;
    MatrixN work;
    MatrixNResize(work, n, 2 * n);
    MatrixNSetBlock(work, 0, 0, m);
    for (int i = 0; i < n; i++) {
        work(i, n + i) = 1;
    }
    for (int i = 0; i < n; i++) {
        int pivot = i;
        for (int row = i + 1; row < n; row++) {
            if (std::fabs(work(row, i)) > std::fabs(work(pivot, i))) {
                pivot = row;
            }
        }
        if (pivot != i) {
            SwapRows(work, i, pivot);
        }
        for (int row = i + 1; row < n; row++) {
            Eliminate(work, i, row);
        }
    }

    MatrixN inverse;
    MatrixNResize(inverse, n, n);
    for (int row = n - 1; row >= 0; row--) {
        for (int column = 0; column < n; column++) {
            float rest = work(row, n + column);
            for (int k = row + 1; k < n; k++) {
                rest -= work(row, k) * inverse(k, column);
            }
            inverse(row, column) = rest / work(row, row);
        }
    }
    return inverse;
}

// Rows are only exchanged to get away from a pivot of 0: the matrices of joints need no more.
std::optional<MatrixN> MatrixNSolve(const MatrixN& a, const MatrixN& b) {
    if (a.rows != a.cols || b.rows != a.rows || b.cols != 1) {
        return std::nullopt;
    }
    const int n = a.rows;
    MatrixN work;
    MatrixNResize(work, n, n + 1);
    MatrixNSetBlock(work, 0, 0, a);
    MatrixNSetBlock(work, 0, n, b);
    for (int pivot = 0; pivot < n; pivot++) {
        int source = pivot;
        while (source < n && work(source, pivot) == 0) {
            source++;
        }
        if (source == n) {
            continue;
        }
        if (source != pivot) {
            SwapRows(work, pivot, source);
        }
        for (int row = pivot + 1; row < n; row++) {
            if (work(row, pivot) != 0) {
                Eliminate(work, pivot, row);
            }
        }
    }

    MatrixN x;
    MatrixNResize(x, n, 1);
    for (int row = n - 1; row >= 0; row--) {
        float rest = work(row, n);
        for (int k = row + 1; k < n; k++) {
            rest -= work(row, k) * x(k, 0);
        }
        x(row, 0) = rest / (work(row, row) != 0 ? work(row, row) : TINY_EPSILON);
    }
    return x;
}

void JointPointRows(MatrixN& m, const Vec3& r, float s) {
    PointRows(m, 3, r, s, s);
}

void JointPointAxisRows(MatrixN& m, const Vec3& r, float s) {
    JointPointScaledRows(m, r, s, 1);
}

void JointPointScaledRows(MatrixN& m, const Vec3& r, float s, float k) {
    PointRows(m, 4, r, s, s * k);
    SetRow(m, 3, r);
}

void Joint2DPointRows(MatrixN& m, float x, float y, float s) {
    Joint2DPointScaledRows(m, x, y, s, 1);
}

void Joint2DPointScaledRows(MatrixN& m, float x, float y, float s, float k) {
    Joint2DFixedRows(m, s * k);
    m(0, 0) = y * s;
    m(1, 0) = -x * s;
}

void Joint2DFixedRows(MatrixN& m, float k) {
    MatrixNResize(m, 2, 3);
    m(0, 1) = k;
    m(1, 2) = k;
}
