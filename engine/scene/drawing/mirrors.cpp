#include "engine/scene/drawing/mirrors.h"

void DrawMirrors(ScenePass&, const SceneFrame&) {}
