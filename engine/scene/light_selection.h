#pragma once

// The lights that objects are drawn with: at most three of a scene's many.

#include <array>

#include "engine/scene/scene_record.h"

// Numbers of device lights, daylightNumber, or -1 for none.
using ObjectLights = std::array<int, 3>;

inline ObjectLights FirstLightSlots(const Object3D& object) {
    return {object.lightSlots[0], object.lightSlots[1], object.lightSlots[2]};
}

// Once a frame, for the view of the device: fills visibleLights, the nearest to the camera first.
void ComputeVisibleLights(SceneRecord& scene);

// The lights stored in an object's lightSlots, and where these name none, the nearest visible ones
// that reach the point. Without slots there is daylight alone to begin with. The scene is that
// whose lights are drawn, also for objects of another one.
ObjectLights SelectWorldObjectLights(const SceneRecord& scene, const Object3D& object,
                                     const Vec3& point);
ObjectLights SelectObjectLights(const SceneRecord& scene, const Object3D* object,
                                const Vec3& point);
// The same with the first three slots themselves.
ObjectLights CompleteStoredLights(const SceneRecord& scene, const ObjectLights& stored,
                                  const Vec3& point);
// The first one that is stored, and no others.
int SelectObjectFirstLight(const SceneRecord& scene, const Object3D* object);
