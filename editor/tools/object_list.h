#pragma once

// The list of world and added objects at the right edge of the 3D view. A click selects, with Ctrl
// several; a double click brings the camera near. Only the rows that are seen cost time.

#include <array>
#include <optional>

#include "editor/canvas/canvas.h"
#include "engine/scene/object_ref.h"

struct EditorProgram;

// A tab's share. Arrays have the world objects first, then the added ones.
struct ObjectList {
    float shownPart = 0;                      // 0 to 1; follows modes.worldTreeShown
    std::array<int, 2> objectListScroll = {}; // the first row
    std::optional<bool> draggedBar;           // true: that of the added objects
    ObjectRef lastSelection = {false, -1};
};

// One of its halves, when the list is open.
struct ObjectListHalf {
    PixelBox box; // its title and its rows
    PixelBox bar; // left of them
    float rowHeight = 0;
    int rows = 0; // that there is room for
};
ObjectListHalf LayOutObjectList(const EditorProgram& program, bool added);

void ToggleObjectList(EditorProgram& program);
// Before the view is drawn: slides, and takes the mouse while it is over the list.
void UpdateObjectList(EditorProgram& program);
void DrawObjectListPanel(EditorProgram& program);
