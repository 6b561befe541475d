#pragma once
// Copies of what is selected: in the scene, as the replicate, and as the keys of a morph.

#include "engine/edit/core/edit.h"

struct Object3D;

struct DuplicateOptions {
    bool stays = false; // the copy of a single object stands on it
    float length = 1;   // or so far from it in y: less beside small ones. Lines say "TIMES 0.02"
    bool comesNear = false; // the camera does
};

// With their bones. The copy of a single object becomes the current one.
Outcome DuplicateObjects(Edit& edit, const DuplicateOptions& options);
// The selected faces or vertices in their modes, else the objects. The copies stand on the
// originals and are selected.
Outcome DuplicateSelection(Edit& edit, bool comesNear = true);

struct ObjectBanks;
// The mesh becomes the replicate; three earlier ones are remembered.
void RememberReplicate(ObjectBanks& banks, std::unique_ptr<Object3D> mesh);
// The replicate and one before it, counted from 0, change places. Does nothing if there is none.
void SwapReplicate(ObjectBanks& banks, int earlier);
// Each target in turn becomes it.
Outcome StoreReplicate(Edit& edit);

// One object in the place of the marked world objects, with a vertex key for each.
Outcome CompileToMorphObject(Edit& edit);
// A world object for each key in the place of the current object, side by side.
Outcome ExpandMorph(Edit& edit);
// The targets among the added objects keep the shape of their first key, and lose all keys.
Outcome RemoveVertexKeys(Edit& edit);
