#pragma once
// The order of a mesh's faces, in which they are drawn and in which they appear when a mesh builds
// up: by how far they lie from the selected faces.
#include "engine/edit/core/edit.h"

enum class FaceOrder {
    Nearest, // first
    Wavy,    // the same, in waves along x and z
    Rings,   // the farthest ring of neighbours first, and what isn't connected last
};
// The current object, and its second mesh from the face nearest to the selection.
Outcome SortFacesFromSelected(Edit& edit, FaceOrder order);
