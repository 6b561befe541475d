#pragma once

// While T, S or R is held, three handles stand where the camera looks. Dragging one moves, scales
// or turns the selection about its axis, as one undo step.
//
// With the space bar, S scales an object evenly and R turns vertices ten times as fast. With Alt
// or N, T moves vertices in the frames of their normals. Ctrl, pressed during the drag, turns
// marked objects each by itself.

struct EditorProgram;

// In every frame, before the mouse tools, which rest while it is shown. The device has the 3D view.
void ApplyGizmo(EditorProgram& program);
