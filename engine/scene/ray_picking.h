#pragma once

// What a game's rays meet: faces of objects, and the spheres around clones. Objects count where
// they are now, also those that physics has moved; their calculated positions aren't needed.

#include <optional>

#include "engine/math/vectors.h"
#include "engine/scene/object_ref.h"

struct Clone;
struct RenderDevice;
struct SceneRecord;

struct PickedFace {
    ObjectRef object;
    int face = -1;
    Vec3 point = {};
};

// The nearest face that shows its front to the scene's camera, within 1,000 lengths of the
// direction.
std::optional<PickedFace> PickAlongRay(SceneRecord& scene, const Vec3& direction);

// The line goes on beyond both points. A free clone is never met.
bool LineHitsClone(SceneRecord& scene, const Vec3& a, const Vec3& b, const Clone& clone);
// Of the clones on the line the nearest one to the eye, and of equally near ones the first; -1:
// none is nearer than the limit.
int PickClone(SceneRecord& scene, const Vec3& a, const Vec3& b, const Vec3& eye,
              float farthestSquared);

// Whether the pixel lies inside the rectangle around all that the device shows of the added object,
// which is awake.
bool IsInScreenRectangle(const RenderDevice& device, const SceneRecord& scene, int added,
                         Vec2 pixel);
