#pragma once

// Breaks solid world objects into pieces that are closed again. Each iteration cuts every piece in
// two; the same object always breaks the same way.

#include <optional>

#include "engine/edit/core/edit.h"

constexpr int maximumBreakIterations = 10;
constexpr std::string_view cannotBreakMessage =
    "Broke function applies only to a PLAIN/EXTERIOR world Object.";
constexpr std::string_view cannotBreakAddedMessage =
    "Broke function applies only to a PLAIN/EXTERIOR world object.";
constexpr std::string_view cannotBreakPatchMessage =
    "Broke patch function applies only to a dual selected world Object.";

struct BreakOptions {
    int iterations = 3;  // n of them give up to 2 to the power of n + 1 pieces
    bool raises = false; // the first cuts lift the pieces a little
    bool takesRooms = false;
};

// The pieces take the place of the objects, and are selected.
Outcome BreakObjects(Edit& edit, const BreakOptions& options); // the selected ones
Outcome BreakDownObject(Edit& edit, int object, const BreakOptions& options);
// The pieces are strewn over the faces of another object.
Outcome BreakObjectPatch(Edit& edit, int object, int surface, const BreakOptions& options);
