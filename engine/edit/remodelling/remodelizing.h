#pragma once

// Builds the surface of the current object anew and gives it the colours that it had. All of it is
// long work, and needs a single selection.

#include "engine/edit/core/edit.h"

// ---- From the space that the object encloses: closed, with even faces

enum class VoxelLook {
    Colours, // a small texture with the colours in each direction
    Map,     // the old textures, under the same places
    Texture  // a texture of its own with all that was seen
};
struct VoxelRemeshOptions {
    int level = 0; // 0 to 3: finer
    VoxelLook look = VoxelLook::Colours;
    bool withHeights = false; // the new texture gets a bump map
};
Outcome RemodelizeVoxels(Edit& edit, const VoxelRemeshOptions& options);

// ---- With fewer faces, and a new texture that shows the old ones

struct TexturedReduction {
    int percent = 50;       // of the faces stay; 100: all
    bool withEdges = false; // open borders are reduced, too
    bool withHeights = false;
};
Outcome RemodelizeReduce(Edit& edit, const TexturedReduction& options);

// ---- The same faces with a texture of their own

Outcome CalculateTextureFromTopology(Edit& edit);
// Shows what the second object shows at the same place: in each one's own space or in the world,
// wherever they lie closer to each other.
Outcome TextureFromSecondObject(Edit& edit, bool withHeights);
// Shows the pictures that stand around it as added objects.
Outcome TextureFromAddedObjects(Edit& edit);

// ---- Clouds of points among the world objects become meshes

struct CloudRemeshOptions {
    int quality = 0;               // 0 to 3: finer
    bool fromAddedObjects = false; // colours as above, else those of the points
};
Outcome RemeshCloudByVolume(Edit& edit, const CloudRemeshOptions& options);
