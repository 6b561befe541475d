#pragma once

// Symmetric systems of equations whose unknowns only meet near ones, as the pulls of a chain's
// links do. They are solved by a Cholesky factorisation without square roots.

#include <cstddef>
#include <span>
#include <vector>

// The lower triangle. A row is stored from its first column that isn't 0.
struct BandedMatrix {
    struct Row {
        int firstColumn = 0;
        size_t start = 0; // of column 0, if it were stored
    };
    std::vector<Row> rows;
    std::vector<double> data;

    double& At(size_t row, size_t column) { return data[rows[row].start + column]; }
};

// Makes a matrix of zeros. Each row is given by its first column that may hold something else.
void LayOutBanded(BandedMatrix& matrix, std::span<const int> firstColumns);

// The matrix becomes L and D, with L * D * transposed L = matrix; the diagonal holds the inverse of
// D. Where rows say the same as earlier ones, only rounding is left of them: it becomes 0.
void FactoriseBanded(BandedMatrix& matrix);
// Solves for the right side in its place. Rows that say nothing new get 0.
void SolveFactorisedBanded(const BandedMatrix& matrix, std::span<double> side);
