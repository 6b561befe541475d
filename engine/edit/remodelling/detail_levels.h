#pragma once

// The lower-detail versions of added objects, which are drawn in their place from afar. Objects
// with vertex keys get none, nor do those that an impostor stands for.

#include "engine/edit/core/edit.h"

struct Object3D;
struct SceneRecord;

struct DetailOptions {
    int percent = 50; // of the faces that it keeps
    bool keepsBorders = false;
    bool fromActual = false;    // reduces the version that the object has, where it has one
    bool weldsNearMaps = false; // not only vertices with the same map coordinates
};
// For the targets; in face mode only the selected faces are reduced.
Outcome CreateDetailLevels(Edit& edit, const DetailOptions& options);

// A copy of a bank object, for the current object.
Outcome SetDetailLevelFromBank(Edit& edit, int bank);

Outcome DeleteDetailLevels(Edit& edit); // of the targets

// The marked objects in a multiple selection, else all added ones.
Outcome DeleteAllDetailLevels(Edit& edit);

struct ReplaceByDetailOptions {
    int newPercent = 0;      // of a new version of the result; 0: it gets none
    bool spareAlpha = false; // no new version where a texture has transparent pixels
};
Outcome ReplaceByDetailLevels(Edit& edit, const ReplaceByDetailOptions& options);

// Whether any texture that the object shows has transparent pixels.
bool ObjectUsesTransparentTexture(const SceneRecord& scene, const Object3D& object);
