// The shadows of a game.

#include "engine/game/scene_render.h"
#include "engine/scriptapi/arguments/handlers.h"

namespace {

// The switch is the editor's too, which gets it back as it was.
struct ShadowsBeforeRun {
    std::optional<int> shadowsEnabled;
};

int32_t SetShadows(ScriptCall& call) {
    int& enabled = SessionShare<ViewSwitches>(call).shadowsEnabled;
    std::optional<int>& before = RunShare<ShadowsBeforeRun>(call).shadowsEnabled;
    before = before.value_or(enabled);
    enabled = call.Int(0);
    return 0;
}

void RestoreShadows(Session& session) {
    int& enabled = SessionShare<ViewSwitches>(session).shadowsEnabled;
    enabled = RunShare<ShadowsBeforeRun>(session).shadowsEnabled.value_or(enabled);
}

constexpr ScriptHandler handlers[] = {
    {"setShadows", SetShadows},
};

} // namespace

void BindShadowFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::Stop, RestoreShadows);
}
