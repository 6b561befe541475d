#pragma once

// Builds a mesh anew from the space that it encloses: closed, with even triangles, and without
// whatever lay inside.

#include <memory>

#include "engine/modeller/mapping/texture_islands.h"
#include "engine/modeller/remeshing/axis_voxels.h"

struct Object3D;

// Whether it is open and looks one way, as land does: such meshes enclose nothing.
bool IsSheet(const Object3D& mesh);
// With a back and walls it is a body. These are a few cells of a grid of n points thick: rays along
// a level sheet don't meet it.
std::unique_ptr<Object3D> BodyOfSheet(const Object3D& sheet, int n);

struct VoxelSurface {
    int n = 50; // points of the grid along each side of its box
    VoxelVote vote = VoxelVote::TwoAxes;
};

// The new surface lies on the old one where that is near, and its faces look the same way. It has
// no map and no textures. Null: the mesh encloses nothing, or the operation was cancelled.
std::unique_ptr<Object3D> BuildVoxelSurface(const Object3D& mesh, const VoxelSurface& options,
                                            JobControl* control = nullptr);

// The colours that the mesh has in each direction from its origin, for the map that MapSpherical
// makes.
ImageBuffer PaintSphericalColours(const Object3D& mesh, int size,
                                  const PictureOfTexture& pictureOf);
