#include "engine/scene/drawing/clone_draws.h"

void PlaceClones(ScenePass&, SceneRecord&) {}

bool DrawClones(ScenePass&, SceneRecord&) {
    return {};
}

void PoseCloneSkeleton(SceneRecord&, const Clone&, int) {}
