#include "editor/state/mouse_events.h"

namespace {

int IndexOfButton(MouseButton button) {
    return button == MouseButton::Left     ? leftButton
           : button == MouseButton::Right  ? rightButton
           : button == MouseButton::Middle ? middleButton
                                           : -1;
}

} // namespace

void AddMouseEvent(EditorInput& input, const MouseEvent& event) {
    input.mouseX = event.x;
    input.mouseY = event.y;
    const int button = IndexOfButton(event.button);
    if (event.action == MouseAction::Wheel) {
        input.wheelStep -= event.wheel;
    } else if (event.action == MouseAction::Press && button >= 0) {
        input.mouseButtons[button] = input.pressed[button] = true;
        input.doubleClicked = input.doubleClicked || (event.doubleClick && button == leftButton);
    } else if (event.action == MouseAction::Release && button >= 0) {
        input.mouseButtons[button] = false;
        input.released[button] = true;
    }
}
