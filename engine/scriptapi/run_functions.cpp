// Time, and the end of the game.

#include "engine/scriptapi/game_playing.h"
#include "engine/scriptapi/script_functions.h"
#include "engine/session/session.h"

namespace {

float GetElapsedTime(ScriptCall& call) {
    return ElapsedMilliseconds(*call.session);
}

int32_t ResetFrameTime(ScriptCall& call) {
    RestartFrameTimer(*call.session);
    return 0;
}

int32_t StopGame(ScriptCall& call) {
    call.session->game.runStopRequest = stopGame;
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"GetElapsedTime", GetElapsedTime},
    {"resetTIMEDT", ResetFrameTime},
    {"resetTimer", ResetFrameTime},
    {"stopAnim", StopGame},
};

} // namespace

void BindRunFunctions(ScriptApi& api) {
    BindScriptHandlers(api, handlers);
}
