#pragma once

// Closes holes of the current object, and joins them to others.

#include "engine/edit/core/edit.h"

// Fills the hole whose border is selected. staysFlat: its vertices come to lie in one plane.
Outcome CloseSelectedTopology(Edit& edit, bool staysFlat);

enum class JunctionSource { Bank1, Bank2, Bank3, Bank4, Replicate, SecondObject };
// Takes out the selected faces, and leads a band of new ones from the hole to the open border of
// another object. One of the banks, or the replicate, is placed before the hole.
Outcome JunctionFaces(Edit& edit, JunctionSource source);
