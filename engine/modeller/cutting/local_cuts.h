#pragma once

// Cuts faces where others pass through them, and leaves the rest of an object alone.

#include <memory>

#include "platform/jobs/jobs.h"

struct Object3D;

// Divides a face by the plane of a face of another object, by calculated positions: three new faces
// with the tag 1 follow at the end, and the old one gets the tag 0. Corners count as in front of
// the plane from tolerance * TINY_EPSILON. False: the plane doesn't part the corners.
bool SplitFaceByPlane(Object3D& object, int face, const Object3D& other, int otherFace,
                      float tolerance);

// Every face of the object that the cutter's surface passes through is split along the cutter's
// faces, and the pieces behind all of these go. Faces at an open border of the cutter don't cut.
// Null: nothing is left.
std::unique_ptr<Object3D> CutObjectLocally(const Object3D& object, const Object3D& cutter,
                                           const JobControl* control = nullptr);

// Of two faces that pass through each other the later one goes.
std::unique_ptr<Object3D> RemoveCrossedFaces(const Object3D& object);
