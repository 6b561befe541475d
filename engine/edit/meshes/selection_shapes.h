#pragma once
// Changes and selections that start from the selected vertices of the current object, or from its
// whole shape.
#include "engine/edit/core/edit.h"

// Stretches what lies above the middle of the selected vertices, the farther the more; or what lies
// below it. Nothing stays selected.
Outcome StretchFromSelected(Edit& edit, bool up);

// The selected vertices of the current and the second object meet half way, turned so that they
// fit, and those of the current one join the others.
Outcome FitSelected(Edit& edit);

// Added objects that look the same as the current one become a multiple selection with it.
Outcome SelectGroupingForSimilars(Edit& edit);

// The vertices between the large smooth regions.
Outcome SelectContours(Edit& edit);
