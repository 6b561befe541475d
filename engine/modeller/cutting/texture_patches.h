#pragma once

// Textured patches that lie just above a surface: a piece of it, or a flat square.
//
// Surface and patches stand in the world, at the origin and without rotation, with their faces
// turned to the eye. The tags of the surface's faces are working marks.

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

struct PatchSpot {
    int face = 0; // of the surface
    Vec3 point;   // on that face
};

struct PatchBrush {
    float size = 1;         // half the side of a square
    float angleDegrees = 0; // of the texture
    int16_t texture = 0;
};

// The faces that come nearer than two sizes, with the texture around the point. The vertices'
// colours have the alpha with which it fades towards that distance, and their tags are the numbers
// of those of the surface. Null: there are none.
std::unique_ptr<Object3D> MakeSpongePatch(Object3D& surface, const PatchSpot& spot,
                                          const PatchBrush& brush);

// The connected part of each face, from 0.
std::vector<int> LabelSurfaceParts(Object3D& surface);

struct FlatPatchLimits {
    std::span<const int> parts; // LabelSurfaceParts; the square ends where the part that was hit
                                // ends. Empty: it is whole
    bool continues = false;     // on the other parts nearby, as seen from the surface's middle
    Vec3 middle, eye;
};
std::unique_ptr<Object3D> MakeFlatPatch(Object3D& surface, const PatchSpot& spot,
                                        const PatchBrush& brush,
                                        const FlatPatchLimits& limits = {});
