#pragma once

// How a panel looks.

#include "editor/panel_kit/panel_mouse.h"

struct PanelScene {
    PanelMetrics metrics;
    RgbColour panelColour; // of the settings
    int context = PANEL_VOID;
    float screenHeight = 0; // rows outside are left out
    PanelMouse mouse = {};
    PanelGrip grip = {};
};

// Between BeginCanvas and EndCanvas. It changes nothing of the panel.
void DrawPanel(Canvas& canvas, const EditorPanel& panel, const PanelLayout& layout,
               const PanelScene& scene);

// Lets it open or close for this many sixtieths of a second. True: it has moved.
bool AdvancePanelAnimation(EditorPanel& panel, float frames);
