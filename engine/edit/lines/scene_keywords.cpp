// Keywords that set the light and the camera of a scene, and what the next lines go by.

#include "engine/edit/core/workbench.h"
#include "engine/edit/lighting/scene_colours.h"
#include "engine/edit/lines/keyword.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"

namespace {

// A word that is missing or no number leaves its component as it is.
Vec3 ChangedBy(const KeywordCall& call, const Vec3& old) {
    return {call.Float(0, old.x), call.Float(1, old.y), call.Float(2, old.z)};
}

template <SceneColour which>
Outcome SetColour(Edit& edit, const KeywordCall& call) {
    return SetSceneColour(edit, which, ChangedBy(call, ColourOf(edit, which)));
}

Outcome SetDaylight(Edit& edit, const KeywordCall& call) {
    return SetDaylightVector(edit, ChangedBy(call, edit.scene.lightDirection));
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
    {"AMBIENT", SetColour<SceneColour::Ambient>},
    {"AMBIENTINTERIOR", SetColour<SceneColour::InteriorAmbient>},
    {"DAYLIGHT", SetColour<SceneColour::Daylight>},
    {"DAYLIGHTVECTOR", SetDaylight},
    {"LIGHTCOLOR", SetColour<SceneColour::NewLights>},
    {"CAMERA", SetCamera},
    {"GHOST", ToggleGhost},
    {"FULLBOOL", ToggleFullBoolean},
    {"POS1", Accept},
    {"POS2", Accept},
    {"POS3", Accept},
};

} // namespace

std::span<const Keyword> SceneKeywords() {
    return rows;
}
