#pragma once

// The volumes of a game, and the surface that was made of them last.

#include <map>

#include "engine/mesh/object3d.h"
#include "engine/runtime/volumes/voxel_volume.h"

struct VertexBuffer;

constexpr float usualVolumeLevel = 15.1f;

// What a bank keeps, too. Copies share the voxels.
struct VolumeSet {
    std::array<VoxelVolume, 32> volumes;
    int workingDimension = -1; // of all volumes that are made from now on; -1: any
    int morphEase = 2;         // see BlendVolumes
    float isoLevel = usualVolumeLevel;
    std::vector<uint8_t> workField; // that a surface was made of; morphs go on from it
};

// A run share.
struct ScriptVolumes : VolumeSet {
    std::map<int, VolumeSet> banks;
    int refineSteps = 3; // see IsoSurfacePolygonizer

    Vec3 position, rotation; // Euler degrees
    Vec3 scale = {1, 1, 1};

    Object3D surface;                     // around its mean vertex
    std::shared_ptr<VertexBuffer> buffer; // null: there is no surface
    bool wasMade = false;                 // it may be empty, as when something grows from nothing

    int morphLength = 0, morphSteps = 0; // differences of voxels: all, and how far the morph is
};
