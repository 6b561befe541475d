#include "engine/scene/drawing/circle_marker.h"

void DrawScreenCircle(SceneRecord&, const Vec3&, float, float, float, float, float) {}
