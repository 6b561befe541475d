#pragma once

// Takes out of meshes what cutting, scanning or importing left behind: double, folded and tiny
// faces, and vertices that nearly meet.

#include <memory>

struct Object3D;

// Welds vertices and gives flat parts as few faces as their outlines need. With `keepsBorder` open
// edges keep all their points, for what is joined to them.
std::unique_ptr<Object3D> OptimizeObject(const Object3D& source, bool keepsBorder = false);

// Does the same for an object that is this many times larger than its details should be: vertices
// merge that are so much farther apart.
std::unique_ptr<Object3D> CleanFacesAtScale(const Object3D& source, float scale);

// Without faces that have no area, or are folded onto a neighbour. The thorough form also leaves
// out faces that are far smaller than the others.
std::unique_ptr<Object3D> RemoveBadFaces(const Object3D& source, bool thorough);

// Without faces that run along an edge in the same direction as one before them: repeated faces,
// and such as cross the surface.
std::unique_ptr<Object3D> CleanBuggyFaces(const Object3D& source);

// Takes out faces that lie back to back with a neighbour, and those that cross others at an open
// edge. False: there were none.
bool RemoveDoubleFaceArtefacts(Object3D& object);
