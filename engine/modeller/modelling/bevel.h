#pragma once

// Cuts off the edges between the flat regions of an object.

#include <memory>

struct Object3D;

// Regions shrink towards the middle of their outline by the size, or by less where an edge is
// shorter than twice that. Those with holes, bays or divided edges draw back from all their edges,
// so that holes and bays widen and edges stay straight. Strips join them along their edges, with
// fans at the corners; open edges stay open. The faces come out turned round, without map
// coordinates, and those that are new have the textures of face 0. An object without faces is
// copied.
std::unique_ptr<Object3D> Bevel(const Object3D& source, float size);
