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
};

// Of the current object.
Outcome PrepareObjectForPainting(Edit& edit, const PaintingPreparation& options);

// Some of its faces show a part of a picture. Small ones of a single colour don't count: objects
// share them, and a brush would cover them whole.
bool IsReadyForPainting(const SceneRecord& scene, const Object3D& mesh);
