#include "editor/viewport/object_thumbnails.h"

#include <algorithm>
#include <cmath>

#include "editor/state/editor_program.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "engine/mesh/measures.h"

namespace {

void Refresh(EditorProgram& program, ObjectThumbnail& thumbnail, const Object3D& object) {
    if (thumbnail.madeFrom == object.changed.Stamp()) {
        return;
    }
    const ObjectBounds box = VertexBounds(object);
    thumbnail = {.madeFrom = object.changed.Stamp(),
                 .buffer = MakePreviewBuffer(program, object, false),
                 .middle = (box.min.y + box.max.y) / 2,
                 .height = (box.max.y - box.min.y) / 2,
                 .depth = 2 * HorizontalRadius(object)};
}

} // namespace

void DrawObjectThumbnail(EditorProgram& program, ObjectThumbnail& thumbnail, const Object3D& object,
                         int x, int y, int side) {
    constexpr double degreesPerSecond = 12, wholeTurn = 360;
    constexpr float filledPart = 0.8f;
    constexpr float nearPlanes = 10; // so far away is the object's middle, before all of the scene
    Refresh(program, thumbnail, object);
    if (thumbnail.buffer == nullptr || side < 1) {
        return;
    }
    RenderDevice& device = program.device;
    ResetViewStates(device);
    SetViewport(device, x, y, x + side, y + side);
    SetProjectionForSize(device, side, side);
    // So far away that its nearest edge fits, and seen a little from above.
    const float halfDepth = thumbnail.depth / 2;
    const float distance =
        halfDepth + std::max(halfDepth, thumbnail.height) * device.projectionMatrix[0] / filledPart;
    const Vec3 eye = {0, thumbnail.middle - distance / 4, distance};
    Mat4 view, world;
    Mat4LookAlong(view, eye, Vec3{0, thumbnail.middle, 0} - eye, 0);
    // Everything shrinks towards the eye, which changes nothing but the depths.
    const float scale = nearPlanes * device.nearPlane / distance;
    Mat4Scale(view, scale, scale, scale);
    const double yaw = std::fmod(program.input.seconds * degreesPerSecond, wholeTurn);
    Mat4RotateEulerDegrees(world, 0, static_cast<float>(yaw), 0);
    SetViewMatrix(device, view);
    SetWorldMatrix(device, world);
    DrawViewBuffer(program, thumbnail.buffer.get());
    ResetViewStates(device);
    SetEditorView(program);
    RequestFrame(program);
}
