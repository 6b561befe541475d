#include "engine/render/lights.h"

int NearestLight(const RenderDevice&, const Vec3&) {
    return -1;
}

int NearestLightExcept(const RenderDevice&, int, const Vec3&) {
    return -1;
}
