#include "editor/panel_kit/panel_mouse.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr int repeatFrames = 11;
// Longer, so that a slow click is not taken for two.
constexpr int firstRepeatFrames = 2 * repeatFrames;

int FirstPart(const PanelItem& item) {
    return ButtonCount(item) > 1 ? 1 : 0;
}

void AgeStates(PanelItem& item, int frames) {
    for (int i = 0; i < ButtonCount(item); i++) {
        int& state = ButtonState(item, FirstPart(item) + i);
        state = std::min(state < 0 && !IsLatch(item) ? state + frames : state, buttonReleased);
    }
    if (item.kind == PROP_SWITCH) {
        item.param1 = 0;
    } else if (item.kind == PROP_SLIDER) {
        item.param3 = 0;
    }
}

bool IsTimeToRepeat(PanelGrip& grip, int frames) {
    grip.framesToRepeat -= frames;
    if (grip.framesToRepeat > 0) {
        return false;
    }
    grip.framesToRepeat = repeatFrames;
    return true;
}

// The end that a double click jumps to: the nearer one, unless the value is there already.
int SliderEnd(const PanelItem& item, const PixelBox& track, float x) {
    const bool toMaximum = item.value < item.param1 ||
                           (item.value + 1.0 < item.param2 &&
                            SliderValueAt(item, track, x) > (1.0 * item.param1 + item.param2) / 2);
    return toMaximum ? std::max(item.param1, item.param2) : item.param1;
}

// These return true for a click.

bool UseSlider(PanelItem& item, const PixelBox& track, bool isPressed, const PanelMouse& mouse,
               PanelGrip& grip) {
    const PixelBox knob = SliderKnob(item, track);
    const bool isOnKnob = mouse.isOver && Contains(knob, mouse.x, mouse.y);
    const bool isGripped = grip.item == &item && mouse.held;
    const int before = item.value;
    item.param3 = isOnKnob || isGripped ? 1 : 0;
    if (isPressed && mouse.doubleClicked && grip.clickedTrack == &item) {
        item.value = SliderEnd(item, track, mouse.x);
        grip = {};
    } else if (isPressed) {
        item.value = SliderValueOfClick(item, track, mouse.x);
        grip.drags = !isOnKnob;
        grip.value = isOnKnob ? before : item.value;
        grip.clickedTrack = isOnKnob ? nullptr : &item;
    } else if (isGripped) {
        grip.drags = grip.drags || std::abs(mouse.x - grip.x) > knob.width / 4;
        if (grip.drags) {
            item.value = mouse.x == grip.x ? grip.value : SliderValueAt(item, track, mouse.x);
        } else if (IsTimeToRepeat(grip, mouse.frames)) {
            // The knob steps on until it has come to the pointer, and rests there.
            const int next = SliderValueOfClick(item, track, mouse.x);
            const bool goesOn = next > before ? before > grip.value : before < grip.value;
            item.value = goesOn ? next : before;
        }
    }
    const bool clicks = isPressed || item.value != before;
    item.changed = item.changed || clicks;
    return clicks;
}

bool UseSwitch(PanelItem& item, bool isHovered, bool isPressed) {
    item.param1 = isHovered ? 1 : 0;
    if (isPressed) {
        item.value = (item.value & 1) == 0 ? 1 : 0;
    }
    return isPressed;
}

bool UseButton(PanelItem& item, int part, bool isHovered, bool isPressed, const PanelMouse& mouse,
               PanelGrip& grip) {
    int& state = ButtonState(item, part);
    const bool isHeld = isHovered && mouse.held && grip.item == &item && grip.part == part;
    const bool clicks = isPressed || (isHeld && item.repeats && !IsLatch(item) &&
                                      IsTimeToRepeat(grip, mouse.frames));
    if (clicks) {
        state = IsLatch(item) && state < 0 ? buttonReleased : buttonPressed;
    } else if (isHovered && state == buttonReleased) {
        state = buttonHovered;
    }
    return clicks;
}

} // namespace

int HitTestPanel(EditorPanel& panel, const PanelLayout& layout, int context, PanelMouse& mouse,
                 PanelGrip& grip) {
    for (PanelItem& item : panel.items) {
        AgeStates(item, mouse.frames);
    }
    const auto isOn = [&](const PixelBox& box) {
        return mouse.isOver && Contains(box, mouse.x, mouse.y);
    };
    if (isOn(layout.titleBar) && std::exchange(mouse.pressed, false) && panel.openProgress < 0) {
        panel.open = !panel.open;
        panel.openProgress = panel.open ? 0 : 1;
    }
    int code = noPanelClick;
    for (size_t i = 0; i < layout.rows.size() && panel.open; i++) {
        PanelItem& item = panel.items[i];
        if ((item.contextMask & context) == 0) {
            continue;
        }
        for (const PanelPart& part : layout.rows[i].parts) {
            const bool isHovered = isOn(part.box);
            const bool isPressed = isHovered && std::exchange(mouse.pressed, false);
            if (isPressed) {
                grip = {&item, part.part, mouse.x, firstRepeatFrames, false, grip.clickedTrack};
            }
            const bool clicks = item.kind == PROP_SLIDER
                                    ? UseSlider(item, part.box, isPressed, mouse, grip)
                                : item.kind == PROP_SWITCH
                                    ? UseSwitch(item, isHovered, isPressed)
                                    : UseButton(item, part.part, isHovered, isPressed, mouse, grip);
            code = clicks ? PanelButtonCode(item.id, part.part) : code;
        }
    }
    return code;
}

bool HasFlashingButton(const EditorPanel& panel) {
    return std::ranges::any_of(panel.items, [](const PanelItem& item) {
        for (int i = 0; i < ButtonCount(item) && !IsLatch(item); i++) {
            if (ButtonState(item, FirstPart(item) + i) < 0) {
                return true;
            }
        }
        return false;
    });
}
