#include "editor/shell/window_input.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <numbers>
#include <utility>
#include <variant>

#include "editor/code/script_editor.h"
#include "editor/code/shader_editor.h"
#include "editor/history/gestures.h"
#include "editor/history/run_edit.h"
#include "editor/projects/project_opening.h"
#include "editor/shell/pending_files.h"
#include "editor/shell/shortcuts.h"
#include "editor/shell/window_layout.h"
#include "editor/state/active_modes.h"
#include "editor/state/mouse_events.h"
#include "editor/tools/command_line.h"
#include "engine/math/vectors.h"
#include "platform/system/machine.h"
#include "platform/ui/dialog.h"

namespace {

struct DroppedFiles {
    std::vector<std::string> paths;
};
using UserEvent = std::variant<KeyEvent, MouseEvent, PostedCommand, DroppedFiles>;

// The program's share.
struct WindowInput {
    std::deque<UserEvent> waiting; // the oldest first
    bool isTaking = false;
    bool hasNews = false;
    std::vector<int> newKeys;        // that went down since the last frame; no shortcut took them
    std::array<int, 512> toldKeys{}; // what the key table was told of the window's keys
    std::array<const Session*, 512> tabsOfKeys{}; // in which they went down
    int keyPress = 0; // of the key that went down last, which alone repeats
    bool pointerIsIn = false;
    int mouseX = 0, mouseY = 0; // where the user has left it; scripts move it on
    double frameEndSeconds = 0;
};

// ---- What has to wait until a frame has seen the rest

bool HasClicked(const EditorInput& input) {
    constexpr std::array<bool, 3> none = {};
    return input.pressed != none || input.released != none;
}

// A click happens where the pointer was, and so does a turn of the wheel.
bool HasToWait(const EditorProgram& program, const WindowInput&, const MouseEvent& event) {
    constexpr int restlessHand = 16; // pixels that it moves while it turns the wheel
    const EditorInput& input = program.input;
    const int way = std::max(std::abs(event.x - input.mouseX), std::abs(event.y - input.mouseY));
    const bool isNextClick = event.action == MouseAction::Press &&
                             (HasClicked(input) || !program.postedCommands.empty());
    return isNextClick || (HasClicked(input) && way > 0) ||
           (input.wheelStep != 0 && way > restlessHand);
}

// Tools and games see each key, and each click and key with the modifiers that it was made with.
bool HasToWait(const EditorProgram& program, const WindowInput& window, const KeyEvent& event) {
    if (event.repeated) {
        return false;
    }
    if (HasClicked(program.input) || program.input.wheelStep != 0) {
        return true;
    }
    if (IsModifier(event.key)) {
        return !event.down && !window.newKeys.empty();
    }
    return std::ranges::find(window.newKeys, event.key) != window.newKeys.end() ||
           (event.down && !program.postedCommands.empty());
}

bool HasToWait(const EditorProgram&, const WindowInput&, const PostedCommand&) {
    return false; // it runs after the next frame anyway
}

bool HasToWait(const EditorProgram& program, const WindowInput&, const DroppedFiles&) {
    return HasClicked(program.input) || !program.postedCommands.empty();
}

// ---- Taking

void Take(EditorProgram& program, WindowInput& window, const MouseEvent& event) {
    window.pointerIsIn = event.action != MouseAction::Leave;
    window.mouseX = event.x;
    window.mouseY = event.y;
    AddMouseEvent(program.input, event);
}

// A key that the editor has taken stays taken until its release. Games hear each repetition.
void TellKeys(EditorProgram& program, const KeyEvent& event) {
    int& state = Keys(program).keyStates[event.key];
    const bool staysTaken =
        event.repeated && state == 0 && !InAnyMode(program, Mode::Game | Mode::Module);
    ApplyKeyEvent(Keys(program), event);
    if (staysTaken) {
        state = 0;
        program.input.repeatedKeys.push_back(event.key);
    }
}

void Take(EditorProgram& program, WindowInput& window, const KeyEvent& event) {
    TellKeys(program, event);
    const bool wasHeld = std::exchange(window.toldKeys[event.key], event.down ? 1 : 0) != 0;
    const Session*& tab = window.tabsOfKeys[event.key];
    if (event.down && !event.repeated) {
        window.keyPress = ++program.input.pressCount;
        tab = &CurrentSession(program);
    }
    const bool beganHere = event.down || (wasHeld && tab == &CurrentSession(program));
    const ScopedValue press(program.input.press, window.keyPress);
    int& state = Keys(program).keyStates[event.key];
    if (HandleCommandLineKey(program, event) || HandleScriptEditorKey(program, event) ||
        HandleShaderEditorKey(program, event)) {
        state = 0;
    } else if (event.key <= 0 || IsModifier(event.key) || !beganHere) {
        return; // what went down in a dialog or another tab does nothing here
    } else if (event.key == Key::Escape && event.down && !program.workerDone) {
        CancelLongEdit(program);
        state = 0;
    } else if (event.key == Key::Escape && event.down && CancelGesture(program)) {
        state = 0;
    } else if (RunShortcut(program, event)) {
        state = 0;
    } else if (event.down && !event.repeated) {
        window.newKeys.push_back(event.key);
    }
}

void Take(EditorProgram& program, WindowInput&, const PostedCommand& command) {
    SpendSpace(program);
    PostCommand(program, command.id, command.keys);
}

void Take(EditorProgram& program, WindowInput&, const DroppedFiles& files) {
    ProcessPendingFiles(program, files.paths);
}

// ---- The queue

bool IsRelease(const UserEvent& event) {
    const auto* key = std::get_if<KeyEvent>(&event);
    return key != nullptr && !key->down && !IsModifier(key->key);
}

bool IsPlainKey(const UserEvent& event) {
    const auto* key = std::get_if<KeyEvent>(&event);
    return key != nullptr && !IsModifier(key->key);
}

// Behind a dialog, and while the scene can't be used, only what is let go counts.
bool IsIgnored(const EditorProgram& program, const UserEvent& event) {
    const auto* key = std::get_if<KeyEvent>(&event);
    const auto* mouse = std::get_if<MouseEvent>(&event);
    const bool acts = (key != nullptr && key->down) ||
                      (mouse != nullptr && (mouse->action == MouseAction::Press ||
                                            mouse->action == MouseAction::Wheel));
    return acts && (IsSceneBusy(program) || IsModalDialogOpen());
}

// Menus, dialogs and other programs take the keyboard without telling us: what was let go there is
// up here, too, and modifiers are as they are held now. One key may be left to its event.
void FollowWindowKeys(EditorProgram& program, WindowInput& window, int keyOfEvent = 0) {
    if (program.window == nullptr || !window.waiting.empty()) {
        return;
    }
    const KeyTable& held = program.window->Keys();
    KeyTable& keys = Keys(program);
    for (int key = 0; key < std::ssize(held.keyStates); key++) {
        const int state = held.keyStates[key];
        if (key != keyOfEvent && state != window.toldKeys[key] && (state == 0 || IsModifier(key))) {
            ApplyKeyEvent(keys, {.key = key, .down = state != 0, .capsLockOn = held.capsLockOn});
            window.toldKeys[key] = state;
        }
    }
    for (size_t i = 0; keyOfEvent == 0 && i < keys.wasdKeys.size(); i++) {
        keys.wasdKeys[i] &= held.wasdKeys[i];
    }
}

void TakeWaitingEvents(EditorProgram& program) {
    WindowInput& window = program.shares.Get<WindowInput>();
    if (window.isTaking) {
        return; // a shortcut lets the windows live on: what they tell is taken after it
    }
    const ScopedValue taking(window.isTaking, true);
    // Further keys may overtake the release of one: else text would come in at a letter a frame.
    bool onlyKeysPass = false;
    for (size_t i = 0; i < window.waiting.size();) {
        const UserEvent event = window.waiting[i];
        const bool isIgnored = IsIgnored(program, event);
        const bool waits =
            !isIgnored &&
            std::visit([&](const auto& one) { return HasToWait(program, window, one); }, event);
        if ((onlyKeysPass && !IsPlainKey(event)) || (waits && !IsRelease(event))) {
            break;
        }
        if (waits) {
            onlyKeysPass = true;
            i++;
            continue;
        }
        window.waiting.erase(window.waiting.begin() + static_cast<std::ptrdiff_t>(i));
        if (!isIgnored) {
            window.hasNews = true;
            std::visit([&](const auto& one) { Take(program, window, one); }, event);
        }
    }
    FollowWindowKeys(program, window);
}

void AddEvent(EditorProgram& program, UserEvent event) {
    WindowInput& window = program.shares.Get<WindowInput>();
    std::deque<UserEvent>& waiting = window.waiting;
    const auto* key = std::get_if<KeyEvent>(&event);
    FollowWindowKeys(program, window, key != nullptr ? key->key : 0);
    const auto isMove = [](const UserEvent& any) {
        const auto* mouse = std::get_if<MouseEvent>(&any);
        return mouse != nullptr && mouse->action == MouseAction::Move;
    };
    if (!waiting.empty() && isMove(waiting.back()) && isMove(event)) {
        waiting.back() = std::move(event);
    } else {
        waiting.push_back(std::move(event));
    }
    TakeWaitingEvents(program);
    RequestFrame(program);
}

} // namespace

