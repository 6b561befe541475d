#pragma once

// On which side of a surface that encloses nothing a point lies: the one to which the nearest place
// on it looks. Beyond its border the surface goes on as it ends.

#include <cstdint>
#include <unordered_map>

#include "engine/geometry/box_tree.h"
#include "engine/geometry/real3.h"
#include "engine/geometry/surface.h"

class SheetSides {
public:
    explicit SheetSides(const Surface& sheet); // which has to outlive it

    // Along the normal; below 0: behind it. Without faces there is nothing behind. Any number of
    // threads may ask.
    double DistanceInFront(const Vec3& point) const;

private:
    struct NearestPlace;
    void Search(const Real3& point, int level, int parent, NearestPlace& nearest) const;
    Real3 NormalAt(const NearestPlace& place) const;

    const Surface& sheet;
    BoxTree tree;
    // Where faces meet, all of them count: at corners by their angles there.
    PackedArray<Real3> placeNormals;
    std::unordered_map<uint64_t, Real3> edgeNormals;
};
