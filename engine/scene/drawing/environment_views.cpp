#include "engine/scene/drawing/environment_views.h"

void DrawEnvironmentView(DrawingState&, SceneRecord&, const Vec3&, const Vec3&, int) {}

void DrawAddedObjectEnvironment(ScenePass&, SceneRecord&, int) {}
