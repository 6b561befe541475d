#pragma once

// Impostors are added objects that are drawn as copies of another one, their base, which they name
// in their text. They cost next to nothing.

#include "engine/edit/core/edit.h"

struct Object3D;

// Whether both look the same at the same place.
bool SameGeometry(const Object3D& object, const Object3D& other);

// Grouping and restoring wait until the objects themselves are shown, not their baked light.

// Copies of an added object become its impostors: small boxes named "TAG..." that stand where the
// copies stood.
Outcome GroupSelectedForImpostors(Edit& edit); // those of the current one
Outcome GroupAllForImpostors(Edit& edit);      // of all; selected objects never become bases

// They become full copies of their base again.
Outcome RestoreImpostors(Edit& edit);

// Impostors and their bases are set down on the selected objects where these lie under them.
Outcome SetImpostorsToGround(Edit& edit);

struct PopulateOptions {
    int percent = 10;          // of the selected vertices, a measure of the density
    bool isHorizontal = false; // the copies lean towards the horizontal
    bool thinsOut = false;     // far fewer, the more so the larger the object
    bool allowsMany = false;   // more than 256 stay single objects
};
// Copies of the replicate stand on selected vertices. On a figure they become part of its mesh.
Outcome PopulateFromReplicate(Edit& edit, const PopulateOptions& options);
