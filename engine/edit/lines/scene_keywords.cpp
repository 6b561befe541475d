// Keywords that set the light and the camera of a scene, and what the next lines go by.

#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/click_placing.h"
#include "platform/basics/convert.h"

namespace {

// A word that is missing or no number leaves its component as it is.
Vec3 ChangedBy(const KeywordCall& call, const Vec3& old) {
    return {call.Float(0, old.x), call.Float(1, old.y), call.Float(2, old.z)};
}

template <Vec4 KeptLighting::*colour>
Outcome SetAmbient(Edit& edit, const KeywordCall& call) {
    Vec4& old = edit.scene.*colour;
    const Vec3 rgb = ChangedBy(call, {old.x, old.y, old.z});
    old = {rgb.x, rgb.y, rgb.z, old.w};
    return Done();
}

Outcome SetDaylight(Edit& edit, const KeywordCall& call) {
    edit.scene.lightColor = ChangedBy(call, edit.scene.lightColor);
    return Done();
}

Outcome SetDaylightVector(Edit& edit, const KeywordCall& call) {
    Vec3 direction = ChangedBy(call, edit.scene.lightDirection);
    if (!(Vec3NormalizeReturnLength(direction) > 0)) {
        return NothingToDo();
    }
    edit.scene.lightDirection = direction;
    return Done();
}

// Of the lamps that clicks place.
Outcome SetLightColour(Edit& edit, const KeywordCall& call) {
    Vec3& colour = edit.bench.shares.Get<PlacingSettings>().currentLightColour;
    colour = ChangedBy(call, colour);
    return Done();
}

Outcome SetCamera(Edit& edit, const KeywordCall& call) {
    constexpr float unitsPerDegree = 4096 / 360.0f;
    OrbitAngles& orbit = edit.scene.orbitAngles;
    const auto inUnits = [&](int word, int old) {
        const float degrees = call.Float(word, static_cast<float>(old) / unitsPerDegree);
        return TruncateToInt(degrees * unitsPerDegree);
    };
    orbit = {inUnits(0, orbit.yaw), inUnits(1, orbit.pitch), call.Float(2, orbit.distance)};
    return Done();
}

Outcome ToggleGhost(Edit& edit) {
    edit.bench.ghostOption = !edit.bench.ghostOption;
    return Done("GHOST TOGGLE");
}

Outcome ToggleFullBoolean(Edit& edit) {
    edit.bench.fullBooleanOption = !edit.bench.fullBooleanOption;
    return Done();
}

// Words of older lines that have no effect.
Outcome Accept(Edit&) {
    return Done();
}

constexpr Keyword rows[] = {
    {"AMBIENT", "R G B", SetAmbient<&KeptLighting::ambient>},
    {"AMBIENTINTERIOR", "R G B", SetAmbient<&KeptLighting::ambient2>},
    {"DAYLIGHT", "R G B", SetDaylight},
    {"DAYLIGHTVECTOR", "X Y Z", SetDaylightVector},
    {"LIGHTCOLOR", "R G B", SetLightColour},
    {"CAMERA", "THETA PHI ZOOM", SetCamera},
    {"GHOST", "", ToggleGhost},
    {"FULLBOOL", "", ToggleFullBoolean},
    {"POS1", "", Accept},
    {"POS2", "", Accept},
    {"POS3", "", Accept},
};

} // namespace

std::span<const Keyword> SceneKeywords() {
    return rows;
}
