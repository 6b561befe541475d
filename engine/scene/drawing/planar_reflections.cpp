#include "engine/scene/drawing/planar_reflections.h"

bool RenderReflectionSurfaces(DrawingState&, SceneRecord&) {
    return {};
}

void ApplyScreenPostEffects(DrawingState&, SceneRecord&) {}
