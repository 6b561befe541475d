#include "engine/geometry/cell_tetrahedra.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/math/vectors.h"

namespace {

CellEdge EdgeBetween(int a, int b) {
    const int node = a & b;
    constexpr std::array<int8_t, 8> kindOfAxes = {0,      alongX,     alongY,     diagonalXY,
                                                  alongZ, diagonalXZ, diagonalYZ, 0};
    const auto [x, y, z] = CornerOffset(node);
    return {kindOfAxes[a ^ b],      static_cast<int8_t>(x), static_cast<int8_t>(y),
            static_cast<int8_t>(z), static_cast<int8_t>(a), static_cast<int8_t>(b)};
}

// The surface in a tetrahedron: between its corners above the level and the others.
CellPolygon CutTetrahedron(const std::array<int, 4>& corners, int cornersAbove) {
    std::vector<int> above, below;
    for (const int corner : corners) {
        ((cornersAbove >> corner & 1) != 0 ? above : below).push_back(corner);
    }
    std::vector<std::pair<int, int>> cuts;
    for (const int from : above) {
        for (const int to : below) {
            cuts.emplace_back(from, to);
        }
    }
    if (cuts.size() == 4) {
        std::swap(cuts[2], cuts[3]); // round the quad
    }
    CellPolygon polygon;
    if (cuts.empty()) {
        return polygon;
    }
    // The normal has to point from what is above to what is below.
    const auto middle = [&](int i) {
        const auto [x0, y0, z0] = CornerOffset(cuts[i].first);
        const auto [x1, y1, z1] = CornerOffset(cuts[i].second);
        return Vec3{static_cast<float>(x0 + x1), static_cast<float>(y0 + y1),
                    static_cast<float>(z0 + z1)};
    };
    const auto [x0, y0, z0] = CornerOffset(above[0]);
    const Vec3 outward = middle(0) - Vec3{static_cast<float>(2 * x0), static_cast<float>(2 * y0),
                                          static_cast<float>(2 * z0)};
    if (Vec3Dot(Cross(middle(2) - middle(0), middle(1) - middle(0)), outward) < 0) {
        std::reverse(cuts.begin(), cuts.end());
    }
    for (const auto& [from, to] : cuts) {
        polygon.edges[polygon.corners++] = EdgeBetween(from, to);
    }
    return polygon;
}

} // namespace

std::array<int, 3> CornerOffset(int corner) {
    return {corner & 1, corner >> 1 & 1, corner >> 2};
}

CellTable MakeCellTable() {
    // The middle one lies between the nodes with an odd sum, the others cut off a corner each.
    constexpr std::array<std::array<int, 4>, 5> tetrahedra = {
        {{1, 2, 4, 7}, {0, 1, 2, 4}, {3, 1, 2, 7}, {5, 1, 4, 7}, {6, 2, 4, 7}}};
    CellTable table;
    for (int odd = 0; odd < 2; odd++) {
        for (int above = 0; above < 256; above++) {
            int count = 0;
            for (std::array<int, 4> corners : tetrahedra) {
                for (int& corner : corners) {
                    corner ^= odd; // mirrored along x
                }
                const CellPolygon polygon = CutTetrahedron(corners, above);
                if (polygon.corners > 0) {
                    table[odd][above][count++] = polygon;
                }
            }
        }
    }
    return table;
}
