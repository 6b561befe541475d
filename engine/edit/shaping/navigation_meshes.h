#pragma once

// Simple meshes that stand for objects in collisions and path finding. A navigation marker is an
// added object named after the one it belongs to ("NAV5", "NAVADD5"); games find it by this name.
// A new one takes the place of the one that the object has.

#include "engine/edit/core/edit.h"

enum class NavigationBox {
    Bounds,        // around the object
    SelectedFaces, // around these, and a fifth smaller; without any around all
    OtherTextures  // the same around all faces but those with a texture
};
struct NavigationBoxOptions {
    NavigationBox kind = NavigationBox::Bounds;
    int texture = 0; // for OtherTextures
};
// One upright box for each selected object.
Outcome CreateNavMeshes(Edit& edit, const NavigationBoxOptions& options);

// Boxes that lie the way the object's parts do: up to 4, up to 16, or one smooth surface of tubes.
// With selected faces only around these.
enum class OrientedBoxes { Low, High, Meta };
Outcome CreateOrientedBoxesNavMesh(Edit& edit, OrientedBoxes detail);
