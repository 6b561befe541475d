#pragma once

// Makes a mesh of a cloud of points, through a field of signed distances.

#include <array>
#include <memory>

#include "platform/jobs/jobs.h"

struct Object3D;

// Cells along the longest side of the mesh's box, by quality.
constexpr std::array<int, 6> cloudVolumeCells = {30, 60, 80, 110, 150, 200};

// The surface that runs through the points and faces along their normals, without map and textures.
// It is closed where no wide gaps are between them; scans of one side stay open. It has no settings
// of the cloud's yet (CopyObjectHeader). Null: the points have no normals or lie in one place, or
// the operation was cancelled.
std::unique_ptr<Object3D> RemeshByVolume(const Object3D& cloud, int quality,
                                         JobControl* control = nullptr);
