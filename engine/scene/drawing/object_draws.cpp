#include "engine/scene/drawing/object_draws.h"

VertexBuffer* EffectOfSurface(ScenePass&, SurfaceKind, const ShaderContexts*) {
    return {};
}

bool DrawAddedObject(ScenePass&, SceneRecord&, int, const ObjectFrame&) {
    return {};
}

void DrawFlatAddedObjects(ScenePass&, bool) {}

void DrawFlaggedAddedObjects(DrawingState&, SceneRecord&) {}

int AddedObjectFrameCount(const SceneRecord&, int) {
    return {};
}

void ClampAddedObjectFrame(SceneRecord&, int) {}

bool DrawKeyedWorldObject(ScenePass&, SceneRecord&, int, const ObjectFrame&, const MorphPose&) {
    return {};
}

bool DrawKeyedAddedObject(ScenePass&, SceneRecord&, int, const ObjectFrame&, const MorphPose&) {
    return {};
}

bool DrawSkinnedObject(ScenePass&, SceneRecord&, int, const ObjectFrame&, ClonePose) {
    return {};
}

void GiveBonePalette(VertexBuffer&, Skeleton&, const Mat4&, ClonePose) {}
