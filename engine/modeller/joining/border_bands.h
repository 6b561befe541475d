#pragma once

// Closes holes, and joins the borders of holes with bands of new faces.

#include <memory>
#include <vector>

struct Object3D;

// The open border between selected vertices, as vertices of the object in the order in which faces
// that close it have to run; vertices at one place count as one. Empty: the edges don't form closed
// loops, or there are none.
using BorderLoops = std::vector<std::vector<int>>;
BorderLoops FindSelectedBorders(const Object3D& object);

enum class HoleResult { Closed, NothingSelected, NotClosed, Failed };
// Fills the hole whose border is selected with faces, which are selected afterwards. staysFlat: the
// selected vertices come to lie in one plane. Unless it is closed, the object stays as it is.
HoleResult CloseSelectedHole(Object3D& object, bool staysFlat);

// A band between the two loops of selected vertices, in the object's place. Null: there aren't two.
std::unique_ptr<Object3D> BridgeSelectedBorderLoops(const Object3D& object);

// A band from the hole that the faces of the region leave where they are taken out, to the longest
// open border of the other object; in the world, with the faces turned as the region's and the
// texture of the other object. It is selected. Null: one of them has no border.
std::unique_ptr<Object3D> BuildJunctionMesh(const Object3D& region, const Object3D& other);
