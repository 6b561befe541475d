#include "engine/scene/drawing/volume_draws.h"

bool DrawAddedShadowVolume(ScenePass&, SceneRecord&, int, const ObjectFrame&) {
    return {};
}

bool DrawSkinnedShadowVolume(ScenePass&, SceneRecord&, int, const ObjectFrame&, ClonePose) {
    return {};
}

bool DrawKeyedShadowVolume(ScenePass&, SceneRecord&, int, const ObjectFrame&) {
    return {};
}

void DrawAddedShadowVolumeAt(DrawingState&, SceneRecord&, int, int, const Mat4&) {}
