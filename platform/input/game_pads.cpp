#include "platform/input/game_pads.h"

#include <SDL.h>

#include <algorithm>

struct GamePadReader::OpenPad {
    SDL_GameController* controller = nullptr; // null: the library doesn't know the pad's layout
    SDL_Joystick* joystick = nullptr;         // owned by the controller, if there is one

    void Close() const {
        if (controller) {
            SDL_GameControllerClose(controller);
        } else {
            SDL_JoystickClose(joystick);
        }
    }
};

namespace {

float AxisValue(Sint16 value) {
    return std::max(-1.0f, static_cast<float>(value) / SDL_JOYSTICK_AXIS_MAX);
}

PadDirection Hat(Uint8 hat) {
    return {static_cast<float>(!!(hat & SDL_HAT_RIGHT) - !!(hat & SDL_HAT_LEFT)),
            static_cast<float>(!!(hat & SDL_HAT_DOWN) - !!(hat & SDL_HAT_UP))};
}

GamePad ReadPad(SDL_Joystick* joystick, SDL_GameController* controller) {
    GamePad pad;
    pad.id = SDL_JoystickInstanceID(joystick);
    const char* name = SDL_JoystickName(joystick);
    pad.name = name ? name : "";
    for (int i = 0; i < SDL_JoystickNumAxes(joystick); i++) {
        pad.axes.push_back(AxisValue(SDL_JoystickGetAxis(joystick, i)));
    }
    for (int i = 0; i < SDL_JoystickNumButtons(joystick); i++) {
        pad.buttons.push_back(SDL_JoystickGetButton(joystick, i) != 0);
    }
    for (int i = 0; i < SDL_JoystickNumHats(joystick); i++) {
        pad.hats.push_back(Hat(SDL_JoystickGetHat(joystick, i)));
    }
    if (controller && pad.hats.empty()) { // its cross is four more buttons
        const auto isDown = [&](SDL_GameControllerButton button) {
            return static_cast<float>(SDL_GameControllerGetButton(controller, button));
        };
        pad.hats.push_back(
            {isDown(SDL_CONTROLLER_BUTTON_DPAD_RIGHT) - isDown(SDL_CONTROLLER_BUTTON_DPAD_LEFT),
             isDown(SDL_CONTROLLER_BUTTON_DPAD_DOWN) - isDown(SDL_CONTROLLER_BUTTON_DPAD_UP)});
    }
    const auto stick = [&](SDL_GameControllerAxis x, SDL_GameControllerAxis y, size_t first) {
        if (controller) {
            return PadDirection{AxisValue(SDL_GameControllerGetAxis(controller, x)),
                                AxisValue(SDL_GameControllerGetAxis(controller, y))};
        }
        return first + 1 < pad.axes.size() ? PadDirection{pad.axes[first], pad.axes[first + 1]}
                                           : PadDirection{};
    };
    pad.leftStick = stick(SDL_CONTROLLER_AXIS_LEFTX, SDL_CONTROLLER_AXIS_LEFTY, 0);
    pad.rightStick = stick(SDL_CONTROLLER_AXIS_RIGHTX, SDL_CONTROLLER_AXIS_RIGHTY, 3);
    return pad;
}

} // namespace

GamePadReader::GamePadReader() {
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1"); // Ctrl+C shall end the program
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS,
                "1"); // the windows are not the library's
    started = SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER) == 0;
    // Nobody empties the library's event queue.
    SDL_JoystickEventState(SDL_IGNORE);
    SDL_GameControllerEventState(SDL_IGNORE);
}

GamePadReader::~GamePadReader() {
    if (started) {
        for (const OpenPad& pad : open) {
            pad.Close();
        }
        SDL_QuitSubSystem(SDL_INIT_GAMECONTROLLER);
    }
}

void GamePadReader::Read(std::vector<GamePad>& pads) {
    pads.clear();
    if (!started) {
        return;
    }
    SDL_JoystickUpdate();
    std::erase_if(open, [](const OpenPad& pad) {
        const bool gone = !SDL_JoystickGetAttached(pad.joystick);
        if (gone) {
            pad.Close();
        }
        return gone;
    });
    for (int device = 0; device < SDL_NumJoysticks(); device++) {
        const SDL_JoystickID id = SDL_JoystickGetDeviceInstanceID(device);
        const bool known = std::any_of(open.begin(), open.end(), [&](const OpenPad& pad) {
            return SDL_JoystickInstanceID(pad.joystick) == id;
        });
        if (known) {
            continue;
        }
        OpenPad pad;
        pad.controller = SDL_IsGameController(device) ? SDL_GameControllerOpen(device) : nullptr;
        pad.joystick = pad.controller ? SDL_GameControllerGetJoystick(pad.controller)
                                      : SDL_JoystickOpen(device);
        if (pad.joystick) {
            open.push_back(pad); // else it is tried again at the next call
        }
    }
    for (const OpenPad& pad : open) {
        pads.push_back(ReadPad(pad.joystick, pad.controller));
    }
}
