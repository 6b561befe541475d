#pragma once

// The program's icons: the drawings in data/icons, by their file's name without ".svg". They are
// drawn anew for each size. Their README says which colours follow the ground and the skin.

#include "platform/ui/look.h"
#include "platform/ui/rgba_picture.h"

#include <string_view>

struct IconColours {
    RgbColour ink = Look::frameText;
    RgbColour accent = AccentColour();
};

// A square of this many pixels; empty when there is no such icon. Needs no window.
RgbaPicture DrawIcon(std::string_view name, int pixels, const IconColours& colours = {});
