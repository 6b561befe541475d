#pragma once

// The copies of world objects that are drawn while light is baked (WorldObjectState). Their faces
// name the lightmap tile of the lamps that reach them. Unless lightmaps hold the shadows, faces are
// cut along the shadows of the object's first three lights.

#include <memory>

#include "engine/mesh/object3d.h"
#include "platform/jobs/jobs.h"

struct SceneRecord;

struct ShadowedCopies {
    std::unique_ptr<Object3D> main;
    std::unique_ptr<Object3D> bump; // null: the scene has no bumpMode, or the object is smooth
};

// The mesh is that of the world object, with its tiles (lightmap_baking.h). Shadow volumes come
// first. Without a main copy: cancelled.
ShadowedCopies PrecalcObjectShadowing(const SceneRecord& scene, int object, const Object3D& mesh,
                                      JobControl* control = nullptr);

// Gives them to the object in the scene, whose buffers (lit_buffers.h) are made from them.
void KeepShadowedCopies(SceneRecord& scene, int object, ShadowedCopies& copies);

bool HasShadowedCopies(const SceneRecord& scene);
// Whether they leave all shadows to the lightmaps.
bool AreShadowsInLightmaps(const SceneRecord& scene);
// The scene shows its objects without baked light from then on.
void DropShadowedCopies(SceneRecord& scene);

// Both for one object.
void PrecalcObjectBump(SceneRecord& scene, int object);
