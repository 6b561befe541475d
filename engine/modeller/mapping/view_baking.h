#pragma once

// Textures of an object's own that show another surface: cut into charts, drawn, packed and mapped.
//
// Both operations map the target to the picture that they return, with this texture. An empty one:
// the target has no faces or too many charts; then its map may be spoilt, so work on a copy.

#include <array>
#include <functional>
#include <optional>

#include "engine/image/image_buffer.h"
#include "engine/modeller/mapping/texture_islands.h"
#include "platform/jobs/jobs.h"

struct Object3D;

// ---- How the source looks from outside each chart

struct ProjectedBake {
    int size = 256;         // pixels of a chart as long as the target's diagonal
    bool withBones = false; // the target's vertices follow the bones of what they show
    float reach = 0;        // what lies this far before a chart is seen at least
};

// The source stands in the target's space, and its faces look the same way. Where nothing of it is
// seen, the texture is transparent.
ImageBuffer BakeProjectedTexture(Object3D& target, const Object3D& source,
                                 const PictureOfTexture& pictureOf, const ProjectedBake& options,
                                 int texture);

// ---- What lies at the target's own surface, for meshes that were built anew

// The colour at a point of the target's surface, R, G, B, A; nothing: there is none. Several
// threads ask at the same time.
using ColourAt =
    std::function<std::optional<std::array<uint8_t, 4>>(const Vec3& point, const Vec3& outward)>;

struct SurfaceBake {
    // Its nearest faces show, as far away as a twentieth of the target's diagonal. Null: none.
    const Object3D* source = nullptr;
    PictureOfTexture pictureOf; // of the source's textures; asked for on several threads
    ColourAt colourAt;          // goes before the source; may be empty
    // The target as it was, with its former map in the faces' corners and this picture: mixed in
    // by a third. Null: it isn't.
    const Object3D* previous = nullptr;
    const ImageBuffer* previousPicture = nullptr;

    int size = 4096; // pixels of a chart as long as the target's diagonal
    bool withHeights = false;
    JobControl* control = nullptr;
};

struct BakedSurface {
    ImageBuffer picture;
    ImageBuffer heights; // grey: how far the source lies above the target, the highest place white
};
// Texels that nothing gives a colour take that of their neighbours or of the nearest vertex.
BakedSurface BakeSurface(Object3D& target, const SurfaceBake& bake, int texture);

// Heights from low to high as 0 to 255.
uint8_t QuantizedHeight(float height, float low, float high);
