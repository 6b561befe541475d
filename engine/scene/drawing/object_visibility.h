#pragma once

// What is drawn in a frame, where it stands, in which room, and which lights it is drawn with. All
// passes read the results: the ObjectFrame of each object.

#include "engine/scene/drawing/scene_pass.h"

// For the device's view. World objects without bones are only ever taken out: whoever draws a scene
// first sets their inView where he wants to see them. Also sets the scene's outdoorDaylight.
void UpdateObjectVisibility(DrawingState& state, SceneRecord& scene);

// The same for the scenes drawn inside the pass's scene: their objects get their places in its
// world, its rooms and its lights.
void PlaceSecondaryScenes(ScenePass& pass);

// Within a view of 90 degrees upwards, whatever the projection is.
bool IsSphereInViewCone(const DrawingState& state, const SceneRecord& scene, const Vec3& centre,
                        float radius);

// The nearest one whose reach the point is in; -1: none.
int FindNearestEnclosingWorldObject(const SceneRecord& scene, const Vec3& point);
int FindNearestEnclosingAddedObject(const SceneRecord& scene, const Vec3& point);

// The sun shines on objects of this kind. Others have the light of their room.
inline bool TakesDaylight(const Object3D& object) {
    return (object.status2 & 3) == 2;
}
// Of world objects.
constexpr int roomStatus = 0, solidStatus = 1, exteriorStatus = 2, emitterStatus = 55;
// Of added objects.
inline bool IsGlass(const Object3D& object) {
    return (object.status & 4) != 0;
}
// The status2 bit of objects that throw no shadow, apart from the `shadowed` switch of scripts.
inline bool ThrowsShadows(const Object3D& object) {
    return object.shadowed && (object.status2 & 8) == 0;
}

// Where the object is: by its position, or by the matrix that a script or a body gave it.
Vec3 PlaceOfObject(const Object3D& object);
