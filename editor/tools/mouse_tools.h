#pragma once

// Decides in each frame what the mouse does in the 3D view: it asks the tools of
// mouse_tool_list.cpp in their order, until one of them ends the pass.
//
// To add a tool, write its function in a file of this folder and give it a line in that list.

#include <span>

#include "editor/state/editor_program.h"

struct SceneRecord;

// What tells a click from a drag, for all tools. Times are in 60ths of a second.
struct ClickTracker {
    bool buttonHeld = false;    // the left one, since a press in the view
    int clickCountdown = 0;     // counts the frames of a drag down; above 0 it may be a click
    bool clickReleased = false; // in this pass; the tool that takes the click clears it
    bool leftReleaseEdge = false;
    bool rightHeld = false, rightDragged = false;
    int pressX = 0, pressY = 0;
    int lastMouseX = 0, lastMouseY = 0; // at the end of the last pass
    float pickSuppressFrames = 0;       // negative after a drag: clicks don't pick yet
    float doubleClickTimer = 0;         // positive after a double click
};

// The program's share.
struct MouseToolState : ClickTracker {
    bool toolConsumed = false;        // a tool has used the mouse in this pass
    bool selectionDragActive = false; // in this pass, one drags a region: camera and clicks rest
    int gesture = 0; // of the tool that has the left button; see editor/history/gestures.h
    double lastPassSeconds = 0;
};

// What a tool gets. The device has the 3D view.
struct MousePass {
    EditorProgram& program;
    SceneRecord& scene;
    EditorModes& modes;
    MouseToolState& mouse;
};

enum class PassGoes { On, NoFurther };

struct MouseTool {
    bool (*isOn)(const MousePass&);
    PassGoes (*apply)(MousePass&);
    int undoStep = 0; // names the step from each left press to its release; 0: it opens none
};

// After the view is drawn, in every frame, wherever the pointer is. True: a tool used the mouse.
bool ApplyMouseTool(EditorProgram& program);
bool ApplyMouseTools(EditorProgram& program, std::span<const MouseTool> tools);
std::span<const MouseTool> MouseToolList();

// ---- For tools

bool IsKeyDown(const MousePass& pass, int key);
// For one that only sometimes changes the project, before it does, and for regions, before they
// select. The step ends when the left button is up. If something comes between, the button counts
// as up until its next press.
void OpenToolStep(MousePass& pass, int id);
// The left button went down in the view since the last pass. It may be up again.
bool IsPress(const MousePass& pass);
// The left button was released in this pass, without a drag.
bool IsClick(const MousePass& pass);
// Since the press. A hand that clicks moves the mouse a little.
bool IsBeyondTremble(const MousePass& pass);
void ConsumeClick(MousePass& pass);
// Of brushes that go by vertices.
inline constexpr const char* noVerticesInReach =
    "The brush finds no vertices here: enlarge it, or divide the faces first.";

// Turn the camera while their button is dragged.
PassGoes ApplyRightDragOrbit(MousePass& pass);
PassGoes ApplyLeftDragOrbit(MousePass& pass);
