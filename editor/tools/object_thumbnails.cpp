#include "editor/tools/object_thumbnails.h"

#include <algorithm>

#include "editor/state/editor_program.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/mesh/measures.h"

namespace {

constexpr float usualTurn = 30; // degrees

// The object is made small and stands right before an eye of its own, so that nothing of the scene
// hides it.
void DrawTurned(EditorProgram& program, const ThumbnailBuffer& thumbnail, const PixelBox& box,
                float turnDegrees) {
    constexpr float distanceOfNearPlane = 5, filledPart = 0.95f, largestOfDistance = 0.75f;
    RenderDevice& device = program.device;
    const EditorLayout& layout = program.layout;
    const int x = static_cast<int>(box.x), y = static_cast<int>(box.y);
    const int width = static_cast<int>(box.width), height = static_cast<int>(box.height);
    if (std::min(width, height) < 1 || x < 0 || y < layout.viewTop ||
        x + width > layout.viewportWidth || y + height > layout.viewportHeight ||
        !(thumbnail.radius > 0)) {
        return;
    }
    ResetViewStates(device);
    SetViewport(device, x, y, x + width, y + height);
    const int seen = std::max(layout.viewportWidth / 3, 1); // through a longer lens than the view
    SetProjectionForSize(device, seen, seen);
    SetViewMatrix(device, {});
    const float distance = distanceOfNearPlane * device.nearPlane;
    const float part = std::min(filledPart / device.projectionMatrix[0], largestOfDistance);
    const float scale = part * distance / thumbnail.radius;
    Mat4 world;
    Mat4TranslateVec(world, -thumbnail.centre);
    Mat4Scale(world, scale, scale, scale);
    Mat4RotateEulerDegrees(world, 0, turnDegrees, 0);
    Mat4RotateEulerDegrees(world, -25, 0, 0);
    Mat4Translate(world, 0, 0, distance);
    SetWorldMatrix(device, world);
    DrawViewBuffer(program, thumbnail.buffer.get());
    SetEditorView(program);
}

} // namespace

void RefreshThumbnail(EditorProgram& program, ThumbnailBuffer& thumbnail, const Object3D& mesh,
                      bool isGhost) {
    if (thumbnail.stamp != mesh.changed.Stamp()) {
        const ObjectBounds box = VertexBounds(mesh);
        thumbnail = {.stamp = mesh.changed.Stamp(),
                     .radius = Vec3Length(box.max - box.min) / 2,
                     .centre = (box.min + box.max) * 0.5f,
                     .buffer = MakePreviewBuffer(program, mesh, isGhost)};
    }
}

void DrawThumbnail(EditorProgram& program, const ThumbnailBuffer& thumbnail, const PixelBox& box) {
    DrawTurned(program, thumbnail, box, usualTurn);
}

void DrawTurningThumbnail(EditorProgram& program, const ThumbnailBuffer& thumbnail,
                          const Object3D& mesh, const PixelBox& box, float turnDegrees) {
    if (thumbnail.buffer != nullptr) {
        LightPreview(*thumbnail.buffer, mesh, turnDegrees - usualTurn);
        DrawTurned(program, thumbnail, box, turnDegrees);
    }
}