void TakeMouseEvent(EditorProgram& program, const MouseEvent& event) {
    AddEvent(program, event);
}

void TakeKeyEvent(EditorProgram& program, const KeyEvent& event) {
    AddEvent(program, event);
}

void TakeMenuCommand(EditorProgram& program, int id) {
    const KeyTable& keys = program.window != nullptr ? program.window->Keys() : Keys(program);
    AddEvent(program, PostedCommand{id, HeldKeysOf(keys)});
}

void TakeDroppedFiles(EditorProgram& program, const std::vector<std::string>& paths) {
    AddEvent(program, DroppedFiles{paths});
}

void StartFrameInput(EditorProgram& program) {
    constexpr double framesEachSecond = 60;
    constexpr double shortestRestSeconds = 0.05;
    constexpr float longestFrame = 100;
    constexpr float phaseOfFrame = 0.1f, wholePhase = 96 * std::numbers::pi_v<float>;
    TakeWaitingEvents(program);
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
    const EditorInput& input = program.input;
    window.newKeys.clear();
    EndInputFrame(program.input);
    // The ways that the pointer has gone meanwhile start where a script has put it.
    const int movedX = input.mouseX - std::exchange(window.mouseX, input.mouseX);
    const int movedY = input.mouseY - std::exchange(window.mouseY, input.mouseY);
    for (UserEvent& event : window.waiting) {
        if (auto* mouse = std::get_if<MouseEvent>(&event)) {
            mouse->x += movedX;
            mouse->y += movedY;
        }
    }
    TakeWaitingEvents(program);
    if (program.window != nullptr) {
        program.window->SetTextInput(InAnyMode(program, Mode::Typing));
    }
    if (std::exchange(window.hasNews, false) || !window.waiting.empty()) {
        RequestFrame(program);
    }
    window.frameEndSeconds = ClockSeconds();
}
