#pragma once

// Keyboard, mouse and game pad as a game sees them. The first pad presses keys and the left mouse
// button, so that a game which knows nothing of pads can be played with one.

#include <array>
#include <bitset>
#include <vector>

#include "platform/input/game_pads.h"
#include "platform/input/keyboard.h"

// What PollJoystick remembers of the pad.
struct JoystickState {
    bool isConnected = false;
    int lastX = 0, lastY = 0; // of the stick, from -5 to 5, when it last moved the arrow keys
    PadDirection hat;
    std::array<bool, 8> buttons = {};
};

struct GameInput {
    // ---- The program renews these before each frame of a game.

    KeyTable* keys = nullptr;             // the window's own table: scripts take keys out of it
    int mouseX = 0, mouseY = 0;           // pixels from the top left corner of the view
    std::array<int, 2> mouseButtons = {}; // left and right: 1 until released, or taken by a script
    int wheelValue = 0;                   // since the last frame: 1 towards the user, -1 away
    bool doubleClickFlag = false;         // since the last frame
    std::vector<GamePad> pads = {};
    bool foregroundInput = true;  // false while the game of a tab runs that isn't shown
    bool codeEditorShown = false; // it covers the view and gets the keys
    bool pointerCaptured = false; // the game sees the pointer in the middle of the view

    // ---- The game's own.

    bool scriptInputBlocked = false; // by its dialogs and message boxes
    int lastChar = 0;                // in the code page 1252
    bool charAvailable = false;      // until a script takes it
    bool mouseCentred = false;
    // Its dialogs or menus lay under the pointer in the last frame: the wheel doesn't move the view
    // behind them.
    bool isOverWidgets = false;

    std::array<int, 13> joystickButtons = {};
    float virtualPointerX = 0, virtualPointerY = 0; // pixels by which the second stick has moved it
    bool padUsed = false;
    JoystickState joystick = {};
    std::bitset<512> scriptedKeys = {}; // of the key table: a script holds them down
};

// The functions below need `keys`.

// At the start and the stop of a game: forgets the game's own part, and what was typed.
void ResetGameInput(GameInput& input);

// At the stop of any game, also of one in the background.
void ReleaseScriptedKeys(GameInput& input);

// When a text gets the keys: what was typed before was meant for the game.
void ForgetTypedText(GameInput& input);

// Once in each frame: the oldest typed character becomes lastChar, if there is one that the code
// page has.
void LatchTypedCharacter(GameInput& input);

// Once in each frame, which lasted so many 60ths of a second.
void PollJoystick(GameInput& input, float frameUnits);
