#include "engine/edit/lighting/scene_colours.h"

#include <algorithm>
#include <cmath>

#include "engine/edit/objects/click_placing.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr std::string_view keywords[] = {"AMBIENT", "AMBIENTINTERIOR", "DAYLIGHT", "LIGHTCOLOR"};

} // namespace

Vec3 ColourOf(Edit& edit, SceneColour which) {
    const SceneRecord& scene = edit.scene;
    switch (which) {
        case SceneColour::Ambient:
            return {scene.ambient.x, scene.ambient.y, scene.ambient.z};
        case SceneColour::InteriorAmbient:
            return {scene.ambient2.x, scene.ambient2.y, scene.ambient2.z};
        case SceneColour::Daylight:
            return scene.lightColor;
        case SceneColour::NewLights:
            break;
    }
    return CurrentLightColour(scene);
}

Outcome SetSceneColour(Edit& edit, SceneColour which, const Vec3& colour) {
    SceneRecord& scene = edit.scene;
    if (which == SceneColour::Daylight) {
        scene.lightColor = colour;
    } else if (which == SceneColour::NewLights) {
        SetCurrentLightColour(scene, colour);
    } else {
        Vec4& ambient = which == SceneColour::Ambient ? scene.ambient : scene.ambient2;
        ambient = {colour.x, colour.y, colour.z, ambient.w};
    }
    JournalCommandVec3(edit, keywords[static_cast<int>(which)], colour);
    return Done();
}

Outcome SetDaylightVector(Edit& edit, const Vec3& direction) {
    Vec3 unit = direction;
    if (!(Vec3NormalizeReturnLength(unit) > 0)) {
        return NothingToDo();
    }
    edit.scene.lightDirection = unit;
    JournalCommandVec3(edit, "DAYLIGHTVECTOR", unit);
    return Done();
}

Outcome LookAlongDaylight(Edit& edit) {
    constexpr float unitsPerRadian = 2048 / 3.14159265f;
    const Vec3& rays = edit.scene.lightDirection;
    OrbitAngles& orbit = edit.scene.orbitAngles;
    orbit.pitch = static_cast<int>(std::asin(std::clamp(-rays.y, -1.0f, 1.0f)) * unitsPerRadian);
    orbit.yaw = static_cast<int>(std::atan2(rays.x, rays.z) * unitsPerRadian);
    return Done();
}
