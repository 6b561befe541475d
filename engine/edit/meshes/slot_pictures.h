#pragma once
// The pictures under the faces of a scene.
#include <map>

#include "engine/image/texture_slots.h"
#include "engine/image/triangle_texels.h"
#include "engine/mesh/object3d.h"

// Pixels that a slot has let go are read from its stored copy, once. The scene has to outlive it.
class SlotPictures {
public:
    explicit SlotPictures(const SceneTextures& scene) : textures(scene) {}

    const ImageBuffer& operator[](int slot); // empty: the slot has none

private:
    const SceneTextures& textures;
    std::map<int, ImageBuffer> stored;
};

// The map coordinates of a face's vertices.
MapTriangle VertexMapOf(const Object3D& mesh, const ObjectFace& face);
