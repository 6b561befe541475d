#include "engine/scene/drawing/lamp_lists.h"

void DrawSceneLightList(DrawingState&, SceneRecord&, bool) {}

void DrawMirrorLightList(ScenePass&) {}

void SetDynamicLightFalloff(DrawingState&, SceneRecord&, float) {}
