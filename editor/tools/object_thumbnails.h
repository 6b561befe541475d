#pragma once

// Small turned pictures of meshes that are in no table, drawn straight over the view.

#include <memory>

#include "editor/canvas/canvas.h"
#include "engine/math/vectors.h"

struct EditorProgram;
struct Object3D;
struct VertexBuffer;

struct ThumbnailBuffer {
    uint64_t stamp = 0; // of the mesh
    float radius = 0;   // around the middle of its box
    Vec3 centre;
    std::shared_ptr<VertexBuffer> buffer;
};

// Makes the buffer when the mesh is another one than before, or has changed. A ghost is what a
// click would place.
void RefreshThumbnail(EditorProgram& program, ThumbnailBuffer& thumbnail, const Object3D& mesh,
                      bool isGhost = false);

// Outside of BeginCanvas. Boxes that don't lie wholly in the view are left out.
void DrawThumbnail(EditorProgram& program, const ThumbnailBuffer& thumbnail, const PixelBox& box);
// The same for one that turns, from frame to frame, under a light that stays. It must be fresh.
void DrawTurningThumbnail(EditorProgram& program, const ThumbnailBuffer& thumbnail,
                          const Object3D& mesh, const PixelBox& box, float turnDegrees);
