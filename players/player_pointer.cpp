// The pointer as games see it in a player. After mouseCenter, it is no place but a turn: that of
// the camera by the right stick.

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/game/game_pointer.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "platform/basics/convert.h"
#include "players/player.h"

namespace {

// The numbers are part of what games rely on, as are the signs: the stick to the right gives less.
void TurnCameraInertia(Session& session) {
    constexpr int up = 508, down = 509, right = 510, left = 511;
    constexpr float fastest = 10, slowing = 0.94f; // pixels; in each 60th of a second
    const float frames = session.game->frameStepFactor;
    GameInput& input = session.host->input;
    const auto turn = [&](float& velocity, int more, int less) {
        const auto& states = input.keys->keyStates;
        const int direction = (states[more] != 0 ? 1 : 0) - (states[less] != 0 ? 1 : 0);
        velocity = velocity * std::pow(slowing, frames) + frames * static_cast<float>(direction);
        velocity = std::clamp(velocity, -fastest, fastest);
        return velocity;
    };
    VrState& vr = SessionShare<VrState>(session);
    vr.mouseLookUsed = true;
    input.virtualPointerX = turn(vr.turnVelocity.x, left, right);
    input.virtualPointerY = turn(vr.turnVelocity.y, down, up);
}

int32_t CentrePointer(ScriptCall& call) {
    if (GameInput& input = HostOf(call).input; !input.scriptInputBlocked) {
        input.mouseCentred = true;
        TurnCameraInertia(*call.session);
    }
    return 0;
}

template <int axis>
int32_t GetPointer(ScriptCall& call) {
    GameInput& input = HostOf(call).input;
    int& last = SessionShare<VrState>(call).pointer[axis];
    if (!input.scriptInputBlocked) {
        const Vec2 place = MouseInTarget(*call.session);
        float& turn = axis == 0 ? input.virtualPointerX : input.virtualPointerY;
        last = TruncateToInt(input.mouseCentred ? std::exchange(turn, 0.0f)
                             : axis == 0        ? place.x
                                                : place.y);
    }
    return last;
}

constexpr ScriptHandler handlers[] = {
    {"mouseCenter", CentrePointer},
    {"xMouse", GetPointer<0>},
    {"yMouse", GetPointer<1>},
};

} // namespace

void BindPlayerPointer(Session& session) {
    BindHandlers(session, handlers);
}
