#pragma once

// The fonts that the program itself draws texts with.

#include "engine/render/bitmap_font.h"

struct EditorFonts {
    BitmapFont smallFont;       // titles of tool windows
    BitmapFont defaultTextFont; // texts of scripts that chose no other: large, bold, with a shadow
};

// Builds those that are missing, into textures of the program. Without the font file that is
// reported, and they draw nothing.
void CreateEditorFonts(RenderDevice& device, EditorFonts& fonts);
