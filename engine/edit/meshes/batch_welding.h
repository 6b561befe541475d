#pragma once

// Welds the vertices of all added objects at once.

#include "engine/edit/core/edit.h"

struct Object3D;

enum class WeldedFaces { All, WithoutTransparent, WithoutDoubles };

// Long work, also on their versions of lower detail. Instances, navigation markers and objects with
// keys stay.
Outcome LinearizeAddedObjects(Edit& edit, WeldedFaces faces);

// Selects all faces but those that lie back to back. True: there are such.
bool MarkFacesWithoutDoubles(Object3D& object);

// A copy in which only the selected faces are welded. Null: no face is left.
std::unique_ptr<Object3D> WeldMarkedFaces(Object3D& object, float distance, float mapDistance);
