// Time, and the end of the game.

#include "engine/game/game_playing.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/session/game_run.h"

namespace {

float GetElapsedTime(ScriptCall& call) {
    return ElapsedMilliseconds(*call.session);
}

int32_t ResetFrameTime(ScriptCall& call) {
    RestartFrameTimer(*call.session);
    return 0;
}

int32_t StopGame(ScriptCall& call) {
    call.session->game->runStopRequest = stopGame;
    return 0;
}

int32_t StopModuleOrGame(ScriptCall& call) {
    const bool hasModule = call.session->scenes->currentModuleScene != nullptr;
    call.session->game->runStopRequest = hasModule ? stopModule : stopGame;
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"GetElapsedTime", GetElapsedTime}, {"resetTIMEDT", ResetFrameTime},
    {"resetTimer", ResetFrameTime},     {"stopAnim", StopGame},
    {"stopModule", StopModuleOrGame},
};

} // namespace

void BindMachineRunFunctions(Session& session) {
    BindHandlers(session, handlers);
}
