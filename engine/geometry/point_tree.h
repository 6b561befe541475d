#pragma once

// Finds the nearest of many points in logarithmic time, by a k-d tree.

#include <memory>
#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct NearPoint {
    int number = 0; // in the list that the tree was made of
    float distanceSquared = 0;
    bool operator==(const NearPoint&) const = default;
};

// Keeps a copy of the points; those whose places are no numbers are never found. Any number of
// threads may ask it at the same time.
class NearestPointTree {
public:
    explicit NearestPointTree(std::span<const Vec3> points);
    NearestPointTree(NearestPointTree&&) noexcept;
    NearestPointTree& operator=(NearestPointTree&&) noexcept;
    ~NearestPointTree();

    // Its number; of equally near ones the lowest. -1 without points.
    int Nearest(const Vec3& place) const;
    // The nearest `count`, or all when there are fewer: the nearest first, equal ones by number.
    void Nearest(const Vec3& place, int count, std::vector<NearPoint>& found) const;
    // All that are at most this far away, in no special order, which is always the same.
    void Within(const Vec3& place, float radius, std::vector<NearPoint>& found) const;

private:
    struct Index;
    std::unique_ptr<Index> index; // null without points
};
