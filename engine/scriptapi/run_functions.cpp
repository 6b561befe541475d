// Time, parallel functions, and the end of the game.

#include "engine/script/parallel.h"
#include "engine/scriptapi/game_playing.h"
#include "engine/scriptapi/script_functions.h"
#include "engine/session/game_run.h"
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
    call.session->game->runStopRequest = stopGame;
    return 0;
}

int32_t WaitForParallels(ScriptCall& call) {
    WaitForParallelFunctions(call.Program(), call.context);
    return 0;
}

int32_t HaveParallelsEnded(ScriptCall& call) {
    return HasParallelFunctions(call.Program()) ? 0 : 1;
}

constexpr ScriptHandler handlers[] = {
    {"GetElapsedTime", GetElapsedTime},
    {"join", HaveParallelsEnded},
    {"resetTIMEDT", ResetFrameTime},
    {"resetTimer", ResetFrameTime},
    {"stopAnim", StopGame},
    {"waitParallels", WaitForParallels},
};

} // namespace

void BindRunFunctions(ScriptApi& api) {
    BindScriptHandlers(api, handlers);
}
