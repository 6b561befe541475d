#pragma once

// The mouse and the clock as a frame sees them. The window writes them between frames. Whoever acts
// on a press, a release or the wheel takes it by setting it back, so that it acts only once.

#include <array>
#include <vector>

#include "editor/state/held_keys.h"
#include "platform/input/keyboard.h"

enum class CursorRegion { Elsewhere, Viewport, PanelColumn, TextureStrip };

constexpr int leftButton = 0, rightButton = 1, middleButton = 2;

struct EditorInput {
    // Pixels from the top left corner of what the GPU draws: 3D view, panels and strip.
    int mouseX = 0, mouseY = 0;
    CursorRegion cursorRegion = CursorRegion::Elsewhere;
    std::array<bool, 3> mouseButtons = {}; // held now

    // Since the last frame. A quick click is both a press and a release, without being held.
    std::array<bool, 3> pressed = {}, released = {};
    bool doubleClicked = false; // with the left button
    float wheelStep = 0;        // notches; towards the user is positive
    float wheelRest = 0;        // of a step that isn't whole yet: see TakeWheelSteps

    bool hasLeftWindow = false; // for another one, since a game had the pointer

    // The first panel or window under the pointer sets this in each frame, or one that is being
    // dragged; tools then leave the mouse alone.
    bool panelMouseCapture = false;

    double seconds = 0;        // on the machine's clock, when this frame began
    float frameStepFactor = 1; // length of the last frame in 60ths of a second
    float framePhase = 0;      // grows by 0.1 with each of these, and wraps at 96 pi

    KeyTable keys; // those that were held when this frame began: see Keys(program)
    // Taken keys that the system has repeated since the last frame: see TakeKeyStep.
    std::vector<int> repeatedKeys;

    // Which press of a key or button what runs now comes from, also when it is repeated while that
    // is held. 0: none. Edits of one press are one undo step.
    int press = 0;
    int pressCount = 0;
};

// Where the parts of the window lie in this frame. Pixels.
struct EditorLayout {
    int screenWidth = 0, screenHeight = 0;     // of all that the GPU draws
    int viewportWidth = 0, viewportHeight = 0; // the 3D view ends there
    int viewTop = 0;                           // and begins below the tabs
    float rightPanelWidth = 240;
    float pixelsPerPoint = 1; // of the screen
    bool panelColumnShown = true;
    bool textureStripShown = false;
};

HeldKeys HeldKeysOf(const KeyTable& keys);

// Whoever takes a key gets it once for each press. This is for what goes on by small steps while it
// is held: true also each time that the system repeats it.
bool TakeKeyStep(EditorInput& input, int key);

// The wheel for what moves by whole steps, such as lines. Touchpads give small parts of a notch,
// which add up: what is less than a step waits in the rest.
int TakeWheelSteps(EditorInput& input, float stepsOfNotch = 1);
int AddWheelSteps(float& rest, float steps);

// After each frame: forgets what happened since the one before.
void EndInputFrame(EditorInput& input);
