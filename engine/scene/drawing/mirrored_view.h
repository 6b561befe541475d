#pragma once

// What lies behind a mirror would stand between it and the eye once it is mirrored: the bed of a
// lake would hide the mountains around. So the near plane of the projection is laid into the
// mirror.

#include "engine/math/vectors.h"

struct RenderDevice;

// To be called with the view of the unmirrored scene. The plane's normal, of unit length, points
// towards the eye. The view stays whole if the eye is behind the mirror or as good as in its plane.
void CutViewAtMirror(RenderDevice& device, const Vec4& plane);
void UncutView(RenderDevice& device);
