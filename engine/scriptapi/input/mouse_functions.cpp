// The pointer, the mouse's buttons and its wheel.

#include <cmath>

#include "engine/game/game_camera.h"
#include "engine/game/game_pointer.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/session/game_host.h"
#include "platform/basics/convert.h"

namespace {

constexpr int wheelButton = -1;

// A run share: what scripts get while their dialogs have the mouse.
struct LastPointerPlace {
    int x = 0, y = 0;
};

const LastPointerPlace& PointerPlace(const ScriptCall& call) {
    LastPointerPlace& last = RunShare<LastPointerPlace>(call);
    if (!HostOf(call).input.scriptInputBlocked) {
        const Vec2 place = GamePointerInTarget(*call.session);
        last = {TruncateToInt(place.x), TruncateToInt(place.y)};
    }
    return last;
}

int32_t PointerTargetX(ScriptCall& call) {
    return PointerPlace(call).x;
}

int32_t PointerTargetY(ScriptCall& call) {
    return PointerPlace(call).y;
}

template <float GameInput::*axis>
int32_t GetVirtualOffset(ScriptCall& call) {
    GameInput& input = HostOf(call).input;
    const int offset = TruncateToInt(input.*axis);
    if (input.codeEditorShown) {
        input.*axis = 0;
    }
    return offset;
}

int32_t IsPointerNear(ScriptCall& call) {
    const Vec2 mouse = MouseInTarget(*call.session);
    const double distance = std::hypot(static_cast<double>(mouse.x) - call.Int(0),
                                       static_cast<double>(mouse.y) - call.Int(1));
    return distance < call.Int(2);
}

int32_t GetButton(ScriptCall& call) {
    const GameInput& input = HostOf(call).input;
    if (input.scriptInputBlocked) {
        return 0;
    }
    const int* state = ElementAt(call, 0, input.mouseButtons);
    return state != nullptr ? *state : call.Int(0) == wheelButton ? input.wheelValue : 0;
}

int32_t IsDoubleClick(ScriptCall& call) {
    const GameInput& input = HostOf(call).input;
    return input.foregroundInput && !input.scriptInputBlocked && input.doubleClickFlag;
}

int32_t TakeClick(ScriptCall& call) {
    GameInput& input = HostOf(call).input;
    int* state = ElementAt(call, 0, input.mouseButtons);
    if (state != nullptr && input.foregroundInput && !input.scriptInputBlocked) {
        *state = 0;
    }
    return 0;
}

int32_t GetWheel(ScriptCall& call) {
    const GameInput& input = HostOf(call).input;
    return input.foregroundInput ? input.wheelValue : 0;
}

int32_t CentrePointer(ScriptCall& call) {
    GameInput& input = HostOf(call).input;
    if (input.pointerCaptured || input.codeEditorShown) {
        input.mouseCentred = false;
    } else if (input.foregroundInput && !input.scriptInputBlocked) {
        input.mouseCentred = true;
        input.mouseX = ViewportWidth(*call.session) / 2;
        input.mouseY = ViewportHeight(*call.session) / 2;
        HostOf(call).movePointer(input.mouseX, input.mouseY);
    }
    return 0;
}

int32_t SetPointerShown(ScriptCall& call) {
    if (!HostOf(call).input.scriptInputBlocked) {
        HostOf(call).showPointer(call.Int(0) == 1);
    }
    return 0;
}

int32_t MovePointer(ScriptCall& call) {
    constexpr int farthest = 32767; // that window systems can name
    if (HostOf(call).input.foregroundInput) {
        HostOf(call).movePointer(std::clamp(call.Int(0), -farthest, farthest),
                                 std::clamp(call.Int(1), -farthest, farthest));
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"xMouse", PointerTargetX},
    {"yMouse", PointerTargetY},
    {"xVirtual", GetVirtualOffset<&GameInput::virtualPointerX>},
    {"yVirtual", GetVirtualOffset<&GameInput::virtualPointerY>},
    {"testMouse", IsPointerNear},
    {"mouseButton", GetButton},
    {"mouseButtonDoubleClic", IsDoubleClick},
    {"mouseOff", TakeClick},
    {"mouseWheel", GetWheel},
    {"mouseCenter", CentrePointer, Gate::Device},
    {"mouseCursor", SetPointerShown, Gate::Device},
    {"fixMouse", MovePointer, Gate::Device},
};

} // namespace

void BindInputMouseFunctions(Session& session) {
    BindHandlers(session, handlers);
}
