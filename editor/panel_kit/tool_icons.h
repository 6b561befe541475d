#pragma once

// The small pictures that panels and panel scripts ask for by a file's name, such as "cube.png".

#include <string>
#include <string_view>

// The name for DrawCanvasIcon, which draws it in the accent of the skin; empty: there is none.
std::string FindPanelIcon(std::string_view fileName);
