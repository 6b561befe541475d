#pragma once

// Which faces a rule selects by what they are, wherever their neighbours lie.

#include <functional>
#include <vector>

#include "engine/mesh/object3d.h"
#include "platform/basics/random_table.h"

enum class KeepSelected { No, Yes };
// Selects the faces for which the rule holds. KeepSelected::Yes: and those that were selected.
void SelectFacesBy(Object3D& object, KeepSelected keep,
                   const std::function<bool(const ObjectFace&)>& rule);

// They look away from the object's origin, to within 25.8 degrees; with the side -1, towards it.
void SelectOutwardFaces(Object3D& object, float side);
// All of their edges are shorter.
void SelectFacesUnderLength(Object3D& object, float length);
// On one edge the texture is more than 3 times as dense as on another.
void SelectStretchedFaces(Object3D& object);
// One in `divisor` faces, always the same ones for a cursor.
void SelectRandomFaces(Object3D& object, int divisor, RandomCursor cursor);

// ---- Inside or outside of another object, which is closed. With the side -1 its faces look
// inward. What is selected stays so. Both objects get their calculated positions.

// All corners are inside; with `exterior`, none is.
void TagFacesInsideVolume(Object3D& object, Object3D& volume, float side, bool exterior);
void SelectVerticesInsideVolume(Object3D& object, Object3D& volume, float side, bool exterior);
