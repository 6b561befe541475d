#pragma once

#include "engine/image/image_buffer.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/texture_islands.h"

struct ProjectedBake {
    int size = 256;         // pixels of a chart as long as the target's diagonal
    bool withBones = false; // the target's vertices follow the bones of what they show
};

// A texture of the target's own that shows how the source looks from outside each of its charts:
// flat groups of faces. The source stands in the target's space, and its faces look the same way.
// Where nothing of it is seen, the texture is transparent.
//
// Maps the target there, with this texture. Empty: it has no faces or too many charts; then the map
// may be spoilt, so work on a copy.
ImageBuffer BakeProjectedTexture(Object3D& target, const Object3D& source,
                                 const PictureOfTexture& pictureOf, const ProjectedBake& options,
                                 int texture);
