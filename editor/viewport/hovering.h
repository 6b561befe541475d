#pragma once

// The object under the resting pointer, and the dashed outline that shows it.

#include <optional>
#include <vector>

#include "engine/math/vectors.h"
#include "engine/scene/object_ref.h"

struct EditorProgram;
struct Object3D;
struct RenderDevice;

// In the device's view. Leaves what it finds in the view's `hover`.
std::optional<ObjectRef> PickObjectUnderCursor(EditorProgram& program);

// The same, unless a mode or a drag has the pointer, or it is outside the view.
void UpdateHover(EditorProgram& program);

// From the leftmost to the rightmost pixel of a shape, in a band of rows.
struct RowSpan {
    float left = 1e9f, right = -1e9f;
};
// For the rows 0, bandHeight, 2 * bandHeight ... of the device's view.
std::vector<RowSpan> FindRowSpans(const RenderDevice& device, const Object3D& shape,
                                  const Mat4& world, float bandHeight);

// An object that fills the view, or has the eye nearly inside it, gets none.
void DrawHoverOutline(EditorProgram& program, ObjectRef object);
