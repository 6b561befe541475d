#pragma once

// Texts in the font of the windows, for those who draw them with the GPU.

#include "platform/ui/rgba_picture.h"

#include <string_view>

// One line, white with the letters' coverage as alpha, this many pixels high and as wide as the
// text. A text wider than the limit is cut and ends in dots. Empty texts give an empty picture.
RgbaPicture MakeTextPicture(std::string_view text, int height, int maximumWidth);

enum class Typeface { Regular, Bold, Code, CodeSlanted };

struct TextStyle {
    int pixels = 13; // height of the letters' square
    Typeface face = Typeface::Regular;
    bool keepsEnd = false; // names and paths that differ at their ends are cut in the middle

    auto operator<=>(const TextStyle&) const = default;
};

// One line as it stands, like the above, but by the size of its letters. Its capitals stand in the
// middle of the picture's height, and it has textPictureMargin free pixels at both ends.
RgbaPicture MakeTextPicture(std::string_view text, TextStyle style, int maximumWidth);
constexpr int textPictureMargin = 1;
// How far the text advances, in pixels.
float MeasureText(std::string_view text, TextStyle style);
// Of a line that is edited, but wider than its field: where to begin it so that the cursor, which
// stands before this byte, is seen.
size_t FirstSeenByte(std::string_view text, size_t cursor, TextStyle style, float width);
