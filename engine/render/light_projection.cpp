#include "engine/render/light_projection.h"

void CreateLightProjection(RenderDevice&) {}
