#pragma once
// Closes gaps between objects.
#include "engine/edit/core/edit.h"

// Makes a new object that leads from one open border to another: in a multiple selection those of
// two marked objects that are closest, or of three as a fork; else those of the current and the
// second object whose vertices are selected.
Outcome JunctionEdgesClosing(Edit& edit);
