// The shadows of a game.

#include "engine/game/scene_render.h"
#include "engine/scriptapi/arguments/handlers.h"

namespace {

int32_t SetShadows(ScriptCall& call) {
    SessionShare<ViewSwitches>(call).shadowsEnabled = call.Int(0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setShadows", SetShadows},
};

} // namespace

void BindShadowFunctions(Session& session) {
    BindHandlers(session, handlers);
}
