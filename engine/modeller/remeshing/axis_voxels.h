#pragma once

// Which parts of space lie inside a mesh, found by rays along the three axes. It keeps only where
// the rays enter and leave, so its memory follows the surface.

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/jobs/jobs.h"

struct Object3D;

// n * n * n points over a box: the first lies at min, the last at the opposite corner. Places on it
// count in steps from min.
struct VoxelGrid {
    int n = 2;
    Vec3 min, step;

    Vec3 ToGrid(const Vec3& p) const {
        return {(p.x - min.x) / step.x, (p.y - min.y) / step.y, (p.z - min.z) / step.z};
    }
    Vec3 ToObject(const Vec3& p) const {
        return {min.x + p.x * step.x, min.y + p.y * step.y, min.z + p.z * step.z};
    }
};

// Around the object's vertices, with room for this part of half its diagonal on each side.
VoxelGrid GridAround(const Object3D& object, int n, float margin);

// A stretch of a ray inside the mesh, in steps of the grid.
struct RaySpan {
    float from = 0, to = 0;
    int entry = 0, exit = 0; // the faces there
    bool isSure = true;      // false: holes in the mesh have left the ray other ends, too
};

// The rays along one axis. Those along x stand in the order of their y, then z; along y of z, then
// x; along z of x, then y.
struct AxisRays {
    std::vector<int> firstSpan; // of each ray, and the end of the last
    std::vector<RaySpan> spans;

    std::span<const RaySpan> Ray(int number) const {
        return std::span(spans).subspan(firstSpan[number],
                                        firstSpan[number + 1] - firstSpan[number]);
    }
};

struct VoxelisedMesh {
    std::array<AxisRays, 3> rays; // along x, y and z
    bool facesOutward = true;     // most of its faces do
};

// Where closed parts overlap, the whole counts as inside. A ray that meets a single face runs on
// inside for as long as the face's edges are together.
VoxelisedMesh VoxeliseByAxisRays(const Object3D& mesh, const VoxelGrid& grid,
                                 JobControl* control = nullptr);

enum class VoxelVote {
    TwoAxes,         // what rays along two axes agree on is inside
    TwoAxesOrHanging // and so is what one ray is sure of, below other such cells: sheets that hang
};
// For each point of the grid (x first, then y, then z) how much of the cell around it lies inside,
// 0 to 255. Empty: the operation was cancelled.
std::vector<uint8_t> CountInside(const VoxelisedMesh& voxels, const VoxelGrid& grid, VoxelVote vote,
                                 JobControl* control = nullptr);
