#pragma once

// What the mouse does to a panel. A click is the moment when the left button goes down. Only
// steppers (PanelItem::repeats) and a slider's knob click again while it is held.

#include "editor/panel_kit/panel_layout.h"

struct PanelMouse {
    float x = 0, y = 0;
    bool isOver = false;  // the pointer is on the column, and nothing else has the mouse
    bool pressed = false; // since the last frame; the panel that takes it sets it back
    bool doubleClicked = false;
    bool held = false;
    int frames = 0; // whole sixtieths of a second since the last frame
};

// What the left button went down on. It has the mouse until the button goes up.
struct PanelGrip {
    const PanelItem* item = nullptr; // null: nothing
    int part = 0;
    float x = 0;
    int framesToRepeat = 0;
    bool drags = false;                      // a slider follows the pointer
    const PanelItem* clickedTrack = nullptr; // the slider whose track the last click was on
    int value = 0;                           // of a slider, to which the way back leads
};

// Keeps the states of the items, opens and closes the panel, and gives the PanelButtonCode of a
// click, or noPanelClick. Call it in every frame, also while the pointer is elsewhere.
int HitTestPanel(EditorPanel& panel, const PanelLayout& layout, int context, PanelMouse& mouse,
                 PanelGrip& grip);

// Whether one of its push buttons is on its way back.
bool HasFlashingButton(const EditorPanel& panel);
