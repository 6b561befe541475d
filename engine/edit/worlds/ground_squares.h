#pragma once

// What covers a ground comes into the scene in squares, which are culled and drawn on their own.

#include "engine/edit/core/edit.h"

struct Object3D;

constexpr int maximumSquareDepth = 8;

// The mesh, which counts from the point (near_copies.h), becomes added objects named "GRASS": one,
// or for each depth up to four times as many. Its faces come in runs of `facesPerPiece`, which stay
// together. The first of the new objects is the current one, and seen from near.
Outcome AddGroundSquares(Edit& edit, std::unique_ptr<Object3D> mesh, const Vec3& point,
                         int facesPerPiece, int depth);
