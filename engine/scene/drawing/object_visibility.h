#pragma once

// What is drawn in a frame, where it stands, in which room, and which lights it is drawn with. All
// passes read the results: the ObjectFrame of each object.

#include <span>

#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/view_culling.h"

// World objects without bones are only ever taken out: whoever draws a scene first sets their
// inView where he wants to see them. Also sets the scene's outdoorDaylight.
void UpdateObjectVisibility(SceneRecord& scene, const Viewpoint& view);
inline void UpdateObjectVisibility(SceneRecord& scene) {
    UpdateObjectVisibility(scene, scene);
}

// The same for the scenes drawn inside the pass's scene: their objects get their places in its
// world, its rooms and its lights.
void PlaceSecondaryScenes(ScenePass& pass, const Viewpoint& view);

// For views from elsewhere within the frame: gives an object that the camera doesn't see its place,
// room and lights.
void PlaceWorldObjects(SceneRecord& scene, std::span<const int> objects);
void PlaceAddedObject(SceneRecord& scene, int object);

// The matrix of the object's place; `base` is where the scene as a whole stands.
void UpdatePlacementMatrix(Object3D& object, const Mat4& base = {});
// Of all objects but those that a matrix places. Draws only do it for what they show, and the plain
// light for none, but scripts read any.
void UpdatePlacementMatrices(SceneRecord& scene, const Mat4& base = {});

// Neither a script nor the editor's view hides it.
inline bool IsShown(const SceneObjectState& state) {
    return state.visible && !state.leftOut;
}

// Within the view, or one of 90 degrees upwards if that is larger.
bool IsSphereInViewCone(const Viewpoint& view, const Vec3& centre, float radius);

// The sun shines on objects of this kind. Others have the light of their room.
inline bool TakesDaylight(const Object3D& object) {
    return (object.status2 & 3) == 2;
}
// The status2 bit of objects that throw no shadow, apart from the `shadowed` switch of scripts.
inline bool ThrowsShadows(const Object3D& object) {
    return object.shadowed && (object.status2 & 8) == 0;
}
// Figures and point clouds throw their shadows into the picture also from beside it.
inline bool ThrowsShadowsUnseen(const SceneRecord& scene, int worldObject) {
    return scene.worldSkeletons[worldObject] != nullptr ||
           scene.worldObjects[worldObject]->faces.empty();
}

// Objects of the scene's current group are shown with those of some others; see partitionCells.
bool IsShownInGroup(const SceneRecord& scene, const Object3D& object);

// How an added object stands now. Its state only tells that of objects that the last frame needed.
Mat4 AddedObjectMatrix(const SceneRecord& scene, int object);

// ---- For what is placed like an object

// Where the scene as a whole is moved to.
Mat4 PlacementOf(const SceneRecord& scene);
Mat4 PlacementOf(const SecondarySceneView& view);

// The lights of the room. Outside, daylight and the nearest lamps; what has no ground either may
// take no daylight.
ObjectLights ChooseLights(const SceneRecord& scene, int room, bool takesDaylight,
                          const Vec3& place);
// Shadow maps tell for each pixel what lies in the sun. The stencil knows no shadows of the world,
// so there a point of the object decides.
bool IsHiddenFromSun(const SceneRecord& scene, const Object3D& mesh, const Mat4& matrix);
