#pragma once
// Selects faces of the current object by where they lie. Faces are what is selected afterwards.
#include "engine/edit/core/edit.h"

// Where two surfaces lie on each other back to back: the faces that are seen from outside.
Outcome SelectDiscriminateDoubles(Edit& edit);
// The same, but the whole inner one of the two surfaces, and every surface that has no double.
Outcome SelectGroupDoublons(Edit& edit);
// All that is connected with the selected faces on their side of such a double surface.
Outcome TagDoublons(Edit& edit);

struct DuplicateFaces {
    bool reversed = false; // back to back, of which the upper one is selected; else the same way
    bool onlyTransparent = false; // their texture has transparent pixels there
};
// One of each two faces with the same corners.
Outcome TagDuplicateFaces(Edit& edit, const DuplicateFaces& options);

// The regions beyond the selected faces, along the longest way from them.
Outcome SelectDeeperFollowing(Edit& edit);
