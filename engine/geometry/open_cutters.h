#pragma once

// Cuts by surfaces that enclose nothing.

#include <memory>
#include <optional>

#include "engine/geometry/boolean_request.h"
#include "engine/geometry/face_partition_tree.h"
#include "engine/geometry/surface.h"

struct Object3D;

// Whether all faces lie in one plane and look the same way.
bool IsFlat(const Surface& surface);

// A closed surface with the plane of a flat one as a side, and all that lies behind the plane
// within, as far as the object reaches. Nothing: the surface isn't flat.
std::optional<Surface> MakeHalfSpace(const Surface& flat, const Surface& object);

// Cuts the object's faces where the cutter touches them, along the planes of its faces there, and
// takes the pieces and the other faces that lie on the side that the mode asks for, as SheetSides
// tells. A second piece takes the rest. Apart: nothing touches, and there are no pieces.
BooleanOutcome CutByFacePlanes(FacePartitionTree& tree, const Object3D& object,
                               const Object3D& cutter, const BooleanRequest& request,
                               std::unique_ptr<Object3D>& first, std::unique_ptr<Object3D>* second);
