#pragma once

// Turns and moves points so that they fit others, without bending them.

#include <span>
#include <vector>

#include "engine/math/vectors.h"

// Finds the nearest of many points in the time of its logarithm.
class NearestPointTree {
public:
    explicit NearestPointTree(std::span<const Vec3> points); // at least one
    int Nearest(const Vec3& place) const;                    // its number

private:
    void Sort(int first, int end, int axis);
    void Search(const Vec3& place, int first, int end, int axis, int& nearest, float& best) const;

    std::vector<Vec3> points;
    std::vector<int> order; // a balanced tree: the middle of each range parts the rest
};

// The transform under which points[i] comes closest to targets[i].
Mat4 FitPairsRigid(std::span<const Vec3> points, std::span<const Vec3> targets);
// The same for two clouds whose points have no partners yet: each takes the nearest one, again and
// again.
Mat4 FitPointsRigid(std::span<const Vec3> points, std::span<const Vec3> targets);
