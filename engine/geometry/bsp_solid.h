#pragma once

// The volumes in the shadow of a light, as BSP trees, which tell quickly whether a point lies
// outside all of them. Any number of threads may ask a solid at a time.

#include <array>
#include <span>
#include <vector>

#include "engine/geometry/box_tree.h"
#include "engine/geometry/face_partition_tree.h"
#include "engine/geometry/footprint_grid.h"

// A polygon of a volume's surface, in triangles.
struct ElementGroup {
    std::vector<std::array<Vec3, 3>> elements;
    Vec3 normal; // of any length, into the volume
    Vec3 point;  // in the polygon's plane
};

using BspVolume = std::vector<PartitionNode>; // the root first; what lies in front of all is inside

// Directions from a lamp, or places across the rays of daylight and how far the rays have come.
struct LightView {
    Vec3 light; // position, or direction of the rays
    bool isDirection = false;
    Vec3 across, up;    // of unit length, at right angles to the rays
    float farthest = 0; // where the last caster stands on its ray
};

struct BspSolid {
    Vec3 origin; // in the world, from which all of it counts; not 0 0 0 for what stands far away
    std::vector<BspVolume> volumes;
    LightView view;
    BoxTree tree;       // over the volumes in this view; empty: all of them are asked
    FootprintGrid grid; // of daylight: over the tree's first level, for single points
};

// Whether every polygon lies in front of all planes, as far as rounding lets it.
bool IsConvexVolume(std::span<const ElementGroup> groups);

// The polygons' planes divide space in the order they come. Convex volumes are quicker to ask, and
// safe from rounding, which can leave others without an end where a sliver is cut off.
BspVolume MakeBspVolume(std::span<const ElementGroup> groups);
// The same for one of which IsConvexVolume is true.
BspVolume MakeConvexBspVolume(std::span<const ElementGroup> groups);
inline void BuildBspVolume(BspSolid& solid, std::span<const ElementGroup> groups) {
    solid.volumes.push_back(MakeBspVolume(groups));
}

// After the last volume: only the few volumes are asked then that the light sees in front of the
// point. The light is a position, or the direction of its rays. casters: for each volume the
// corners of the faces that throw it.
void IndexBspVolumes(BspSolid& solid, const Vec3& light, bool isDirection,
                     std::span<const std::vector<Vec3>> casters);

// Of a point in the world. One on the surface of a volume lies inside it.
bool IsPointOutsideBspVolumes(const BspSolid& solid, const Vec3& worldPoint);

// The volumes that can reach what lies between these points, which count from the origin as they do,
// in ascending order.
std::vector<int> FindBspVolumesNear(const BspSolid& solid, std::span<const Vec3> points);
