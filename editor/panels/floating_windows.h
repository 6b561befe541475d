#pragma once

// The windows that lie over the 3D view, and their order. One lists the undo steps, one has the
// colours for painting, one the map of the current object.
//
// A window is a row in floating_windows.cpp. Its functions get the body, below the title bar, and
// what the mouse does in it.

#include <array>

#include "editor/canvas/canvas.h"
#include "engine/math/vectors.h"

struct EditorProgram;

enum FloatingWindowId : int { noFloatingWindow = -1, mappingWindow, actionListWindow, paintWindow };
constexpr int floatingWindowCount = 3;

// The program's share.
struct FloatingWindows {
    // The front one first.
    std::array<FloatingWindowId, floatingWindowCount> floatingWindowOrder = {
        noFloatingWindow, noFloatingWindow, noFloatingWindow};
    FloatingWindowId floatingWindowRaiseRequest = noFloatingWindow; // by a press on it
    std::array<Vec2, floatingWindowCount> positions; // of the bodies, in pixels, within the view
    bool arePlaced = false;                          // each has had its first position

    FloatingWindowId dragged = noFloatingWindow; // by its title bar
    FloatingWindowId held = noFloatingWindow;    // a button went down in its body, and is down
    bool isRightHeld = false;                    // the right one
    Vec2 windowDragLast;                         // the pointer in the last frame
};

struct WindowMouse {
    Vec2 pointer;
    bool isOver = false;  // the pointer is on the body, and on no window before it
    bool pressed = false; // in this frame
    bool held = false;    // since a press in the body, wherever the pointer is now
    bool rightPressed = false, rightHeld = false;
};

// It comes to the front, unless it is listed already.
void FloatingWindowPush(FloatingWindows& windows, FloatingWindowId id);
void FloatingWindowRemove(FloatingWindows& windows, FloatingWindowId id);
// The window that asked for it changes places with the front one.
void FloatingWindowApplyRaise(FloatingWindows& windows);

// In each frame: lists the open ones, gives them the mouse, and draws them from back to front.
void DrawFloatingWindows(EditorProgram& program);

// The panels' scale, or a smaller one at which so many points have room in these pixels.
float ScaleWithin(const EditorProgram& program, float points, float pixels);

// ---- "Spray Colors"

Vec2 PaintWindowSize(EditorProgram& program);
void DrawPaintWindow(EditorProgram& program, Canvas& canvas, const PixelBox& body,
                     const WindowMouse& mouse);
