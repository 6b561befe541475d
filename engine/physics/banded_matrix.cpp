#include "engine/physics/banded_matrix.h"

#include <algorithm>
#include <cassert>
#include <cmath>

void LayOutBanded(BandedMatrix& matrix, std::span<const int> firstColumns) {
    matrix.rows.resize(firstColumns.size());
    size_t size = 0;
    for (size_t row = 0; row < firstColumns.size(); row++) {
        matrix.rows[row] = {firstColumns[row], size - firstColumns[row]};
        size += row + 1 - firstColumns[row];
    }
    matrix.data.assign(size, 0);
}

void FactoriseBanded(BandedMatrix& matrix) {
    const int count = static_cast<int>(matrix.rows.size());
    double* const data = matrix.data.data();
    for (int row = 0; row < count; row++) {
        const int first = matrix.rows[row].firstColumn;
        double* const elements = data + matrix.rows[row].start;
        for (int column = first + 1; column < row; column++) {
            const double* const above = data + matrix.rows[column].start;
            double rest = elements[column];
            for (int k = std::max(first, matrix.rows[column].firstColumn); k < column; k++) {
                rest -= elements[k] * above[k];
            }
            elements[column] = rest;
        }
        double rest = elements[row];
        for (int k = first; k < row; k++) {
            const double scaled = elements[k] * data[matrix.rows[k].start + k];
            rest -= elements[k] * scaled;
            elements[k] = scaled;
        }
        elements[row] = rest > 1e-10 * elements[row] ? 1 / rest : 0;
    }
}

void SolveFactorisedBanded(const BandedMatrix& matrix, std::span<double> side) {
    assert(side.size() == matrix.rows.size());
    const int count = static_cast<int>(matrix.rows.size());
    const double* const data = matrix.data.data();
    for (int row = 0; row < count; row++) {
        const double* const elements = data + matrix.rows[row].start;
        double rest = side[row];
        for (int k = matrix.rows[row].firstColumn; k < row; k++) {
            rest -= elements[k] * side[k];
        }
        side[row] = rest;
    }
    for (int row = 0; row < count; row++) {
        side[row] *= data[matrix.rows[row].start + row];
    }
    for (int row = count - 1; row >= 0; row--) {
        const double* const elements = data + matrix.rows[row].start;
        const double value = side[row];
        for (int k = matrix.rows[row].firstColumn; k < row; k++) {
            side[k] -= elements[k] * value;
        }
    }
}
