#pragma once

// Which faces a rule selects by what they are, wherever their neighbours lie.

#include <functional>
#include <span>
#include <vector>

#include "platform/basics/random_table.h"
#include "platform/jobs/jobs.h"

struct Object3D;
struct ObjectFace;

enum class KeepSelected { No, Yes };
// Selects the faces for which the rule holds. KeepSelected::Yes: and those that were selected.
void SelectFacesBy(Object3D& object, KeepSelected keep,
                   const std::function<bool(const ObjectFace&)>& rule);

// They look away from the object's origin, to within 25.8 degrees; with the side -1, towards it.
void SelectOutwardFaces(Object3D& object, float side);
// All of their edges are shorter.
void SelectFacesUnderLength(Object3D& object, float length);
// Adds those where the texture is more than 3 times as dense on one edge as on another.
void SelectStretchedFaces(Object3D& object);

// One in `divisor` of so many faces. Stored operations hold only the cursor, so the same one must
// choose the same faces for ever. The time grows with the square of the count: 100,000 take 0.5 s.
std::vector<char> ChooseAtRandom(int count, int divisor, RandomCursor& cursor,
                                 JobControl* control = nullptr);
// Selects the chosen faces and no others; larger objects repeat the choice, which isn't empty.
void SelectPattern(Object3D& object, std::span<const char> isChosen);

// ---- Inside or outside of another object, which is closed. With the side -1 its faces look
// inward. What is selected stays so. Both objects get their calculated positions.

// All corners are inside; with `exterior`, none is.
void TagFacesInsideVolume(Object3D& object, Object3D& volume, float side, bool exterior);
void SelectVerticesInsideVolume(Object3D& object, Object3D& volume, float side, bool exterior);
