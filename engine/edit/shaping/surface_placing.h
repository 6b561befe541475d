#pragma once

// Puts copies of the replicate onto the surface of the current object, so that they stand on it
// whichever way it looks.

#include "engine/edit/core/edit.h"

constexpr float leastToolScale = 0.2f, mostToolScale = 32;

// A share of the workbench: how the next copies stand.
struct SurfacePlacing {
    float toolScale = 1;
    float toolAngleX = 0, toolAngleY = 0;   // degrees
    float toolOffsetX = 0, toolOffsetZ = 0; // along the surface
    uint64_t optimizedObject = 0;           // the user knows that its surface is simplified
};

// Where a copy goes: a point of the current object's surface in the world.
struct SurfaceSpot {
    Vec3 point, normal; // the normal looks away from the surface
    int face = 0;       // of the current object
};

enum class ReplicateCut { None, Cut, Flatten, ShortFlatten };
struct SurfaceCopy {
    bool sinks = false;                    // its origin lies on the point, and not its underside
    bool isFlat = false;                   // its open border is pressed flat
    bool follows = false;                  // it follows the relief
    bool reachesFar = false;               // also where that lies far from the copy
    bool mindsGroup = false;               // and gives way to what its group has there
    ReplicateCut cut = ReplicateCut::None; // it ends with the flat part that it stands on
    bool wholePart = false;                // with all that is connected to the face
};

// From the replicate's space into the world. There must be one.
Mat4 SurfacePlacement(Edit& edit, const SurfaceSpot& spot, bool sinks);

// On a figure the copy becomes part of its mesh, and follows the bone of the face.
Outcome PlaceOnSurface(Edit& edit, const SurfaceSpot& spot, const SurfaceCopy& options);
