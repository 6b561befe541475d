#pragma once

// Single bytes and rectangles of a texture or its heights, as the pixel variables of scripts reach
// them. What lies outside the picture is left out; what is written shows with the next frame.

struct SceneRecord;

struct PixelMap {
    int slot = 0;
    bool bump = false; // the slot's heights, which have one channel whichever is named
};

// The right column and the bottom row are outside.
struct PixelRectangle {
    int left = 0, top = 0, right = 0, bottom = 0;
};

// Scripts hold the numbers.
enum class PixelCombination {
    Copy = 0,
    Add = 1, // wraps round
    CopyToo = 2,
    Multiply = 3,
    Subtract = 4,
    Difference = 5 // the only one that also changes the alpha
};

// -1: there is no such picture, pixel or channel.
int ReadTexturePixel(const SceneRecord& scene, PixelMap map, int x, int y, int channel);
void FillTexturePixels(SceneRecord& scene, PixelMap map, PixelRectangle rectangle, int channel,
                       int value);
// With the pixels at the same places of another slot.
void CombineTexturePixels(SceneRecord& scene, PixelMap map, PixelRectangle rectangle,
                          int sourceSlot, PixelCombination combination);
