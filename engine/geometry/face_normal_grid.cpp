#include "engine/geometry/face_normal_grid.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/object3d.h"
#include "engine/mesh/object_bounds.h"

namespace {

size_t CellAt(const FaceNormalGrid& grid, const Vec3& point) {
    const auto along = [](float value, float low, float high, int count) {
        const float place = (value - low) * static_cast<float>(count - 1) / (high - low);
        return static_cast<size_t>(std::clamp(place, 0.0f, static_cast<float>(count - 1)));
    };
    return along(point.x, grid.min.x, grid.max.x, grid.nx) +
           grid.nx * (along(point.y, grid.min.y, grid.max.y, grid.ny) +
                      grid.ny * along(point.z, grid.min.z, grid.max.z, grid.nz));
}

// Calls it with the cell of each of 13 x 13 points, until it returns false.
template <class Visit>
bool VisitCells(const Object3D& object, const ObjectFace& face, const FaceNormalGrid& grid,
                Visit visit) {
    constexpr int steps = 12;
    const auto [first, second, third] = FaceCalcCorners(object, face);
    for (int i = 0; i <= steps; i++) {
        const float a = static_cast<float>(i) / steps;
        const Vec3 from = first + (second - first) * a, to = first + (third - first) * a;
        for (int k = 0; k <= steps; k++) {
            const Vec3 point = from + (to - from) * (static_cast<float>(k) / steps);
            if (!visit(CellAt(grid, point))) {
                return false;
            }
        }
    }
    return true;
}

float LongestSide(const FaceNormalGrid& grid) {
    const Vec3 size = grid.max - grid.min;
    return std::max({size.x, size.y, size.z});
}

} // namespace

void FaceNormalGridPass(Object3D& object, FaceNormalGrid& grid, bool test) {
    assert(grid.cells.size() == size_t{1} * grid.nx * grid.ny * grid.nz);
    constexpr float sameWay = 0.2f;
    for (ObjectFace& face : object.faces) {
        const bool isCovered = VisitCells(object, face, grid, [&](size_t cell) {
            if (test) {
                return Vec3Dot(grid.cells[cell], face.calcNormal) > sameWay;
            }
            grid.cells[cell] += face.calcNormal;
            return true;
        });
        face.tag = !test ? face.tag : isCovered ? 0 : 1;
    }
}

void TagUncoveredFaces(Object3D& object, Object3D& cover) {
    constexpr int longestSide = 128, shortestSide = 8;
    constexpr float shortest = 0.1f; // sums below it say nothing
    const ObjectBounds own = ComputeFaceCornerCalcBounds(object),
                       other = ComputeFaceCornerCalcBounds(cover);
    FaceNormalGrid grid = {
        .min = {std::min(own.min.x, other.min.x), std::min(own.min.y, other.min.y),
                std::min(own.min.z, other.min.z)},
        .max = {std::max(own.max.x, other.max.x), std::max(own.max.y, other.max.y),
                std::max(own.max.z, other.max.z)}};
    const float extent = LongestSide(grid);
    const float room = COARSE_EPSILON * (extent > 0 ? std::min(extent, 1.0f) : 1);
    grid.min -= {room, room, room};
    grid.max += {room, room, room};
    const Vec3 size = grid.max - grid.min;
    const float longest = LongestSide(grid);
    const auto cells = [&](float side) {
        return std::max(static_cast<int>(longestSide * side / longest), shortestSide);
    };
    grid.nx = cells(size.x);
    grid.ny = cells(size.y);
    grid.nz = cells(size.z);
    grid.cells.resize(size_t{1} * grid.nx * grid.ny * grid.nz);
    FaceNormalGridPass(cover, grid, false);
    for (Vec3& cell : grid.cells) {
        if (Vec3Length(cell) > shortest) {
            Vec3Normalize(cell);
        }
    }
    FaceNormalGridPass(object, grid, true);
}
