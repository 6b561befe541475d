#include "engine/scene/drawing/shadow_building.h"

bool BuildShadows(ScenePass&, PassLight&, const ShadowOptions&) {
    return {};
}

Mat4 ProjectorOf(const ScenePass&, const PassLight&) {
    return {};
}

bool IsSphereInShadowView(const ScenePass&, const Vec3&, float) {
    return true;
}

bool IsShadowColumnInView(const SceneRecord&, const Vec3&, const Vec3&, float) {
    return true;
}
