#include "editor/state/editor_input.h"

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

void EndInputFrame(EditorInput& input) {
    input.pressed = input.released = {};
    input.doubleClicked = false;
    input.wheelStep = 0;
    input.panelMouseCapture = false;
    input.repeatedKeys.clear();
}
