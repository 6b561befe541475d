#pragma once

// Turns and moves points so that they fit others, without bending them.

#include <span>

#include "engine/math/vectors.h"

// The transform under which points[i] comes closest to targets[i]: Horn's method with quaternions.
Mat4 FitPairsRigid(std::span<const Vec3> points, std::span<const Vec3> targets);
// The same for two clouds whose points have no partners yet: each takes the nearest one, again and
// again (iterative closest point).
Mat4 FitPointsRigid(std::span<const Vec3> points, std::span<const Vec3> targets);
