#pragma once

// Connected groups of faces, and selections that grow over neighbours. The floods themselves are in
// engine/mesh/face_tags.h.

#include <span>
#include <vector>

struct Object3D;

// Numbers the connected groups from 1 in the faces' tags, and returns the next free number. The
// neighbour slots have to be filled.
int LabelFaceGroupsRecursive(Object3D& object);

// Those of the faces `among` that the flood reaches from one face, across seams: over gentle bends
// of any kind, and over bends of up to 60 degrees only where the surface bends away from its front;
// with the side -1, from its back.
std::vector<char> FindSmoothRegion(Object3D& object, int face, int side,
                                   const std::vector<char>& among);

// ---- These add to the selected faces and change nothing else. welded: seams don't part faces.

// Over all edges at which the surface turns by less than 37 degrees.
void GrowSelectionBySmoothness(Object3D& object, bool welded);
void SelectWholeGroups(Object3D& object, bool welded);
void GrowSelectionOneRing(Object3D& object);
// As far as the map coordinates continue.
void CloseTagsByMapping(Object3D& object);
// Over bends of less than 20 degrees, across seams. Selected faces without a normal are dropped.
void TagSameNormalFaces(Object3D& object);

// How deep each face lies behind the selected ones: the number of its ring, which is 1 for them, as
// a part of one more than there are rings; 0: they aren't connected.
std::vector<float> PrecalculateDepthSelection(const Object3D& object);
// Adds the faces that can be reached from the selected ones over deeper and deeper faces.
void SetTagDepthSelection(Object3D& object, std::span<const float> depths);

// Selects the connected parts with at most this many faces, and no others. While faces are selected
// only they have parts, and all others are one.
void SelectSmallFaceParts(Object3D& object, int largest);
