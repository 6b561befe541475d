#pragma once

// Closes the gap between the open borders of two objects.

#include <memory>
#include <span>

#include "platform/jobs/jobs.h"

struct Object3D;

// A band of new faces, named "JUNCTION" and placed in the world, from one border to the other. The
// borders are the loops of open edges between marked vertices (keyFlag):
// - one on each object;
// - two on each: both pairs are joined, each loop with the closer one;
// - one on the first object and two on the second: the band branches.
//
// Where triangles would cross an object, the band has gaps. Null: the loops don't fit together, not
// a single triangle finds room, or the operation was cancelled. Some loops only fit with the
// objects exchanged.
std::unique_ptr<Object3D> BuildJunction(const Object3D& first, const Object3D& second,
                                        const JobControl* control = nullptr);

// Borders that are closer to each other than the tolerances would grow together, so small objects
// are joined at a size from 1 on. BuildJunction does so by itself; who looks for borders before has
// to enlarge copies by this factor. It is a power of two, which changes nothing else, or 1.
float ScaleToJoin(std::span<const std::unique_ptr<Object3D>> objects);
