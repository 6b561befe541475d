#pragma once

// The pointer in a played game, which steers by it or hides it. The user has it for what lies over
// the game, for dialogs, other programs and other tabs.

#include "editor/state/editor_program.h"

struct GameHost;

enum class PointerUse {
    Watched, // the game only asks where it is
    Steered, // the game has put it somewhere since the last frame
    Away,    // the user has it for something else
};

// A run share.
struct GamePointer {
    PointerUse use = PointerUse::Watched;
    bool isHidden = false;   // as the game wants it over its own view
    bool isCaptured = false; // by the panel of tuned values, which is shown
};

void SetPointerCallbacks(EditorProgram& program, GameHost& host);

// Before each LOOP, when the host has the frame's input: decides who has the pointer, and where the
// game sees it.
void ShareGamePointer(EditorProgram& program);

// When the game of the shown tab is no longer seen.
void LeaveGamePointer(EditorProgram& program);
