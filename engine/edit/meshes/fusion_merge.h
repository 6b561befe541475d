#pragma once

#include "engine/edit/core/edit.h"

// Joins the current and the second world object into one surface, where they overlap. Both lose
// their faces there, and a third object closes the gap. `refines`: flat parts get fewer faces.
Outcome FusionMerge(Edit& edit, bool refines);
