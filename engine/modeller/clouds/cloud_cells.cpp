#include "engine/modeller/clouds/cloud_cells.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/geometry/point_tree.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "platform/basics/convert.h"

namespace {

// Calls visit(place) for the cell and the 26 around it.
template <class Visit>
void VisitNeighbourhood(const CloudCell& cell, const Visit& visit) {
    for (int x = -1; x <= 1; x++) {
        for (int y = -1; y <= 1; y++) {
            for (int z = -1; z <= 1; z++) {
                visit(CloudCell{cell[0] + x, cell[1] + y, cell[2] + z});
            }
        }
    }
}

// How wide a cell has to be on the surface of most of the cloud to hold so many points.
float WidthOfCellWith(int count, std::span<const Vec3> points) {
    constexpr size_t samples = 200;
    const NearestPointTree tree(points);
    std::vector<float> widths;
    std::vector<NearPoint> found;
    for (size_t i = 0; i < points.size(); i += std::max<size_t>(points.size() / samples, 1)) {
        tree.Nearest(points[i], count, found);
        if (!found.empty()) {
            widths.push_back(std::sqrt(3.14159f * found.back().distanceSquared));
        }
    }
    std::ranges::sort(widths);
    return widths.empty() ? 0 : widths[widths.size() / 2];
}

Vec3 UnitOrZero(const Vec3& v) {
    const float length = Vec3Length(v);
    return length > 0 ? v * (1 / length) : Vec3();
}

// What the faces add to the cells that they pass through: each face as much as the others.
CloudCellMap<Vec3> FaceNormalsOfCells(const Object3D& surface, const CloudGrid& grid) {
    constexpr int mostSteps = 48;
    CloudCellMap<Vec3> sums;
    for (const ObjectFace& face : surface.faces) {
        const auto [a, b, c] = FaceCorners(surface, face);
        const float longest =
            std::max({Vec3Length(b - a), Vec3Length(c - a), Vec3Length(c - b)}) / grid.cellSize;
        const int steps = TruncateToRange(2 * longest + 1, 1, mostSteps);
        const float part = 1 / static_cast<float>(steps);
        const Vec3 share = face.normal * (part * part);
        for (int i = 0; i < steps; i++) {
            const float along = (static_cast<float>(i) + 0.5f) * part;
            const Vec3 from = a + (b - a) * along, to = a + (c - a) * along;
            for (int j = 0; j < steps; j++) {
                const float across = (static_cast<float>(j) + 0.5f) * part;
                sums[grid.CellAt(from + (to - from) * across)] += share;
            }
        }
    }
    return sums;
}

} // namespace

size_t CloudCellHash::operator()(const CloudCell& place) const {
    uint64_t hash = 0;
    for (const int value : place) {
        hash = (hash ^ static_cast<uint32_t>(value)) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 29;
    }
    return hash;
}

CloudCell CloudGrid::CellAt(const Vec3& place) const {
    constexpr int farthest = 1'000'000;
    const Vec3 way = (place - middle) * (1 / cellSize);
    const auto cell = [](float value) {
        return TruncateToRange(std::floor(value), -farthest, farthest);
    };
    return {cell(way.x), cell(way.y), cell(way.z)};
}

CloudGrid MakeCloudGrid(std::span<const Vec3> points, int cellsOfShortestSide, int pointsOfCell) {
    assert(cellsOfShortestSide > 0 && pointsOfCell > 0);
    constexpr float margin = 0.1f;
    if (points.empty()) {
        return {};
    }
    const auto [low, high] = FindPositionBox(points);
    const Vec3 size = high - low;
    const float radius = Vec3Length(size) / 2;
    const float shortest = std::min({size.x, size.y, size.z}) + 2 * margin * radius;
    const float width = std::max(shortest / static_cast<float>(cellsOfShortestSide),
                                 WidthOfCellWith(pointsOfCell, points));
    return {(low + high) * 0.5f, std::isfinite(width) && width > 0 ? width : 1};
}

std::vector<uint8_t> FindSparsePoints(std::span<const Vec3> points, int limit) {
    constexpr int cells = 100, pointsOfCell = 16;
    const CloudGrid grid = MakeCloudGrid(points, cells, pointsOfCell);
    CloudCellMap<int> counts;
    for (const Vec3& point : points) {
        counts[grid.CellAt(point)]++;
    }
    // A cell that is found to be sparse counts as empty for those that come later.
    for (const Vec3& point : points) {
        const CloudCell cell = grid.CellAt(point);
        int& count = counts[cell];
        if (count == 0) {
            continue;
        }
        int most = 0;
        VisitNeighbourhood(cell, [&](const CloudCell& place) {
            const auto found = counts.find(place);
            most = found != counts.end() && place != cell ? std::max(most, found->second) : most;
        });
        count = most <= limit ? 0 : count;
    }
    std::vector<uint8_t> sparse;
    for (const Vec3& point : points) {
        sparse.push_back(counts[grid.CellAt(point)] == 0);
    }
    return sparse;
}

std::vector<uint8_t> FindNormalsAgainstSurface(std::span<const Vec3> points,
                                               std::span<const Vec3> normals,
                                               const Object3D& surface, int cellsOfShortestSide,
                                               float limit) {
    assert(normals.size() == points.size());
    const CloudGrid grid = MakeCloudGrid(points, cellsOfShortestSide);
    const CloudCellMap<Vec3> ofFaces = FaceNormalsOfCells(surface, grid);
    CloudCellMap<Vec3> directions;
    std::vector<uint8_t> against;
    for (size_t i = 0; i < points.size(); i++) {
        const CloudCell cell = grid.CellAt(points[i]);
        const auto [entry, isNew] = directions.try_emplace(cell);
        if (isNew) {
            VisitNeighbourhood(cell, [&](const CloudCell& place) {
                const auto found = ofFaces.find(place);
                entry->second += found != ofFaces.end() ? found->second : Vec3();
            });
            entry->second = UnitOrZero(entry->second);
        }
        against.push_back(Vec3Dot(entry->second, normals[i]) < limit);
    }
    return against;
}
