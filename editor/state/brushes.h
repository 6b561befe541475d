#pragma once

// The pictures that the user paints with: the PNG files of the program's folder "Brushes".

#include <cstdint>
#include <string>
#include <vector>

#include "engine/image/image_buffer.h"

struct RenderDevice;

constexpr int paintBrushTexture = 1028; // shows the current one

struct Brush {
    std::string path;
    ImageBuffer picture;       // RGBA; empty until the brush is used
    std::vector<uint8_t> grey; // how much each pixel covers
};

struct BrushList {
    std::vector<Brush> brushes; // by name
    int currentBrush = 0;
};

// Finds the files anew, and shows the first one.
void LoadBrushList(BrushList& list, RenderDevice& device, const std::string& programFolder);
// A soft one, for a folder without pictures.
void AddRoundBrush(BrushList& list, RenderDevice& device);
// Reads the picture when the brush is used first. False: it can't be read.
bool LoadBrushImage(Brush& brush);
// Does nothing for one that doesn't exist, or can't be read.
void ChooseBrush(BrushList& list, RenderDevice& device, int brush);
