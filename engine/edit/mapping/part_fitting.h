#pragma once

// Brings the parts of a textured object together where their textures show the same edges.

#include "engine/edit/core/edit.h"

// Of the current object. Each part draws the nearest later one towards itself, a tenth of the way.
Outcome FitFaceGroupsByTextureEdges(Edit& edit);
