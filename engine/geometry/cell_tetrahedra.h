#pragma once

// The tables of marching tetrahedra: where a surface cuts the five of a cell of a lattice.
//
// Corner c of a cell has the offsets x = c & 1, y = c >> 1 & 1, z = c >> 2. Neighbouring cells are
// mirror images of each other, so that both cut their common side along the same diagonal: between
// the two nodes whose coordinates have an odd sum.

#include <array>
#include <cstdint>

// A lattice edge belongs to the node where it starts, of all its nodes the one with the smallest
// coordinates; a diagonal to that of its square.
enum EdgeKind { alongX, alongY, diagonalXY, alongZ, diagonalXZ, diagonalYZ, edgeKinds };
constexpr int flatKinds = 3; // the first ones stay in their layer

// Where the edges that belong to a node end, as offsets from it.
struct EdgeEnds {
    std::array<int8_t, 3> from, to;
};
// By whether the node has an odd sum, and by kind.
constexpr std::array<std::array<EdgeEnds, edgeKinds>, 2> edgesOfNode = {
    {{{{{0, 0, 0}, {1, 0, 0}},
       {{0, 0, 0}, {0, 1, 0}},
       {{1, 0, 0}, {0, 1, 0}},
       {{0, 0, 0}, {0, 0, 1}},
       {{1, 0, 0}, {0, 0, 1}},
       {{0, 1, 0}, {0, 0, 1}}}},
     {{{{0, 0, 0}, {1, 0, 0}},
       {{0, 0, 0}, {0, 1, 0}},
       {{0, 0, 0}, {1, 1, 0}},
       {{0, 0, 0}, {0, 0, 1}},
       {{0, 0, 0}, {1, 0, 1}},
       {{0, 0, 0}, {0, 1, 1}}}}}};

struct CellEdge {
    int8_t kind, x, y, z; // and the offset of its node in the cell
    int8_t above, below;  // the corners at its ends
};

struct CellPolygon {
    int8_t corners = 0; // 0: no more polygons
    std::array<CellEdge, 4> edges;
};

using CellPolygons = std::array<CellPolygon, 6>; // one from each tetrahedron at most, and the end

// By whether the cell's first node has an odd sum, and by the corners above the level, one bit
// each.
using CellTable = std::array<std::array<CellPolygons, 256>, 2>;

std::array<int, 3> CornerOffset(int corner);
CellTable MakeCellTable();
