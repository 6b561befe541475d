#pragma once

// Lamps of the scene, and those that added objects carry.

#include "engine/edit/core/edit.h"

struct KeptLight;

// The lamp's place stays.
Outcome SetLampParameters(Edit& edit, int number, const KeptLight& parameters);

// A line for the texts of the targets, which must be added objects. It takes the place of the lines
// that described their lights until now.
struct CarriedLamp {
    std::string_view kind = "LIGHT"; // SELFLIGHT, SPOTLIGHT, SELFSPOTLIGHT or SPOTMAP
    std::string_view place = "TOP";  // BOTTOM or CENTER; empty for SPOTMAP
    bool lowDetail = false;
    int texture = 0; // that a SPOTMAP throws
};
Outcome SetCarriedLamp(Edit& edit, const CarriedLamp& lamp);

// Fins on the edges between the lit and the dark faces of the current added object, or of its
// selected faces. They run from the light as far as `length`, and are a new added object.
enum class HighlightLight { Daylight, Nearest, SecondNearest };
Outcome GenerateHighlight(Edit& edit, HighlightLight light, float length);
