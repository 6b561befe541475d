#pragma once

// The lights that objects are drawn with: at most three of a scene's many.

#include <array>

#include "engine/mesh/object3d.h"

struct SceneRecord;

// Numbers of device lights, daylightNumber, or -1 for none.
using ObjectLights = std::array<int, 3>;

inline ObjectLights FirstLightSlots(const Object3D& object) {
    return {object.lightSlots[0], object.lightSlots[1], object.lightSlots[2]};
}

// Once a frame, for the view of the device: fills visibleLights, the nearest to the camera first.
void ComputeVisibleLights(SceneRecord& scene);

// The lights stored in an object's lightSlots, and where these name none, the nearest visible ones
// that reach the point. Without an object there is daylight alone to begin with. The scene is that
// whose lights are drawn, also for objects of another one.
ObjectLights SelectObjectLights(const SceneRecord& scene, const Object3D* object,
                                const Vec3& point);
// The same for a point in a room that stores these. The nearest lamp comes first: it throws the
// shadow of what stands there.
ObjectLights SelectLightsInRoom(const SceneRecord& scene, const ObjectLights& ofRoom,
                                const Vec3& point);
