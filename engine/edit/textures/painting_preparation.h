#pragma once

// What an object needs before it can be painted: a map on which no two faces share a place, and a
// texture of its own.

#include "engine/edit/core/edit.h"

struct PaintingPreparation {
    bool mapping = false;
    bool newTexture = false; // white, 1024 x 1024
    bool newBump = false;    // with it, for its relief
};

// Of the current object.
Outcome PrepareObjectForPainting(Edit& edit, const PaintingPreparation& options);

// Some of its faces show a picture. The blank one of new objects doesn't count, which they share.
bool IsReadyForPainting(const SceneRecord& scene, const Object3D& mesh);
