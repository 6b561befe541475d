#pragma once

// The column at the right edge of the window, in which the panels stand one below the other.

#include "editor/panel_kit/panel_context.h"
#include "editor/panel_kit/panel_mouse.h"

struct EditorProgram;

constexpr float highestPanelScroll = 20;
// A picture in this texture takes the place of the column's plain ground.
constexpr int panelSkinTexture = 2012;

// The program's share. Whether it is shown, and its width, are in EditorLayout; its zoom is the
// settings' rightPanelScale.
struct PanelColumn {
    float panelScrollY = highestPanelScroll; // of the first title bar, in pixels
    float panelScrollSpeed = 0;              // in a sixtieth of a second
    // Where the Tab key or ShowPanel has put the first title bar, maybe beyond the column's end.
    float panelStopY = highestPanelScroll;
    bool panelsDuringPlay = false; // only the first panel is shown, and open

    bool panelDragging = false; // with the right button
    int lastPanelMouseY = 0;
    PanelGrip grip;
    bool hasScrolledAway = false; // by the last press, which had opened a panel
    int press = 0;         // the last one, which steppers and sliders repeat; see EditorInput
    float spareFrames = 0; // of a sixtieth of a second, left from the last frame
    bool isMoving = false; // it has asked for this frame
};

PanelMetrics CurrentPanelMetrics(const EditorProgram& program);

// Once in each frame: scrolls and zooms the column, draws it, and hands a click to its panel. It
// reads the screen's size and pixelsPerPoint of the layout, and sets rightPanelWidth. It asks for
// frames while something moves, and leaves the viewport that of the 3D view.
void UpdatePanels(EditorProgram& program, const PanelConditions& conditions = {});

// Opens the panel with this title, if there is one, and brings it to the top of the window.
void ShowPanel(EditorProgram& program, std::string_view title);
