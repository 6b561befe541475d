#include "editor/state/editor_input.h"

#include <cmath>
#include <utility>

HeldKeys HeldKeysOf(const KeyTable& keys) {
    const auto held = [&](int key) { return keys.keyStates[key] != 0; };
    return {.shift = held(Key::LeftShift) || held(Key::RightShift),
            .ctrl = held(Key::LeftCtrl) || held(Key::RightCtrl),
            .alt = held(Key::LeftAlt) || held(Key::RightAlt),
            .space = held(Key::Space),
            .enter = held(Key::Return),
            .rightShift = held(Key::RightShift),
            .rightCtrl = held(Key::RightCtrl)};
}

bool TakeKeyStep(EditorInput& input, int key) {
    const bool isPressed = std::exchange(input.keys.keyStates[key], 0) != 0;
    return std::erase(input.repeatedKeys, key) > 0 || isPressed;
}

int TakeWheelSteps(EditorInput& input, float stepsOfNotch) {
    return AddWheelSteps(input.wheelRest, std::exchange(input.wheelStep, 0.0f) * stepsOfNotch);
}

int AddWheelSteps(float& rest, float steps) {
    constexpr float roundingError = 0.001f;
    const bool turnsBack = rest * steps < 0;
    rest = turnsBack ? steps : rest + steps;
    const float whole = std::trunc(rest + std::copysign(roundingError, rest));
    rest -= whole;
    return static_cast<int>(whole);
}

void EndInputFrame(EditorInput& input) {
    input.pressed = input.released = {};
    input.doubleClicked = false;
    input.wheelStep = 0;
    input.panelMouseCapture = false;
    input.repeatedKeys.clear();
}
