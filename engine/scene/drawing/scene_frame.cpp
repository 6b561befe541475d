#include "engine/scene/drawing/scene_frame.h"

void DrawScene(DrawingState&, SceneRecord&, const SceneFrame&) {}
