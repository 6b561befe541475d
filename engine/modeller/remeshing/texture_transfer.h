#pragma once

// Gives a mesh that was built anew a texture of its own, with the colours of what it was built
// from.

#include <vector>

#include "engine/modeller/mapping/view_baking.h"

struct Object3D;

struct TextureTransfer {
    // Stands in the target's space. Null: only the pictures around the object have colours.
    const Object3D* source = nullptr;
    bool fromPoints = false; // the source is a cloud whose vertices have colours
    // Pictures that were taken around the object, in the target's space (surface_colours.h). Where
    // they show it they go before the source.
    std::vector<const Object3D*> takenPictures;
    PictureOfTexture pictureOf; // asked for on several threads
    bool isLarge = false;       // as fine as possible, whatever textures the source has
    bool withHeights = false;   // of the source above the target
    // See SurfaceBake.
    const Object3D* previous = nullptr;
    const ImageBuffer* previousPicture = nullptr;
    JobControl* control = nullptr;
};

// Maps the target to the picture that it returns, with this texture. An empty one: no chart could
// be made, or the operation was cancelled; then the target's map may be spoilt.
BakedSurface TransferTexturesAfterRemesh(Object3D& target, const TextureTransfer& transfer,
                                         int texture);
