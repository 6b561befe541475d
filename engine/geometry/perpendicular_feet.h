#pragma once

// Finds the triangle that a point lies straight before, on either side: the foot of its
// perpendicular lies within the triangle.

#include <array>
#include <span>
#include <vector>

#include "engine/geometry/box_tree.h"

struct PerpendicularFoot {
    int triangle = -1; // -1: there is none
    float distance = 0;
    std::array<float, 3> parts = {}; // of the corners
    Vec3 place;
};

// A bounding volume hierarchy with a cone around the normals of each box. Most boxes lie in a
// direction in which none of their triangles looks, so that a query is quick even if there is
// nothing near. Any number of threads may ask at the same time.
class PerpendicularTree {
public:
    explicit PerpendicularTree(std::span<const std::array<Vec3, 3>> triangles);

    // The nearest one within reach; of equally near ones the first. Those that stand across all of
    // the normals don't count.
    PerpendicularFoot FindNearest(const Vec3& point, float reach,
                                  std::span<const Vec3> normals) const;

private:
    struct Triangle {
        Vec3 origin, normal;
        Vec3 partB, partC; // dot (point - origin)
    };
    // Each normal, or its opposite, is at most this far from the axis. Cosine 0: any direction.
    struct Cone {
        Vec3 axis;
        float cosine = 0, sine = 1;
    };

    bool MayLieBefore(const Vec3& point, int level, int box) const;

    BoxTree tree;
    std::vector<Triangle> triangles;      // in the order of the tree
    std::vector<std::vector<Cone>> cones; // for each box of the levels above the triangles
};
