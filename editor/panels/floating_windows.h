#pragma once

// The windows that lie over the 3D view, and their order. One of them lists the undo steps.

#include <array>

#include "engine/math/vectors.h"

struct EditorProgram;

enum FloatingWindowId : int { noFloatingWindow = -1, mappingWindow, actionListWindow, paintWindow };

// The program's share.
struct FloatingWindows {
    // The front one first.
    std::array<FloatingWindowId, 3> floatingWindowOrder = {noFloatingWindow, noFloatingWindow,
                                                           noFloatingWindow};
    FloatingWindowId floatingWindowRaiseRequest = noFloatingWindow; // by a press on its title bar
    bool drawingFrontWindow = false;
    Vec2 windowDragLast; // the pointer in the last frame of a drag

    Vec2 actionListPos; // of its body, in pixels; it is kept within the view
    bool actionListDragging = false;
};

// It comes to the front, unless it is listed already.
void FloatingWindowPush(FloatingWindows& windows, FloatingWindowId id);
void FloatingWindowRemove(FloatingWindows& windows, FloatingWindowId id);
// The window that asked for it changes places with the front one.
void FloatingWindowApplyRaise(FloatingWindows& windows);

// In each frame: lists the open ones, and draws them from back to front.
void DrawFloatingWindows(EditorProgram& program);
