#pragma once

// Covers the faces of meshes with petals.

#include <functional>
#include <span>

#include "engine/runtime/particles/petals.h"

struct Object3D;

struct PetalCover {
    float density = 1; // petals to a length of 1 along a face's edges
    NewPetal petal;    // its kind, colour, lapse and texture
    // What the colour is multiplied by, at this place in the map of a texture. Not set: nothing.
    std::function<Vec3(int texture, Vec2 place)> colourOf;
    std::function<bool()> goesOn = [] { return true; }; // asked again and again
};

// The positions are those of the object's vertices. Only faces with a vertex that is marked are
// covered; without marks, all are.
void SamplePetalsOnFaces(PetalSystem& system, const Object3D& object,
                         std::span<const Vec3> positions, std::span<const uint8_t> marks,
                         const PetalCover& cover);
