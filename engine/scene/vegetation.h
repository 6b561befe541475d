#pragma once

// Plants. Projects store their parameters and places; the meshes are generated from these after
// each load, and plants with equal parameters share them.

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/render/vertex_buffer.h"

constexpr int vegetalTextureCount = 5;

struct VegetalParams {
    int depth = 3; // last level of branches; its pieces are the leaves
    float height = 1;
    float scale = 0.5f;     // length of a branch to that of the one it grows from
    float strength = 0.05f; // radius of a branch to its length
    float leaf = 0.7f;      // how many branches grow from one
    float sizeLeaf = 1.5f;  // half a side; not positive: there are no leaves, and no shadow
    int lod = 12;           // sides of branches
    int distort = 50;       // degrees
    float noding = 0.6f;    // where the first branch grows, as a fraction of the length
    float size = 5;         // length of the trunk
    int leafLevel = 3;      // first level of leaf clusters
    float twirl = 0;
    std::array<float, 6> further = {}; // stored with the project
    // Texture slots of the first levels.
    std::array<int, vegetalTextureCount> textures = {};
    std::array<int, vegetalTextureCount> bumpTextures = {};
};

struct VegetationLevel {
    std::shared_ptr<Object3D> mesh; // around the plant's foot; null: empty, or let go after loading
    std::shared_ptr<VertexBuffer> buffer; // null: empty
    int texture = 0;
    int bumpTexture = 0;
};

// One of a plant's two forms: a fine one, and a coarse one for afar and for rays.
struct VegetationObject {
    std::vector<VegetationLevel> levels; // from the trunk to the leaves: depth + 1
    Vec3 position;
    Vec3 boundsMin, boundsMax;   // of all levels, from the position on
    Vec3 deepestMin, deepestMax; // of the leaves

    // In the world, when it was asked for first.
    bool worldBoxValid = false;
    Vec3 worldBoxMin, worldBoxMax, worldBoxCentre;

    int windMode = 0; // 1: it sways, and so takes no part in shadow volumes
    Vec3 swayAngles;  // Euler degrees
    bool drawLastLevelOnly = false;
    bool metaballTrunk = true; // the wood is one smooth surface
};

struct Vegetal {
    VegetalParams params;
    std::shared_ptr<VegetationObject> displayed; // fine; its place and box are the plant's
    std::shared_ptr<VegetationObject> traced;    // coarse
    int shadowSize = 0;                          // side of its shadow map; 0: none
    std::vector<uint8_t> shadowCoverage;         // the map, kept for reloads of textures
};

inline bool HasLeaves(const Vegetal& vegetal) {
    return vegetal.params.sizeLeaf > 0;
}
