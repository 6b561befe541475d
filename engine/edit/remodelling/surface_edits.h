#pragma once

// Edits of the current object's surface as a whole: its open border, and what can be seen of it.
// All refuse in a multiple selection.

#include <functional>

#include "engine/edit/core/edit.h"
#include "engine/modeller/modelling/border_flattening.h"

struct Object3D;
struct SceneRecord;

// Most world objects are stored inside out. The change gets the mesh with its faces the way they
// are seen, so that it knows front and back. False: there is none, or it changed nothing.
bool ChangeMeshAsSeen(SceneRecord& scene, const std::function<bool(Object3D&)>& change);

Outcome FlattenBorder(Edit& edit, const FlattenOptions& options, const char* tip);
// In the box that lies the way the faces do.
Outcome FlattenBorderOriented(Edit& edit, bool strict);

// So that copies of a terrain fit side by side.
Outcome MakeBordersRaccordable(Edit& edit);

// The half of the object where this coordinate (0 to 2: x, y, z) is above 0 also takes the place of
// the other half, as in a mirror.
Outcome SymetrizeObject(Edit& edit, int axis);

Outcome CompleteThicknessOf(Edit& edit, int axis, bool isRounded);

// Of the side that is drawn: world objects that are no rooms are stored inside out.
float CullSignOf(const SceneRecord& scene);

// Takes out the faces that none of these directions shows. Without sides both sides of a face
// count.
Outcome DeleteUnseen(Edit& edit, const std::vector<Mat4>& views, bool hasSides,
                     const std::string& tip);

// Selects the faces that can be seen from outside.
Outcome GetRelativeExterior(Edit& edit);
