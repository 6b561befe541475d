#pragma once

// Looks up which of many points are near to a place. They are sorted along their longest axis, so
// that a search looks at few of them.

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>
#include <vector>

#include "engine/math/axes.h"

class NearPoints {
public:
    explicit NearPoints(std::span<const Vec3> points);

    // The nearest one that passes the test, or -1. The first of equally near ones counts.
    template <typename Test>
    int FindNearest(const Vec3& place, Test test) const {
        int nearest = -1;
        float best = std::numeric_limits<float>::infinity();
        ForEachByAxis(place, [&](const Entry& entry) {
            const float along = entry.along - Along(place);
            if (along * along > best) {
                return false;
            }
            const float distance = Vec3LengthSquared(points[entry.index] - place);
            if ((distance < best || (distance == best && entry.index < nearest)) &&
                test(entry.index)) {
                best = distance;
                nearest = entry.index;
            }
            return true;
        });
        return nearest;
    }
    int FindNearest(const Vec3& place) const {
        return FindNearest(place, [](int) { return true; });
    }

    // Calls take(index) for all that are nearer than the reach.
    template <typename Take>
    void ForEachWithin(const Vec3& place, float reach, Take take) const {
        ForEachByAxis(place, [&](const Entry& entry) {
            if (std::abs(entry.along - Along(place)) >= reach) {
                return false;
            }
            if (Vec3LengthSquared(points[entry.index] - place) < reach * reach) {
                take(entry.index);
            }
            return true;
        });
    }

    const Vec3& operator[](int index) const { return points[index]; }

private:
    struct Entry {
        float along;
        int index;
    };

    float Along(const Vec3& place) const { return AxisValue(place, axis); }

    // Upwards and then downwards from the place, each until `look` says that it has gone too far.
    template <typename Look>
    void ForEachByAxis(const Vec3& place, Look look) const {
        const auto start = std::ranges::lower_bound(entries, Along(place), {}, &Entry::along);
        for (auto entry = start; entry != entries.end() && look(*entry);) {
            ++entry;
        }
        for (auto entry = start; entry != entries.begin() && look(*(entry - 1));) {
            --entry;
        }
    }

    std::vector<Vec3> points;
    std::vector<Entry> entries;
    int axis = 0;
};
