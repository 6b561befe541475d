#pragma once

// What an object needs before it can be painted: a map on which no two faces share a place, and a
// texture of its own.

#include "engine/edit/core/edit.h"

struct Object3D;
struct SceneRecord;

struct PaintingPreparation {
    bool mapping = false;
    bool newTexture = false; // 1024 x 1024, white where the object didn't show a plain colour
    bool newBump = false;    // with it, for its relief
    bool keepsFaces = false; // also those that only divide a flat side
};

// The current object. If a part of it shows a picture already, that part stays as it is.
Outcome PrepareObjectForPainting(Edit& edit, const PaintingPreparation& options);

// All that it shows are pictures. Small ones of a single colour don't count: objects share them,
// and a brush would cover them whole.
bool IsReadyForPainting(const SceneRecord& scene, const Object3D& mesh);

// For an operation that is about to paint the current object: prepares it unless it is ready.
Outcome GiveOwnPicture(Edit& edit);
