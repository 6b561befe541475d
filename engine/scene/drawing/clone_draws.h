#pragma once

// Draws of a scene's clones.

#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/posed_balls.h"
#include "engine/scene/view_culling.h"

// Null: the clone is free, or its source is gone.
inline const Object3D* SourceOfClone(const SceneRecord& scene, const Clone& clone) {
    if (ShowsAddedObject(clone.kind)) {
        return IsAddedObject(scene, clone.source) ? scene.addedObjects[clone.source].get()
                                                  : nullptr;
    }
    return IsWorldObject(scene, clone.source) ? scene.worldObjects[clone.source].get() : nullptr;
}

// How the clone stands now. The record only tells that of clones that the last frame needed.
Mat4 CloneMatrix(const SceneRecord& scene, const Clone& clone);

// Around a clone in its pose, where the matrix puts it. Its source must exist and be measured.
PosedBall BallOfClone(const SceneRecord& scene, const Clone& clone, const Mat4& matrix);

// Its script wants it to be seen nowhere.
bool IsCloneHidden(const Clone& clone);

// For each view, for the scene of the pass and for each one drawn inside it: finds out where the
// clones stand, which of them are seen, and their rooms and lights.
void PlaceClones(SceneRecord& scene, const Viewpoint& view);

// For the pass's purpose those that are seen, or whose shadows are, and that its light reaches.
// Runs their scripts, which may keep a clone from being drawn or show another object for it.
// Clones of glass objects are only drawn for the purpose Everything, as their sources are, and
// throw no shadows. Returns whether something was drawn.
bool DrawClones(ScenePass& pass, SceneRecord& scene, bool onlyGlass = false);

// The transparent faces of clones are drawn after all that is opaque, by their distance, and as the
// scripts have left the clones: these ran with the opaque faces.
// Null: the clone has none, or was drawn with them at once, as those with effects of scripts are.
const VertexBuffer* BufferOfCloneGlass(const SceneRecord& scene, int index);
// The same as DrawClones for one of them.
bool DrawCloneGlass(ScenePass& pass, SceneRecord& scene, int index);

// Gives the object's skeleton the pose of the clone.
void PoseCloneSkeleton(SceneRecord& scene, const Clone& clone, int object);
