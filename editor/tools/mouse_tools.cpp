#include "editor/tools/mouse_tools.h"

#include <algorithm>

#include "editor/history/gestures.h"
#include "editor/state/active_modes.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int framesOfClick = 10;
constexpr float framesWithoutPicks = 20;

// Something else lies over the view, or has the mouse for itself.
bool IsViewCovered(EditorProgram& program) {
    return InAnyMode(program, Mode::GizmoDrag | Mode::Covering);
}

bool IsPointerInView(const MousePass& pass) {
    const EditorInput& input = pass.program.input;
    return input.cursorRegion == CursorRegion::Viewport && !input.panelMouseCapture &&
           !pass.modes.codeEditorFocus;
}

bool HasMoved(const MousePass& pass) {
    const EditorInput& input = pass.program.input;
    return input.mouseX != pass.mouse.lastMouseX || input.mouseY != pass.mouse.lastMouseY;
}

// Frames come only when something happens, so the clock counts.
void AdvanceTimers(MousePass& pass) {
    constexpr float framesOfDoubleClick = 50;
    const EditorInput& input = pass.program.input;
    MouseToolState& mouse = pass.mouse;
    const auto frames = static_cast<float>(
        60 * (input.seconds - std::exchange(mouse.lastPassSeconds, input.seconds)));
    if (!mouse.buttonHeld) {
        mouse.pickSuppressFrames = std::min(mouse.pickSuppressFrames + frames, 0.0f);
    }
    mouse.doubleClickTimer =
        input.doubleClicked ? framesOfDoubleClick : std::max(mouse.doubleClickTimer - frames, 0.0f);
}

// Only what begins in the view counts; it may then leave it.
void TrackButtons(MousePass& pass) {
    const EditorInput& input = pass.program.input;
    MouseToolState& mouse = pass.mouse;
    const bool isLeftPress = input.pressed[leftButton] && IsPointerInView(pass);
    const bool isRightPress = input.pressed[rightButton] && IsPointerInView(pass);
    if (isLeftPress || isRightPress) {
        mouse.pressX = mouse.lastMouseX = input.mouseX;
        mouse.pressY = mouse.lastMouseY = input.mouseY;
    }
    mouse.rightHeld = (mouse.rightHeld || isRightPress) && input.mouseButtons[rightButton];
    if (isLeftPress) {
        mouse.buttonHeld = true;
        mouse.clickCountdown = framesOfClick;
    } else if (mouse.buttonHeld && HasMoved(pass)) {
        mouse.clickCountdown = std::max(mouse.clickCountdown - 1, 0);
    }
    mouse.leftReleaseEdge = mouse.buttonHeld && !input.mouseButtons[leftButton];
    mouse.buttonHeld = mouse.buttonHeld && input.mouseButtons[leftButton];
    mouse.clickReleased = mouse.leftReleaseEdge && mouse.clickCountdown > 0;
}

// A drag that something else has ended waits for the next press.
void FollowGesture(MousePass& pass) {
    if (pass.mouse.gesture != 0 && !GoesOn(pass.program, pass.mouse.gesture)) {
        pass.mouse.gesture = 0;
        pass.mouse.buttonHeld = false;
        pass.mouse.clickCountdown = 0;
    }
}

void Orbit(MousePass& pass) {
    const EditorInput& input = pass.program.input;
    OrbitScene(pass.scene, input.mouseX - pass.mouse.lastMouseX,
               input.mouseY - pass.mouse.lastMouseY);
    pass.mouse.pickSuppressFrames = -framesWithoutPicks;
    pass.mouse.clickCountdown = 0;
    pass.mouse.toolConsumed = true;
    RequestFrame(pass.program);
}

void RunTools(MousePass& pass, std::span<const MouseTool> tools) {
    const bool isPress = pass.program.input.pressed[leftButton] && IsPointerInView(pass);
    SetEditorView(pass.program);
    for (const MouseTool& tool : tools) {
        if (!tool.isOn(pass)) {
            continue;
        }
        if (isPress && tool.undoStep != 0) {
            OpenToolStep(pass, tool.undoStep);
        }
        if (tool.apply(pass) == PassGoes::NoFurther) {
            return;
        }
    }
}

} // namespace

bool ApplyMouseTool(EditorProgram& program) {
    return ApplyMouseTools(program, MouseToolList());
}

bool ApplyMouseTools(EditorProgram& program, std::span<const MouseTool> tools) {
    MouseToolState& mouse = program.shares.Get<MouseToolState>();
    MousePass pass = {program, CurrentScene(program), CurrentEditor(program).modes, mouse};
    mouse.toolConsumed = mouse.selectionDragActive = false;
    AdvanceTimers(pass);
    FollowGesture(pass);
    if (IsViewCovered(program)) {
        mouse.buttonHeld = mouse.rightHeld = false;
    } else {
        TrackButtons(pass);
        RunTools(pass, tools);
    }

    if (!mouse.buttonHeld && std::exchange(mouse.gesture, 0) != 0) {
        EndGesture(program);
    }
    ViewOf(program).toolDragActive =
        mouse.rightHeld || (mouse.buttonHeld && mouse.clickCountdown == 0);
    mouse.lastMouseX = program.input.mouseX;
    mouse.lastMouseY = program.input.mouseY;
    return mouse.toolConsumed;
}

bool IsKeyDown(const MousePass& pass, int key) {
    return Keys(pass.program).keyStates[key] != 0;
}

void OpenToolStep(MousePass& pass, int id) {
    if (pass.mouse.gesture == 0) {
        pass.mouse.gesture = BeginGesture(pass.program, id);
    }
}

bool IsPress(const MousePass& pass) {
    return pass.program.input.pressed[leftButton] &&
           (pass.mouse.buttonHeld || pass.mouse.leftReleaseEdge);
}

bool IsClick(const MousePass& pass) {
    return pass.mouse.clickReleased && !pass.mouse.selectionDragActive;
}

bool IsBeyondTremble(const MousePass& pass) {
    constexpr float tremblePoints = 3;
    const EditorInput& input = pass.program.input;
    const int way = std::max(std::abs(input.mouseX - pass.mouse.pressX),
                             std::abs(input.mouseY - pass.mouse.pressY));
    return static_cast<float>(way) > tremblePoints * pass.program.layout.pixelsPerPoint;
}

void ConsumeClick(MousePass& pass) {
    pass.mouse.clickReleased = false;
    pass.mouse.clickCountdown = 0;
    pass.mouse.toolConsumed = true;
    RequestFrame(pass.program);
}

PassGoes ApplyRightDragOrbit(MousePass& pass) {
    if (pass.mouse.rightHeld && HasMoved(pass)) {
        Orbit(pass);
        pass.mouse.rightDragged |= IsBeyondTremble(pass);
    }
    // Its release opens the context menu only after a click.
    if (!pass.mouse.rightHeld && std::exchange(pass.mouse.rightDragged, false)) {
        pass.program.input.released[rightButton] = false;
    }
    return PassGoes::On;
}

PassGoes ApplyLeftDragOrbit(MousePass& pass) {
    const MouseToolState& mouse = pass.mouse;
    const bool isDrag = mouse.clickCountdown == 0 || IsBeyondTremble(pass);
    if ((mouse.buttonHeld || mouse.leftReleaseEdge) && !mouse.rightHeld &&
        !mouse.selectionDragActive && isDrag && HasMoved(pass)) {
        Orbit(pass);
        pass.mouse.clickReleased = false;
    }
    return PassGoes::On;
}
