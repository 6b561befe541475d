#pragma once

// Makes an object of its own of the current object's selected faces. Outside a multiple selection.

#include "engine/edit/core/edit.h"

// The object keeps its faces.
Outcome ExtractSelectedFaces(Edit& edit);
// The faces leave the object.
Outcome DetachSelectedFaces(Edit& edit);
Outcome DetachIntoWorld(Edit& edit); // those of an added object become a world object
Outcome DeleteSelectedFaces(Edit& edit);
