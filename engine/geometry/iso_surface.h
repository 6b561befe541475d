#pragma once

// Turns a cube of byte samples into the surface where they equal a level: marching tetrahedra.
//
// Cells of a regular lattice are cut into five tetrahedra each. The surface is closed unless it
// leaves the lattice, and its normals point to where the samples are lower.

#include <cstdint>
#include <memory>
#include <span>

#include "engine/math/vectors.h"
#include "platform/jobs/jobs.h"

struct Object3D;

constexpr int maximumIsoCells = 2048; // along an axis

struct IsoSurfacePolygonizer {
    std::span<const uint8_t> field; // n * n * n voxels: x first, then y, then z
    // One direction for each voxel; or none. With them only those parts of the surface appear whose
    // normal goes along with the direction at a corner of their cell.
    std::span<const Vec3> guides;
    int n = 0;
    float level = 0;
    float cellSize = 1;  // of the lattice, in voxels; it covers (n - 2) / cellSize whole cells
    int refineSteps = 3; // that bring a vertex closer to the level than its edge's ends tell
};

// The surface, in voxels. Null: the field, the guides or the cell size don't fit, or the operation
// was cancelled.
std::unique_ptr<Object3D> PolygonizeIsoSurface(const IsoSurfacePolygonizer& polygonizer,
                                               JobControl* control = nullptr);

// The field at a point from 0 to n - 1, in voxels.
float SampleIsoField(const IsoSurfacePolygonizer& polygonizer, const Vec3& point);
