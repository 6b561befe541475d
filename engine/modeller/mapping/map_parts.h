#pragma once

// Changes the map that an object has, part by part. Parts are connected faces, those that only
// touch through split vertices apart unless it says so; when faces are marked, only these count.

#include <memory>

#include "engine/math/vectors.h"
#include "platform/basics/random_table.h"

struct Object3D;

// Gives every part the whole map, upright: v runs down along its longest side, or up and down as
// little as it leans. For cards of fur, leaves and tiles. Returns the next number of a part.
int PlanarCloseFur(Object3D& object);

// Turns each part with selected faces about its top, where v is near 1, until the way from there to
// its bottom lies along its normal. topOnly: the rest stays.
void TurnPartsByMapUp(Object3D& object, bool topOnly);

// Moves the parts by chance to the next repeat of their texture, so that they don't all show the
// same place of it. Nothing stays selected.
struct DispatchOptions {
    int threshold = 500; // in thousandths: how many parts stay in u, and in v
    // Each only along one axis: u, or v when one of them reaches a u of 1.1 already.
    bool oneAxis = false;
};
void DispatchMappingCoordinates(Object3D& object, const DispatchOptions& options,
                                RandomCursor& random);

// Each part shrinks a little about its middle, so that it doesn't show what repeats.
void AdaptMappingToClamp(Object3D& object);

// v tells how far a face is from the selected ones, from 0 for those to nearly 1. Nothing stays
// selected.
void MapRingDistance(Object3D& object);

// Gives the selected faces vertices of their own, so that a change of their map leaves the others
// alone. These vertices are selected then, and no others.
void DetachMarkedFaces(Object3D& object);

// The face with the longest shortest edge among those that look aside from the middle of the
// object, which is turned by these degrees. side is 1 or -1. 0: there is none.
int ChooseBreakFace(const Object3D& object, const Vec3& degrees, float side);

// Cuts edges of more than 2 units, and gives every face vertices of its own, whose map begins
// between -1 and 0. Null: there would be too many faces.
std::unique_ptr<Object3D> TessellateMapCoordinates(const Object3D& object);
