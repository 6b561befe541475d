#pragma once

// The popup "Tesselations": finer, plainer and rounder surfaces.

#include "engine/edit/core/edit.h"

enum class Tesselation { Plain, Twice, LongEdges, Round, RtPatch };

struct TesselateOptions {
    Tesselation kind = Tesselation::Plain;
    float amount = 0;          // the length of edges that stay whole, or how round
    bool followsCurve = false; // round bodies evenly; stored lines and scripts have the older way
    bool allMarked = false;    // objects of a multiple selection, each as a whole
    const char* tip = nullptr; // instead of the kind's own
};
constexpr const char* followCurveWord = "CURVE"; // of the line
// Divides the selected faces, or all.
Outcome TesselateObjects(Edit& edit, const TesselateOptions& options);
// Tesselation::Round, but a positive amount bulges every body, whichever way its faces look.
Outcome RoundOutward(Edit& edit, float amount);

struct NurbsOptions {
    bool simple = false;       // four faces of each instead of nine
    bool followsCurve = false; // bodies keep their size
    bool fromMenu = false;     // only the selected faces, if there are any
};
Outcome QuickNurbs(Edit& edit, const NurbsOptions& options);
// Shows the edges that the current world object would get, or no longer.
Outcome ToggleNurbsPreview(Edit& edit, bool simple);

enum class Optimizing { Optimize, Coplanars };
// In face mode the selected faces. A line takes the whole objects.
Outcome OptimizeObjects(Edit& edit, Optimizing kind, bool fromMenu);

struct BevelOptions {
    bool bySize = false; // a fifth of the thinnest side of the object's box
    bool fromMenu = false;
};
Outcome BevelObjects(Edit& edit, const BevelOptions& options);
