#pragma once

// Who has the pointer while a game is played: the game, which may steer by it and hide it, or the
// user, for what lies over the game, dialogs, other programs and other tabs.

#include <array>

#include "editor/canvas/canvas.h"
#include "editor/state/editor_program.h"

enum class PointerUse {
    Watched, // the game only asks where it is
    Steered, // the game has put it somewhere since the last frame
    Away     // the user has it for something else
};

// A run share.
struct GamePointer {
    PointerUse use = PointerUse::Watched;
    bool isHidden = false;              // where the game has it
    bool isCaptured = false;            // by the panel of tuned values, which is shown
    PixelBox tunedValues;               // where that was drawn last
    std::array<int, 2> viewMiddle = {}; // in the window, when the game has put it somewhere
};

void SetPointerCallbacks(EditorProgram& program);
// Before each LOOP, when the game's other input is known.
void ShareGamePointer(EditorProgram& program);
