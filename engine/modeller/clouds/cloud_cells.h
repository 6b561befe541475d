#pragma once

// Clouds of points by the cells of a grid, of which only those exist that hold something.

#include <array>
#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

using CloudCell = std::array<int, 3>; // may be negative

struct CloudCellHash {
    size_t operator()(const CloudCell& place) const;
};
template <class Content>
using CloudCellMap = std::unordered_map<CloudCell, Content, CloudCellHash>;

struct CloudGrid {
    Vec3 middle; // of the cloud
    float cellSize = 1;

    CloudCell CellAt(const Vec3& place) const;
};

// The shortest side of the cloud's box, with a margin of a tenth of its radius, has this many
// cells. They are wider in clouds that are so thin that most cells would hold fewer points.
CloudGrid MakeCloudGrid(std::span<const Vec3> points, int cellsOfShortestSide,
                        int pointsOfCell = 1);

// For each point, whether none of the cells around its own holds more than so many points.
std::vector<uint8_t> FindSparsePoints(std::span<const Vec3> points, int limit);

// For each point, whether its normal lies against those of the surface there: the cosine between
// them is below the limit. The surface's faces have normals.
std::vector<uint8_t> FindNormalsAgainstSurface(std::span<const Vec3> points,
                                               std::span<const Vec3> normals,
                                               const Object3D& surface, int cellsOfShortestSide,
                                               float limit);
