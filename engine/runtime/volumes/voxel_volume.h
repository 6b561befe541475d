#pragma once

// Cubes of voxels that scripts fill, combine and morph into each other. A voxel holds 0 to 255, and
// PolygonizeIsoSurface makes a surface of them.

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/math/vectors.h"

constexpr int maximumVolumeSide = 512;

// A copy shares its voxels with the original.
struct VoxelVolume {
    int dimension = 0;                           // voxels along a side; 0: there is no volume
    Vec3 min, max;                               // where it lies
    std::shared_ptr<std::vector<uint8_t>> cells; // x runs fastest, then y
};

// Of a voxel; it may lie outside.
struct VoxelPlace {
    int x = 0, y = 0, z = 0;
};

// All voxels are 0. The side is from 1 to maximumVolumeSide.
VoxelVolume MakeVolume(int side, const Vec3& min, const Vec3& max);

// Null: there is no such voxel.
uint8_t* VoxelAt(const VoxelVolume& volume, const VoxelPlace& place);

// What is less than the radius from the centre.
void FillVolumeBall(VoxelVolume& volume, const VoxelPlace& centre, int radius, uint8_t value);
// From the lower corner on, without the layers of the upper one. The last layer of the volume is
// never filled.
void FillVolumeBox(VoxelVolume& volume, const VoxelPlace& a, const VoxelPlace& b, uint8_t value);
// Without the voxel b itself.
void FillVolumeLine(VoxelVolume& volume, const VoxelPlace& a, const VoxelPlace& b, uint8_t value);

enum class VolumeOperation { Add, Average, Subtract, CutAway };
// Voxel by voxel. False: a or b is smaller than the result's volume, which stays as it is.
[[nodiscard]] bool CombineVolumes(VoxelVolume& result, const VoxelVolume& a, const VoxelVolume& b,
                                  VolumeOperation operation);

// The field on the way from a to b at the moment t, from 0 to 255. A larger ease lets it begin more
// slowly. Both volumes have the same size.
void BlendVolumes(const VoxelVolume& a, const VoxelVolume& b, int t, int ease,
                  std::vector<uint8_t>& field);

// Moves each voxel of the field by the step towards the volume, which is as large. True: some
// moved.
bool MorphTowardsVolume(const VoxelVolume& volume, int step, std::vector<uint8_t>& field);
// The largest difference of two voxels at the same place.
int VolumeDifference(const VoxelVolume& a, const VoxelVolume& b);
