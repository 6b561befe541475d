#include "engine/scene/drawing/daylight_glow.h"

void DrawDayLightToScreen(SceneRecord&) {}

void DrawDayLightVectorGlow(SceneRecord&, const Vec3&) {}
