#pragma once

// Draws a frame of the editor into a picture file, without a window.

#include <string>

#include "editor/state/editor_program.h"

struct PictureRun {
    std::string path; // a PNG file
    std::string file; // the project that it shows, or a model for a new one; empty: a new one
    int width = 1280;
    int height = 800;
    bool softwareDriver = false;
};

// False: error says why there is no picture.
[[nodiscard]] bool DrawViewToFile(EditorProgram& program, const PictureRun& run,
                                  std::string& error);
