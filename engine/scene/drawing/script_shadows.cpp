#include "engine/scene/drawing/script_shadows.h"

bool RenderPointLightShadows(DrawingState&, SceneRecord&, int, const ScriptShadowOptions&) {
    return {};
}

bool RenderDirectionalLightShadows(DrawingState&, SceneRecord&, const Vec3&, const Vec3&,
                                   const ScriptShadowOptions&) {
    return {};
}
