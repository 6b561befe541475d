#include "engine/mesh/shared_places.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <tuple>
#include <utility>
#include <vector>

#include "platform/basics/convert.h"

namespace {

// Partners that a place may have among those before it: a dense clump must not fill the memory.
constexpr int maximumNearPlaces = 16;

// What points are matched by.
struct Candidate {
    uint32_t cell;
    int scope;
    Vec3 position;
    int point;

    bool SameCell(const Candidate& other) const {
        return cell == other.cell && scope == other.scope;
    }
};

bool IsFinite(const Vec3& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

// Steps of the grid over a box.
class StepGrid {
public:
    explicit StepGrid(const PositionBox& box) : low(box.min) {
        const auto scale = [](float extent) { return extent > 0 ? 1024 / extent : 0; };
        const Vec3 extent = box.max - box.min;
        scales = {scale(extent.x), scale(extent.y), scale(extent.z)};
    }

    // The steps on the three axes as one number.
    uint32_t CellOf(const Vec3& position) const {
        const Vec3 offset = position - low;
        const auto x = static_cast<uint32_t>(TruncateToInt(scales.x * offset.x));
        const auto y = static_cast<uint32_t>(TruncateToInt(scales.y * offset.y));
        const auto z = static_cast<uint32_t>(TruncateToInt(scales.z * offset.z));
        return (z * 1024 + y) * 1024 + x;
    }

private:
    Vec3 low, scales;
};

// Finds the places among candidates that include all points of their cells.
void FindPlaces(std::span<Candidate> candidates, std::span<int> placeOf,
                std::vector<std::pair<int, int>>& near) {
    // Along the longest axis only few points stand next to each other; it matters in crowded cells.
    float Vec3::*axis = &Vec3::x;
    if (candidates.size() > 64) {
        PositionBox box = {candidates[0].position, candidates[0].position};
        for (const Candidate& candidate : candidates) {
            box = WidenBox(box, {candidate.position, candidate.position});
        }
        axis = LongestAxis(box);
    }
    std::sort(candidates.begin(), candidates.end(), [axis](const Candidate& a, const Candidate& b) {
        const Vec3 &p = a.position, &q = b.position;
        return std::tie(a.cell, a.scope, p.*axis, p.x, p.y, p.z, a.point) <
               std::tie(b.cell, b.scope, q.*axis, q.x, q.y, q.z, b.point);
    });

    for (size_t i = 0; i < candidates.size(); i++) {
        const Candidate& candidate = candidates[i];
        if (i > 0 && candidates[i - 1].SameCell(candidate) &&
            candidates[i - 1].position == candidate.position) {
            placeOf[candidate.point] = placeOf[candidates[i - 1].point];
            continue;
        }
        placeOf[candidate.point] = candidate.point;
        int partners = 0;
        for (size_t j = i; j-- > 0 && partners < maximumNearPlaces;) {
            const Candidate& other = candidates[j];
            const Vec3 apart = candidate.position - other.position;
            if (!other.SameCell(candidate) || !(apart.*axis * apart.*axis < TINY_EPSILON)) {
                break;
            }
            if (placeOf[other.point] == other.point && Vec3LengthSquared(apart) < TINY_EPSILON) {
                near.emplace_back(candidate.point, other.point);
                partners++;
            }
        }
    }
}

} // namespace

SharedPlaces FindSharedPlaces(std::span<const Vec3> positions, std::span<const int> scopes) {
    assert(positions.size() == scopes.size());
    const int pointCount = static_cast<int>(positions.size());
    const StepGrid grid(FindPositionBox(positions));
    const int groupBits = std::bit_width(static_cast<uint32_t>(pointCount) / 2 + 1);

    SharedPlaces places;
    places.placeOf.resize(pointCount);
    PackedArray<int> groupOf(pointCount);
    ParallelFor(pointCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const bool takesPart = scopes[i] >= 0;
            const uint32_t hash = grid.CellOf(positions[i]) * 2654435769u;
            places.placeOf[i] = takesPart ? i : -1;
            groupOf[i] = takesPart && IsFinite(positions[i])
                             ? static_cast<int>(hash >> (32 - groupBits))
                             : -1;
        }
    });

    const int groupCount = 1 << groupBits;
    GroupedItems<Candidate> groups = GroupItems(groupOf, groupCount, [&](int i) {
        return Candidate{grid.CellOf(positions[i]), scopes[i], positions[i], i};
    });
    std::vector<std::vector<std::pair<int, int>>> near(groupCount / parallelGrain + 1);
    ParallelFor(groupCount, parallelGrain, [&](int begin, int end) {
        for (int group = begin; group < end; group++) {
            FindPlaces({groups.items.data() + groups.first[group],
                        groups.items.data() + groups.first[group + 1]},
                       places.placeOf, near[begin / parallelGrain]);
        }
    });

    std::vector<int> ofPlace, partners;
    for (const auto& pairs : near) {
        for (const auto& [place, partner] : pairs) {
            ofPlace.insert(ofPlace.end(), {place, partner});
            partners.insert(partners.end(), {partner, place});
        }
    }
    if (!partners.empty()) {
        places.near = GroupItems(ofPlace, pointCount, [&](int i) { return partners[i]; });
    }
    return places;
}
