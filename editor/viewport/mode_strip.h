#pragma once

// A row of entries along the 3D view, such as the small pictures of a scene's textures, of which
// the user picks one.

#include <vector>

struct ModeEntry {
    int start = 0, end = 0; // pixels from the strip's left end
    int value = 0;          // that it stands for
};

struct ModeStrip {
    std::vector<ModeEntry> entries;
    float offset = 0; // of its left end in the view
};

// The number of the entry at this column of the view; -1: none. `chosen` is what the panel "Modes"
// shows: it gets the entry's value.
int ModeUnderCursor(const ModeStrip& strip, int x, int& chosen);
