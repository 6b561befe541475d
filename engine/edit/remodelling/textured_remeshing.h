#pragma once

// Long work that puts a new mesh in the place of an object, with a new texture for it.

#include "engine/edit/core/edit.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/view_baking.h"

struct RemeshWork {
    Object3D& copy;                               // of the object; the work may spoil it
    std::vector<std::unique_ptr<Object3D>> quads; // see RemeshOptions
    PictureOfTexture pictureOf;                   // several threads may ask
    int texture = -1;                             // number that the new texture will have; -1: none
    JobControl& control;
};

struct Remeshed {
    std::unique_ptr<Object3D> mesh; // null: the object stays as it is
    BakedSurface baked;             // becomes the texture; without a picture: there is none
    std::string message;            // shown in a box
};

struct RemeshOptions {
    std::string tip;
    bool needsTexture = true;  // refused when all numbers are used
    bool withQuads = false;    // copies of the added objects, in the space of the object
    bool keepsNormals = false; // the new mesh is as smooth as the old one
    ShapeIs shape = ShapeIs::Other;
};

// The work gets and makes faces that look out of the body, however the object is stored. The
// vertices of a mesh with a skeleton follow the bones of those that were nearest before.
using TexturedRemesh = std::function<Remeshed(RemeshWork&)>;
Outcome RemeshTexturedLater(Edit& edit, ObjectRef object, const TexturedRemesh& remesh,
                            const RemeshOptions& options);
