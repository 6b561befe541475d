#pragma once

// The window "Mapping Edition": the map of the current object's selected faces over their texture.
// Its points are selected with the left button, and moved or turned with the right one; the corners
// of the box around them scale and turn them.

#include "editor/panels/floating_windows.h"

struct EditorProgram;

enum class MapAction {
    ZoomIn,
    ZoomOut,
    Up,
    Down,
    Left,
    Right,
    Detach,      // the selected points from other faces
    Planar,      // each face as it is seen along its main axis
    PlanarView,  // all along the main axis of the view
    Cylindrical, // around the object
    Align4,      // to multiples of so many texels
    Align8,
    Align16,
    Align32,
    Half, // as large, around their middle
    Quarter,
    Fit,    // shows the selected points
    Plain,  // shows the whole texture
    Merge,  // to one place
    Store,  // remembers their middle
    Read,   // moves them there
    Gather, // all selected faces as small triangles there
    ToLeft,
    ToRight,
    ToTop,
    ToBottom,
    SelectAll
};
// On the current object; edits are undo steps.
void RunMapAction(EditorProgram& program, MapAction action);

bool IsPointerOnMap(EditorProgram& program);
// It is, and the map reads this key.
bool IsKeyOfMap(EditorProgram& program, int key);

Vec2 MappingWindowSize(EditorProgram& program);
void DrawMappingWindow(EditorProgram& program, Canvas& canvas, const PixelBox& body,
                       const WindowMouse& mouse);
