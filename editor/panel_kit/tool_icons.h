#pragma once

// The small pictures that panels, panel scripts and the mapping window ask for by a file's name.

#include <string>
#include <string_view>

#include "platform/ui/look.h"

struct ToolIcon {
    std::string name = {}; // for DrawCanvasIcon; empty: there is no such picture
    RgbColour accent = {};
};

// The groups "Icons1", "Icons2" and "Icons3" hold the same drawings, "cube.png" and the like, in
// the colours of the three skins. "Graphics" holds "tb_zoom+.png" and the others of the mapping
// window.
ToolIcon EditorToolIcons(std::string_view group, std::string_view fileName);

// The name of a panel's icon, which is drawn in the accent of the skin; empty: there is none.
std::string FindPanelIcon(std::string_view fileName);
