// The game pad, and the pad that a touch screen would show.

#include "engine/scriptapi/arguments/handlers.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"

namespace {

// A run share. Games set these for touch screens, which no program of ours has.
struct VirtualPad {
    int splitViewPad = 0, specialPad = 0, drawVirtualPad = 0;
};

int32_t GetPadButton(ScriptCall& call) {
    const int* state = ElementAt(call, 0, HostOf(call).input.joystickButtons);
    return state != nullptr ? *state : 0;
}

int32_t WasPadUsed(ScriptCall& call) {
    return HostOf(call).input.padUsed;
}

template <int VirtualPad::*flag>
int32_t SetVirtualPadFlag(ScriptCall& call) {
    RunShare<VirtualPad>(call).*flag = call.Int(0);
    return 0;
}

// Modules leave the pad alone.
void PollPad(Session& session) {
    GameInput& input = session.host->input;
    if (session.game->gameRunActive && input.foregroundInput) {
        PollJoystick(input, session.game->frameStepFactor);
    }
}

constexpr ScriptHandler handlers[] = {
    {"joystick", GetPadButton},
    {"hasGamePad", WasPadUsed},
    {"splitViewPad", SetVirtualPadFlag<&VirtualPad::splitViewPad>},
    {"specialPad", SetVirtualPadFlag<&VirtualPad::specialPad>},
    {"drawVirtualPad", SetVirtualPadFlag<&VirtualPad::drawVirtualPad>},
};

} // namespace

void BindInputGamePadFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::BeforeLoop, PollPad);
}
