#pragma once

// Texts over the 3D view, in the font of the windows.

#include <string>
#include <string_view>

#include "engine/render/render_device.h"

// A text that changes rarely: it is a texture of the program, made anew when it does.
struct ShownText {
    int texture = 0; // among the program's
    std::string text;
    int height = 0; // pixels, as asked for
    int maximumWidth = 0;
    int width = 0; // of the text; 0: it is empty
};

// Around the place in the middle of its upper edge. What doesn't fit the width is cut.
void DrawViewText(RenderDevice& device, ShownText& shown, std::string_view text, float x, float y,
                  int height, int maximumWidth, const Vec3& colour);
