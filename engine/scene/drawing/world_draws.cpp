#include "engine/scene/drawing/world_draws.h"

bool DrawWorldObject(ScenePass&, SceneRecord&, int) {
    return {};
}

bool IsWaterSurface(const SceneRecord&, int) {
    return {};
}
