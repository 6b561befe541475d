#pragma once

// Makes objects of what a crossing surface leaves on either side.

#include <memory>

#include "engine/geometry/surface_crossing.h"

struct Object3D;

// The part of the object's surface that lies behind the cutter, or in front of it. Crossed faces
// are cut along the line; their pieces come first and keep the textures and numbers of the face,
// and map coordinates and vertex keys continue across the cuts. Vertices that no face uses go.
// Null: nothing lies on this side.
//
// A cutter that runs through itself has parts that lie behind it twice. There faces come turned
// round or more than once, so that closed surfaces still give closed pieces: each body of an object
// gets a wall of its own. WithJoinedParts makes one body of a cutter beforehand.
std::unique_ptr<Object3D> BuildPiece(const Object3D& object, const Surface& surface,
                                     const SurfaceCrossing& crossing, bool behind);
