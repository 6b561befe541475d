#pragma once

// Puts what objects show into new textures. They look as before, and the old textures stay, as
// other objects may use them. Where textures repeat, the new one holds every repeat that is shown;
// refused when that is too much for one texture, or when no texture number is free.

#include "engine/edit/core/edit.h"

struct Object3D;

// The whole textures of all selected objects.
Outcome PackTexturesToSingle(Edit& edit);

// Only the parts that the current object shows, outside a multiple selection.
struct SeparateOptions {
    int mostTextures = 64;
    bool joinRows = false;    // parts with others in the same rows stay together
    bool ownTextures = false; // every part becomes a texture of its own
};
Outcome SeparateTextures(Edit& edit, const SeparateOptions& options);

// The current object shows how the second one looks from outside, in a texture of its own. Each is
// taken in its own space, so they may stand side by side.
struct ProjectionOptions {
    int size = 256;         // pixels across the object
    bool withBones = false; // its vertices follow the bones of what they show
    float reach = 0;        // what lies this far before it is seen at least
};
Outcome ProjectTexture(Edit& edit, const ProjectionOptions& options);
// The same for any object, from a mesh in the same space that looks outward.
Outcome ProjectTextureOnto(Edit& edit, ObjectRef object, const Object3D& source,
                           const ProjectionOptions& options);
