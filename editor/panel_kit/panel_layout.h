#pragma once

// Where everything of a panel lies. Drawing, the mouse and scrolling all use this one layout.

#include <string>
#include <vector>

#include "editor/canvas/canvas.h"
#include "editor/panel_kit/panels.h"

// Lengths are pixels.
struct PanelMetrics {
    float desktopScale = 1;
    float interfaceScale = 1; // times the zoom of the panels
    float rowHeight = 19;
    float panelColumnWidth = 290;
    float left = 0, width = 0; // of a panel in the column
};

PanelMetrics UpdateInterfaceScale(float desktopScale, float panelZoom, int screenWidth);

// A button, or the track of a slider.
struct PanelPart {
    PixelBox box;
    int part = 0; // as in PanelButtonCode
    std::string text = {};
    std::string icon = {}; // empty: none
};

struct PanelRow {
    PixelBox box;
    TextStyle style = {};                // smaller than usual where the text wouldn't fit
    std::vector<PanelPart> parts = {};   // what can be clicked
    std::vector<std::string> lines = {}; // of a text block
};

struct PanelLayout {
    PixelBox titleBar;
    PixelBox body;
    std::vector<PanelRow> rows; // one for each item; none while it is closed and at rest
    float bottom = 0;           // where the next panel begins
};

PanelLayout LayOutPanel(const EditorPanel& panel, const PanelMetrics& metrics, float top,
                        Canvas& canvas);
float PanelHeight(const EditorPanel& panel, const PanelMetrics& metrics, Canvas& canvas);

TextStyle PanelTextStyle(const PanelMetrics& metrics);

// Lines break at line feeds, and at blanks where they can. An empty text has none.
std::vector<std::string> WrapPanelText(Canvas& canvas, std::string_view text, TextStyle style,
                                       float width);

PixelBox SliderKnob(const PanelItem& item, const PixelBox& track);
// The value that a click gives: one more or less on the knob, else the one at that place.
int SliderValueOfClick(const PanelItem& item, const PixelBox& track, float x);
int SliderValueAt(const PanelItem& item, const PixelBox& track, float x);
