#pragma once

// Draws of single objects, for every purpose of a pass. All of them return whether something was
// drawn. Numbers of objects that don't exist, and objects without buffers, are skipped.
//
// The caller decides whether the object is drawn at all (see IsReached and scene_contents.h). The
// frame says where it stands and in whose light: it is that of the object's state, or one that is
// made for a clone.

#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/drawing/surface_effects.h"

// ---- Added objects

bool DrawAddedObject(ScenePass& pass, SceneRecord& scene, int object, const ObjectFrame& frame);
// Whether it is drawn by its version with fewer faces when it stands there.
bool HasLowerDetail(const ScenePass& pass, const SceneRecord& scene, int object, const Vec3& place);

// Without light: objects that their tags say so of, those that come last or all others. Both walk
// over all objects of the pass's scene.
void DrawFlatAddedObjects(ScenePass& pass, bool lastOnly);
// Behind the finished scene and its lamps; for whoever draws a whole picture.
void DrawFlaggedAddedObjects(DrawingState& state, SceneRecord& scene);

// Keys of the object, or of the one whose buffers it shares.
int AddedObjectFrameCount(const SceneRecord& scene, int object);
// Gives the object's buffers its morphKey1, morphKey2 and morphBlend. Draws do it by themselves.
void ClampAddedObjectFrame(SceneRecord& scene, int object);

// ---- Objects that move by themselves

struct MorphPose {
    int keyA = 0, keyB = 0;
    float t = 0; // 0: keyA
};
bool DrawKeyedWorldObject(ScenePass& pass, SceneRecord& scene, int object, const ObjectFrame& frame,
                          const MorphPose& pose);
bool DrawKeyedAddedObject(ScenePass& pass, SceneRecord& scene, int object, const ObjectFrame& frame,
                          const MorphPose& pose);

// In the pose that the object's skeleton has.
bool DrawSkinnedObject(ScenePass& pass, SceneRecord& scene, int object, const ObjectFrame& frame,
                       ClonePose pose = ClonePose::Keys);
// Its bone matrices, brought into the world.
void GiveBonePalette(RenderDevice& device, VertexBuffer& effect, Skeleton& skeleton,
                     const Mat4& world, ClonePose pose);
