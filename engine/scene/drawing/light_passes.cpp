#include "engine/scene/drawing/light_passes.h"

void DrawLightPass(ScenePass&, PassLight, const LightPassOptions&) {}

void DrawFrameLights(ScenePass&, bool) {}
