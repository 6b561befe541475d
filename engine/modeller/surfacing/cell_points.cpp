#include "engine/modeller/surfacing/cell_points.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>
#include <numeric>

#include "engine/math/axes.h"
#include "engine/mesh/object3d.h"

namespace {

int DominantAxis(const Vec3& v) {
    const float x = std::abs(v.x), y = std::abs(v.y), z = std::abs(v.z);
    return x >= y && x >= z ? 0 : y >= z ? 1 : 2;
}

} // namespace

void SortByCells(CellPoints& points) {
    assert(points.cells.size() == points.points.size() &&
           points.counts.size() == points.points.size());
    std::vector<int> order(points.cells.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, [&](int i) { return CellKey(points.cells[i]); });
    CellPoints sorted = {points.grid, {}, {}, {}, NumberTable(order.size())};
    for (const int i : order) {
        int& first = sorted.firstOfCell[CellKey(points.cells[i])];
        first = first < 0 ? static_cast<int>(sorted.points.size()) : first;
        sorted.points.push_back(points.points[i]);
        sorted.cells.push_back(points.cells[i]);
        sorted.counts.push_back(points.counts[i]);
    }
    points = std::move(sorted);
}

Cell CellGrid::CellOf(const Vec3& point) const {
    assert(cellSize > 0);
    Cell cell;
    for (int axis = 0; axis < 3; axis++) {
        const float place = (AxisValue(point, axis) - AxisValue(min, axis)) / cellSize;
        cell[axis] = static_cast<int>(
            std::clamp(std::floor(place), 0.0f, static_cast<float>(mostCells - 1)));
    }
    return cell;
}

Vec3 CellGrid::MiddleOf(const Cell& cell) const {
    const auto middle = [&](int axis) { return static_cast<float>(cell[axis]) + 0.5f; };
    return min + Vec3{middle(0), middle(1), middle(2)} * cellSize;
}

CellSampler::Sum& CellSampler::SumFor(const SurfacePoint& point) {
    constexpr float otherSide = -0.3f;
    const Cell cell = grid.CellOf(point.position);
    int& first = sumOfCell[CellKey(cell)];
    const int next = static_cast<int>(sums.size());
    if (first < 0) {
        first = next;
    } else {
        const Vec3& normal = sums[first].normal;
        if (!(Vec3Dot(normal, point.normal) < otherSide * Vec3Length(normal))) {
            return sums[first];
        }
        if (sums[first].otherSide >= 0) {
            return sums[sums[first].otherSide];
        }
        sums[first].otherSide = next;
    }
    sums.push_back({.cell = cell, .first = point});
    return sums.back();
}

void CellSampler::Add(const SurfaceSample& sample) {
    assert(!(sample.weight < 0));
    Sum& sum = SumFor(sample.point);
    // From the first sample, so that distant clouds keep their precision.
    sum.position += (sample.point.position - sum.first.position) * sample.weight;
    sum.map += (sample.point.map - sum.first.map) * sample.weight;
    sum.normal += sample.point.normal * sample.weight;
    sum.weight += sample.weight;
    sum.count++;
}

CellPoints CellSampler::Points() const {
    CellPoints points = {grid, {}, {}, {}, NumberTable()};
    for (const Sum& sum : sums) {
        const float part = sum.weight > 0 ? 1 / sum.weight : 0;
        SurfacePoint point = sum.first;
        point.position += sum.position * part;
        point.map += sum.map * part;
        point.normal = sum.normal;
        Vec3Normalize(point.normal);
        points.points.push_back(point);
        points.cells.push_back(sum.cell);
        points.counts.push_back(sum.count);
    }
    SortByCells(points);
    return points;
}

CellPoints JoinStackedCells(const CellPoints& points) {
    constexpr float sameSide = 0.5f;
    std::vector<int> order(points.points.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [&](int i) { return points.counts[i]; });
    std::vector<char> isJoined(points.points.size());
    CellPoints joined = {points.grid, {}, {}, {}, NumberTable()};
    for (const int i : order) {
        if (isJoined[i] != 0) {
            continue;
        }
        isJoined[i] = 1;
        SurfacePoint point = points.points[i];
        const Vec3 normal = point.normal;
        int count = points.counts[i];
        const int axis = DominantAxis(normal);
        for (const int step : {-1, 1}) {
            Cell cell = points.cells[i];
            cell[axis] += step;
            points.ForEachIn(cell, [&](int other) {
                const SurfacePoint& second = points.points[other];
                if (isJoined[other] != 0 || Vec3Dot(normal, second.normal) < sameSide) {
                    return;
                }
                count += points.counts[other];
                const float part =
                    static_cast<float>(points.counts[other]) / static_cast<float>(count);
                point.position += (second.position - point.position) * part;
                point.map += (second.map - point.map) * part;
                point.normal += (second.normal - point.normal) * part;
                isJoined[other] = 1;
            });
        }
        Vec3Normalize(point.normal);
        joined.points.push_back(point);
        joined.cells.push_back(points.cells[i]);
        joined.counts.push_back(count);
    }
    SortByCells(joined);
    return joined;
}
