#include "engine/scene/drawing/world_overlays.h"

void DrawVegetalShadows(DrawingState&, SceneRecord&) {}

void DrawWorldPrecalcOverlays(DrawingState&, SceneRecord&) {}
