#pragma once

// The volumes in the shadow of a light, as trees of planes that tell quickly whether a point lies
// outside all of them. Any number of threads may ask a solid at a time.

#include <array>
#include <span>
#include <vector>

#include "engine/geometry/face_partition_tree.h"

// A polygon of a volume's surface, in triangles.
struct ElementGroup {
    std::vector<std::array<Vec3, 3>> elements;
    Vec3 normal; // of any length, into the volume
    Vec3 point;  // in the polygon's plane
};

using BspVolume = std::vector<PartitionNode>; // the root first; what lies in front of all is inside

struct BspSolid {
    std::vector<BspVolume> volumes;
};

// Adds a volume. The polygons' planes divide space in the order they come.
void BuildBspVolume(BspSolid& solid, std::span<const ElementGroup> groups);

// Points on the surface of a volume lie inside it.
bool IsPointOutsideBspVolumes(const BspSolid& solid, const Vec3& point);
