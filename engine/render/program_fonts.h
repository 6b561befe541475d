#pragma once

// The fonts that the program itself draws texts with.

#include <optional>
#include <vector>

#include "engine/render/bitmap_font.h"
#include "platform/jobs/jobs.h"

struct RenderDevice;

struct ProgramFonts {
    BitmapFont smallFont;       // titles of tool windows
    BitmapFont defaultTextFont; // texts of scripts that chose no other: large, bold, with a shadow

    std::vector<std::optional<ImageBuffer>> pictures; // the job's, until the fonts are built
    Job job;                                          // last: it ends before what it uses
};

// Their pictures take 60 ms, so other threads draw them while the device is made.
void StartProgramFonts(ProgramFonts& fonts);

// Waits for the pictures and builds the fonts into textures of the program, once. Without the font
// file that is reported, and they draw nothing.
void CreateProgramFonts(RenderDevice& device, ProgramFonts& fonts);
