#include "platform/input/game_input.h"

#include <cstdlib>
#include <utility>

#include "platform/basics/utf8.h"

namespace {

struct ButtonUse {
    int key;
    int entry; // of joystickButtons
};

constexpr ButtonUse buttonUses[] = {{Key::Space, 0},     {Key::Return, 1},   {Key::RightShift, 4},
                                    {Key::LeftShift, 5}, {Key::LeftCtrl, 7}, {Key::RightCtrl, 8},
                                    {Key::Tab, 11},      {Key::Escape, 12}};

// From -5 to 5.
int AxisSteps(float axis) {
    return static_cast<int>(axis * 5);
}

// The key of the direction's sign goes down, and the other one up.
void SetArrows(GameInput& input, float direction, int lessKey, int moreKey) {
    HoldKey(*input.keys, lessKey, direction < 0);
    HoldKey(*input.keys, moreKey, direction > 0);
    input.padUsed = input.padUsed || direction != 0;
}

// Small changes are a trembling thumb. But a stick that is let go always releases its key.
void FollowStick(GameInput& input, float axis, int& last, int lessKey, int moreKey) {
    constexpr int pressedFrom = 2, trembling = 2;
    const int steps = AxisSteps(axis);
    const bool isLetGo = steps == 0 && std::abs(last) >= pressedFrom;
    if (std::abs(steps - last) > trembling || isLetGo) {
        SetArrows(input, std::abs(steps) >= pressedFrom ? axis : 0, lessKey, moreKey);
        last = steps;
    }
}

void MoveVirtualPointer(GameInput& input, float axis, float frameUnits, float& offset) {
    constexpr int movesFrom = 3;
    constexpr float pixelsEachFrame = 5, fasterWhileCentred = 1.7f;
    if (std::abs(AxisSteps(axis)) >= movesFrom) {
        const float step =
            frameUnits * pixelsEachFrame * (input.mouseCentred ? fasterWhileCentred : 1);
        offset += axis < 0 ? -step : step;
        input.padUsed = true;
    } else if (!input.mouseCentred) {
        offset = 0;
    }
}

void FollowHat(GameInput& input, const PadDirection& hat) {
    const PadDirection before = std::exchange(input.joystick.hat, hat);
    if (hat != PadDirection() || before != PadDirection()) {
        SetArrows(input, hat.x, Key::Left, Key::Right);
        SetArrows(input, hat.y, Key::Up, Key::Down);
    }
}

void FollowButtons(GameInput& input, const std::vector<bool>& buttons) {
    for (size_t i = 0; i < std::size(buttonUses); i++) {
        const bool isDown = i < buttons.size() && buttons[i];
        if (std::exchange(input.joystick.buttons[i], isDown) == isDown) {
            continue;
        }
        const int state = isDown ? 1 : 0;
        HoldKey(*input.keys, buttonUses[i].key, isDown);
        input.joystickButtons[buttonUses[i].entry] = state;
        if (i == 0) {
            input.mouseButtons[0] = state;
        }
        input.padUsed = input.padUsed || isDown;
    }
}

void FollowPad(GameInput& input, const GamePad& pad, float frameUnits) {
    FollowStick(input, pad.leftStick.x, input.joystick.lastX, Key::Left, Key::Right);
    FollowStick(input, pad.leftStick.y, input.joystick.lastY, Key::Up, Key::Down);
    MoveVirtualPointer(input, pad.rightStick.x, frameUnits, input.virtualPointerX);
    MoveVirtualPointer(input, pad.rightStick.y, frameUnits, input.virtualPointerY);
    FollowHat(input, pad.hats.empty() ? PadDirection() : pad.hats[0]);
    FollowButtons(input, pad.buttons);
}

// All that the pad holds down goes up.
void ForgetPad(GameInput& input) {
    input.mouseCentred = false;
    FollowPad(input, {}, 0);
    input.joystick = {};
    input.padUsed = false;
}

} // namespace

void ResetGameInput(GameInput& input) {
    ForgetPad(input);
    input.scriptInputBlocked = false;
    input.lastChar = 0;
    ForgetTypedText(input);
}

void ReleaseScriptedKeys(GameInput& input) {
    for (size_t key = 0; key < input.scriptedKeys.size(); key++) {
        if (input.scriptedKeys[key]) {
            input.keys->keyStates[key] = 0;
        }
    }
    input.scriptedKeys.reset();
}

void ForgetTypedText(GameInput& input) {
    input.charAvailable = false;
    input.keys->typedText.clear();
}

void LatchTypedCharacter(GameInput& input) {
    const char32_t typed = input.codeEditorShown ? 0 : TakeTypedCharacter(*input.keys);
    std::string text;
    AppendUtf8(text, typed);
    text = ToScriptText(text);
    if (typed != 0 && text.size() == 1) {
        input.lastChar = static_cast<unsigned char>(text[0]);
        input.charAvailable = true;
    }
}

void PollJoystick(GameInput& input, float frameUnits) {
    if (!input.pads.empty()) {
        input.joystick.isConnected = true;
        FollowPad(input, input.pads[0], frameUnits);
    } else if (input.joystick.isConnected) {
        ForgetPad(input);
    }
}
