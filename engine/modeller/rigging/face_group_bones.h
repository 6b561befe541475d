#pragma once

// Gives whole parts of a mesh to one bone: the one that most of their corners follow first, and of
// several the one with the lowest number.

struct Object3D;

enum class PartJoints { Edges, EdgesAtSamePlaces, EdgesOrVertices };
void AssignGroupBones(Object3D& object, PartJoints joints);

// To the vertices of the selected faces, or the selected vertices. False: there are none.
bool AssignSelectionBone(Object3D& object, bool ofFaces);
