#pragma once

// Matrices of any size, and the rows that joints of physics bodies give the solver's matrix.

#include <optional>
#include <vector>

#include "engine/math/vectors.h"

// Element (row, column) stands at row * cols + column.
struct MatrixN {
    std::vector<float> data;
    int rows = 0, cols = 0;

    float& operator()(int row, int column) { return data[row * cols + column]; }
    float operator()(int row, int column) const { return data[row * cols + column]; }
};

// All elements become 0.
void MatrixNResize(MatrixN& m, int rows, int cols);

// Blocks have to fit. The second copies count rows and width columns of the source.
void MatrixNSetBlock(MatrixN& m, int row, int col, const MatrixN& src);
void MatrixNCopyBlock(MatrixN& m, int row, int col, const MatrixN& src, int srcRow, int srcCol,
                      int count, int width);

// m = a * b; m is another matrix than both. Leaves m alone when the sizes don't match.
void MatrixNMultiply(MatrixN& m, const MatrixN& a, const MatrixN& b);
MatrixN MatrixNTransposed(const MatrixN& m);

// No value: m is not square. One without inverse gives infinities or NaN.
std::optional<MatrixN> MatrixNInverse(const MatrixN& m);

// The column x with a * x = b; no value: a is not square, or b no column of its height. Where
// nothing determines an unknown, the rest is divided by TINY_EPSILON.
std::optional<MatrixN> MatrixNSolve(const MatrixN& a, const MatrixN& b);

// ---- How fast the point of a joint moves, from the speeds of its body. Columns are the angular
// speed about x, y, z and the speed along them; r is the point from the body's centre, and s is 1
// for the first body of the joint and -1 for the second.

void JointPointRows(MatrixN& m, const Vec3& r, float s);
// One more row ties the turn about r.
void JointPointAxisRows(MatrixN& m, const Vec3& r, float s);
void JointPointScaledRows(MatrixN& m, const Vec3& r, float s, float k); // speeds weigh k

// The same in the plane: columns are the angular speed and the speed along x and y.
void Joint2DPointRows(MatrixN& m, float x, float y, float s);
void Joint2DPointScaledRows(MatrixN& m, float x, float y, float s, float k);
void Joint2DFixedRows(MatrixN& m, float k);
