#pragma once

// Rebuilding objects out of bricks: which cells of a grid the next brick covers, and the brick.

#include <array>
#include <cstdint>
#include <vector>

#include "engine/edit/core/edit.h"

struct Object3D;
struct ObjectPlace;
struct SceneRecord;

struct VoxelOccupancyGrid {
    std::array<int, 3> size = {};
    std::vector<uint8_t> cells; // 1: occupied; z runs fastest, then y

    uint8_t& At(int x, int y, int z) {
        return cells[(static_cast<size_t>(x) * size[1] + y) * size[2] + z];
    }
};

// Brings the brick to the size 1 around its mean vertex, and gives its former size. A flat side
// stays flat.
Vec3 NormaliseBrickObject(Object3D& brick);

// Takes a run of cells that starts at this one and is occupied along its whole length out of the
// grid. Of several it depends on the chance, from 0 to 99, which one. Returns 1 to 3 for the x, y
// and z axis; 0: there is none.
int ClaimBrickRun(VoxelOccupancyGrid& grid, std::array<int, 3> start, std::array<int, 3> lengths,
                  int chance);

// A selected added object named "VOXELATE", whose place counts from the point (near_copies.h).
// False: the table is full.
[[nodiscard]] bool AddVoxelBrick(SceneRecord& scene, const Object3D& brick,
                                 const ObjectPlace& place, const Vec3& point, const Vec3& scale);
