#pragma once

// Adds single triangles to the current object.

#include <array>

#include "engine/edit/core/edit.h"

struct NewFace {
    std::array<int, 3> vertices = {}; // of the current object; ~v: vertex v of the second one
    int texture = -1;                 // -1: that of the object's last face
    bool isAdded = false;             // both are added objects, not world objects
};
// A vertex of the second object is copied first.
Outcome CreateFace(Edit& edit, const NewFace& face);
