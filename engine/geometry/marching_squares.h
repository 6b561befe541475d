#pragma once

// Flat meshes that follow the outline of a picture, by marching squares.
//
// Pictures have 4 bytes for each pixel, row by row. Only the first counts: a pixel is filled when
// it isn't 0. A grid looks at one pixel in so many; where it finds filled and empty ones side by
// side, the outline goes through the first pixel between them that differs.

#include <cstdint>
#include <memory>
#include <span>

#include "platform/basics/random.h"

struct Object3D;

struct MarchingPicture {
    std::span<const uint8_t> pixels;
    int width = 0, height = 0;
};

// In the plane of x and z, 8 units wide and high, around its mean vertex; mapped over the picture.
// The profile raises it: 1 dome, 2 ridge along x, 3 along z, 4 round dome, 5 and 6 round ridges, 7
// by the picture's brightness, others not at all. Null: nothing is filled, the grid is wider than
// the picture, or its bytes are missing.
std::unique_ptr<Object3D> BuildMarchingMesh(const MarchingPicture& picture, int grid, int texture,
                                            int profile);

// Flat, with the picture's middle at 0.
std::unique_ptr<Object3D> BuildSpriteOutlineMesh(const MarchingPicture& picture, int grid);

enum MarchingOption {
    marchingRelief = 1,        // raises the mesh by the blurred picture
    marchingScatterPieces = 2, // turns each connected piece about its middle
    marchingFanPieces = 3,     // turns each about the mesh's origin, in its plane of x and y
};
void ApplyMarchingOption(Object3D& mesh, const MarchingPicture& picture, int option,
                         RandomGenerator& random);
