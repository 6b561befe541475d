#pragma once

// What is joined to a mesh, such as the walls of a hole in it, moves along with it: each vertex as
// the nearest one of the mesh does. Both stand in one space.

struct Object3D;

// It gets the bones of that one; of an object without bones, its colour.
void FollowBones(Object3D& part, const Object3D& mesh);

// The part gets the vertex keys that only the mesh has. In each it goes as far as that one does.
void FollowKeys(Object3D& part, const Object3D& mesh);
