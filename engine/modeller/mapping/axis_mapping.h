#pragma once

// Lays the map around an axis or a point of an object: of the marked faces, or of all when none is
// marked. Faces across the seam get vertices of their own, and the coordinates fill 0 to 1.

#include <vector>

#include "engine/mesh/prop.h"

struct Object3D;

// ---- Around the object's own longest direction; v runs along it

// Along x, y or z, whichever is longest; of equal ones y.
void MapOrientedBox(Object3D& object);
// The same, but u follows the vertices' normals.
void MapOrientedNormals(Object3D& object);

// Along the longest axis of the faces' own box, which is returned. keepU: only v changes.
std::vector<BoundingTreeNode> MapOrientedCylindrical(Object3D& object, bool keepU);
// The box is cut across that axis into two or four, which each have an axis of their own: for what
// bends. They stand behind the whole box.
std::vector<BoundingTreeNode> MapOrientedCylindricalDepth(Object3D& object, bool inFour,
                                                          bool keepU);

// ---- All faces, whatever is marked; nothing stays selected

// Around the object's origin. u runs from pole to pole along the axis, 0 to 2 for x, y and z.
// `organic` evens the lengths of the edges out afterwards.
void SphericalMapCoord(Object3D& object, int axis, bool organic);

// ---- Planar, each face in the one of 2,048 directions that it looks in the most. A vertex takes
// the direction of one of its faces; those that look elsewhere get a copy. Nothing stays selected.

struct AutomaticMapOptions {
    float scale = 0.5f;     // of the map, to the object's size
    bool bothSides = false; // a face and its back take the same direction
};
void AutomaticMapper(Object3D& object, const AutomaticMapOptions& options = {});
