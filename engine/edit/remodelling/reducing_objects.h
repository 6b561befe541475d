#pragma once

// Gives objects fewer faces.

#include "engine/edit/core/edit.h"

// The popup "Reduce".
enum class ReduceStep { Reduce, More, MoreAggressive, WithEdges, WithEdgesMore };

struct ReduceOptions {
    ReduceStep step = ReduceStep::Reduce;
    // Takes all marked objects, and with faces selected only these. A line takes the whole current
    // object.
    bool fromMenu = false;
    // ReduceStep::Reduce takes less, and afterwards vertices with nearly the same map are welded,
    // too.
    bool shift = false;
};
Outcome ReduceObjects(Edit& edit, const ReduceOptions& options);

// Keeps this part of the points of the current cloud, evenly along its longest side. Outside a
// multiple selection.
Outcome ReduceCloud(Edit& edit, float part);
