#pragma once

// Most models have some open edges. Cuts take them for solids whose holes are filled.

#include <memory>
#include <vector>

#include "engine/geometry/node_loops.h"

struct Object3D;

// Larger holes, as those of a bowl or a landscape, are meant. Of the whole surface.
constexpr float largestUnwantedHoles = 0.25f;

// The edges between vertices that run round its holes. Seams are none.
std::vector<NodeEdge> FindOpenEdges(const Object3D& object);

// A copy that encloses a volume: all of its holes are filled. Null: the object is closed already,
// or its holes are larger than this part of its surface.
std::unique_ptr<Object3D> WithFilledHoles(const Object3D& object,
                                          float largestPart = largestUnwantedHoles);
