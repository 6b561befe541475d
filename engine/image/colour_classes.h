#pragma once

// Coarse names of colours, for what looks for areas of one colour. Scripts and meshes hold the
// numbers.

enum class ColourClass { Grey, Red, Green, Blue, Yellow, Magenta, Cyan, Dark };
constexpr int colourClassCount = 8;

// Of bytes. What is bright is grey, too.
ColourClass ClassifyColour(int red, int green, int blue);
