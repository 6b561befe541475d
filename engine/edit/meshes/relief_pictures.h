#pragma once

#include "engine/edit/core/edit.h"

// Saves the heights of the current world object above the second one as "relief.png", a bump map
// for the second one, beside the project.
Outcome BakeReliefDifference(Edit& edit);
