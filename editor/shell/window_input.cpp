#include "editor/shell/window_input.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

#include "editor/code/script_editor.h"
#include "editor/code/shader_editor.h"
#include "editor/history/run_edit.h"
#include "editor/shell/shortcuts.h"
#include "editor/shell/window_layout.h"
#include "editor/state/mouse_events.h"
#include "editor/tools/command_line.h"
#include "platform/system/machine.h"

namespace {

// A modifier that is up again before a frame has seen what was pressed or clicked with it.
struct LateModifier {
    int key = 0;
    size_t waitingEvents = 0; // of laterMouseEvents: those that happened while it was held
};

// The program's share.
struct WindowInput {
    bool pointerIsIn = false;
    bool hasNews = false;
    // What the mouse did at other places after a press or release that no frame has seen yet: else
    // that would happen where the pointer has gone to meanwhile.
    std::vector<MouseEvent> laterMouseEvents;
    int mouseX = 0, mouseY = 0;     // where the others have left it; scripts move it on
    std::vector<int> unseenPresses; // keys that went down since the last frame
    std::vector<int> lateReleases;  // those of them that are up again
    std::vector<LateModifier> lateModifiers;
    double frameEndSeconds = 0;
};

bool HasToWait(const WindowInput& window, const EditorInput& input, const MouseEvent& event) {
    constexpr std::array<bool, 3> none = {};
    const bool hasClicked = input.pressed != none || input.released != none;
    return !window.laterMouseEvents.empty() ||
           (hasClicked && (event.x != input.mouseX || event.y != input.mouseY));
}

void ReleaseLateModifiers(EditorProgram& program, WindowInput& window, bool clicksKeepTheirs) {
    KeyTable& keys = Keys(program);
    std::erase_if(window.lateModifiers, [&](const LateModifier& modifier) {
        const bool isReleased = !clicksKeepTheirs || modifier.waitingEvents == 0;
        if (isReleased) {
            ApplyKeyEvent(keys, {.key = modifier.key, .capsLockOn = keys.capsLockOn});
        }
        return isReleased;
    });
}

// Up to the last click: moves after it need no modifier.
size_t CountWaitingClickEvents(const WindowInput& window) {
    const std::vector<MouseEvent>& events = window.laterMouseEvents;
    const auto afterLast =
        std::find_if(events.rbegin(), events.rend(), [](const MouseEvent& event) {
            return event.action != MouseAction::Move && event.action != MouseAction::Leave;
        });
    return static_cast<size_t>(events.rend() - afterLast);
}

void TakeModifier(EditorProgram& program, WindowInput& window, const KeyEvent& event) {
    std::erase_if(window.lateModifiers,
                  [&](const LateModifier& modifier) { return modifier.key == event.key; });
    const size_t waitingEvents = CountWaitingClickEvents(window);
    if (!event.down && (!window.unseenPresses.empty() || !window.lateReleases.empty() ||
                        program.input.pressed != std::array<bool, 3>{} || waitingEvents > 0)) {
        KeyTable& keys = Keys(program);
        const int lastKeyCode = keys.lastKeyCode;
        ApplyKeyEvent(keys, {.key = event.key, .down = true, .capsLockOn = keys.capsLockOn});
        keys.lastKeyCode = lastKeyCode;
        window.lateModifiers.push_back({event.key, waitingEvents});
    }
}

} // namespace

void TakeMouseEvent(EditorProgram& program, const MouseEvent& event) {
    WindowInput& window = program.shares.Get<WindowInput>();
    window.hasNews = true;
    RequestFrame(program);
    if (HasToWait(window, program.input, event)) {
        window.laterMouseEvents.push_back(event);
        return;
    }
    window.pointerIsIn = event.action != MouseAction::Leave;
    window.mouseX = event.x;
    window.mouseY = event.y;
    AddMouseEvent(program.input, event);
}

void TakeKeyEvent(EditorProgram& program, const KeyEvent& event) {
    WindowInput& window = program.shares.Get<WindowInput>();
    window.hasNews = true;
    RequestFrame(program);
    if (event.down && !IsModifier(event.key)) {
        ReleaseLateModifiers(program, window, false);
    }
    if (HandleCommandLineKey(program, event) || HandleScriptEditorKey(program, event) ||
        HandleShaderEditorKey(program, event)) {
        Keys(program).keyStates[event.key] = 0;
        return;
    }
    if (event.key <= 0) {
        return;
    }
    if (IsModifier(event.key)) {
        TakeModifier(program, window, event);
        return;
    }
    int& state = Keys(program).keyStates[event.key];
    if (event.down) {
        std::erase(window.lateReleases, event.key);
    }
    // Not in the frame: that may come when the key is up again.
    if (event.key == Key::Escape && event.down && !program.workerDone) {
        CancelLongEdit(program);
        state = 0;
    } else if (RunShortcut(program, event)) {
        state = 0;
    } else if (event.down && !event.repeated) {
        window.unseenPresses.push_back(event.key);
    } else if (!event.down && std::erase(window.unseenPresses, event.key) > 0) {
        state = 1;
        window.lateReleases.push_back(event.key);
    }
}

void StartFrameClock(EditorProgram& program) {
    constexpr double framesEachSecond = 60;
    constexpr double shortestRestSeconds = 0.05;
    constexpr float longestFrame = 100;
    constexpr float phaseOfFrame = 0.1f, wholePhase = 96 * std::numbers::pi_v<float>;
    EditorInput& input = program.input;
    const double now = ClockSeconds();
    const auto frames =
        static_cast<float>((now - std::exchange(input.seconds, now)) * framesEachSecond);
    const bool hasRested =
        now - program.shares.Get<WindowInput>().frameEndSeconds > shortestRestSeconds;
    if (hasRested) {
        program.statusTip.statusTipHold = std::max(program.statusTip.statusTipHold - frames, 0.0f);
    }
    input.frameStepFactor = hasRested || frames > longestFrame ? 1 : frames;
    input.framePhase =
        std::fmod(input.framePhase + phaseOfFrame * input.frameStepFactor, wholePhase);
}

void FindCursorRegion(EditorProgram& program) {
    EditorInput& input = program.input;
    input.cursorRegion = program.shares.Get<WindowInput>().pointerIsIn
                             ? HitTestCursorRegion(program.layout, input.mouseX, input.mouseY)
                             : CursorRegion::Elsewhere;
}

void FinishFrameInput(EditorProgram& program) {
    WindowInput& window = program.shares.Get<WindowInput>();
    for (const int key : std::exchange(window.lateReleases, {})) {
        Keys(program).keyStates[key] = 0;
    }
    ReleaseLateModifiers(program, window, true);
    window.unseenPresses.clear();
    EndInputFrame(program.input);
    const int movedX = program.input.mouseX - window.mouseX;
    const int movedY = program.input.mouseY - window.mouseY;
    const size_t waitingEvents = window.laterMouseEvents.size();
    for (MouseEvent event : std::exchange(window.laterMouseEvents, {})) {
        event.x += movedX;
        event.y += movedY;
        TakeMouseEvent(program, event);
    }
    const size_t takenEvents = waitingEvents - window.laterMouseEvents.size();
    for (LateModifier& modifier : window.lateModifiers) {
        modifier.waitingEvents -= std::min(modifier.waitingEvents, takenEvents);
    }
    if (std::exchange(window.hasNews, false)) {
        RequestFrame(program);
    }
    window.frameEndSeconds = ClockSeconds();
}
