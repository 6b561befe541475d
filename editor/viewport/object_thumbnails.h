#pragma once

// Small pictures of objects that turn slowly, for the browsers of banks and replicates.

#include <cstdint>
#include <memory>

#include "engine/mesh/object3d.h"

struct EditorProgram;

// What the next frame needs again; each thumbnail has its own.
struct ObjectThumbnail {
    uint64_t madeFrom = 0; // the mesh
    std::shared_ptr<VertexBuffer> buffer;
    float middle = 0, height = 0; // y of the middle, and half the height
    float depth = 0;              // how wide it may be while it turns
};

// Into a square on the screen, over what is there. Asks for the next frame.
void DrawObjectThumbnail(EditorProgram& program, ObjectThumbnail& thumbnail, const Object3D& object,
                         int x, int y, int side);
