#include "players/player_window.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <pthread.h>
#include <sys/prctl.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "platform/basics/joined_text.h"
#include "platform/basics/text_rows.h"
#include "platform/basics/utf8.h"

struct PlayerWindow::State {
    SDL_Window* window = nullptr;
    xcb_connection_t* connection = nullptr; // of the GPU: windows are the whole server's
    uint32_t number = 0;
    GamePadReader pads;
    int pictureWidth = 0, pictureHeight = 0;
    std::array<int, 2> wanted = {}; // where MovePointer has put it last, in the picture
    bool endsByCtrlQ = false;

    bool EndsGame(const SDL_KeyboardEvent& event) const {
        const bool isCtrlQ = event.keysym.sym == SDLK_q && (event.keysym.mod & KMOD_CTRL) != 0;
        return event.repeat == 0 && (event.keysym.sym == SDLK_ESCAPE || (endsByCtrlQ && isCtrlQ));
    }

    std::array<int, 2> WantedInWindow() const {
        int width = 0, height = 0;
        SDL_GetWindowSize(window, &width, &height);
        return {wanted[0] * width / std::max(pictureWidth, 1),
                wanted[1] * height / std::max(pictureHeight, 1)};
    }

    // Games see the very place that they have chosen, though the window may be smaller than the
    // picture: else a view that follows the pointer's way from there would drift.
    void TakePointer(const SDL_MouseMotionEvent& event, GameInput& input) const {
        if (WantedInWindow() == std::array{event.x, event.y}) {
            input.mouseX = wanted[0];
            input.mouseY = wanted[1];
            return;
        }
        int width = 0, height = 0;
        SDL_GetWindowSize(window, &width, &height);
        input.mouseX = event.x * pictureWidth / std::max(width, 1);
        input.mouseY = event.y * pictureHeight / std::max(height, 1);
    }
};

namespace {

int KeyOf(const SDL_Keysym& key) {
    struct Row {
        SDL_Keycode code;
        int key;
    };
    constexpr Row rows[] = {
        {SDLK_BACKSPACE, Key::Backspace},
        {SDLK_TAB, Key::Tab},
        {SDLK_RETURN, Key::Return},
        {SDLK_ESCAPE, Key::Escape},
        {SDLK_SPACE, Key::Space},
        {SDLK_PAGEUP, Key::PageUp},
        {SDLK_PAGEDOWN, Key::PageDown},
        {SDLK_END, Key::End},
        {SDLK_HOME, Key::Home},
        {SDLK_LEFT, Key::Left},
        {SDLK_UP, Key::Up},
        {SDLK_RIGHT, Key::Right},
        {SDLK_DOWN, Key::Down},
        {SDLK_INSERT, Key::Insert},
        {SDLK_DELETE, Key::Delete},
        {SDLK_LSHIFT, Key::LeftShift},
        {SDLK_RSHIFT, Key::RightShift},
        {SDLK_LCTRL, Key::LeftCtrl},
        {SDLK_RCTRL, Key::RightCtrl},
        {SDLK_LALT, Key::LeftAlt},
        {SDLK_RALT, Key::RightAlt},
        {SDLK_CAPSLOCK, Key::CapsLock},
    };
    for (const Row& row : rows) {
        if (row.code == key.sym) {
            return row.key;
        }
    }
    if (key.sym >= SDLK_a && key.sym <= SDLK_z) {
        return key.sym - SDLK_a + 'A';
    }
    if (key.sym >= SDLK_F1 && key.sym <= SDLK_F12) {
        return key.sym - SDLK_F1 + Key::F1;
    }
    // By its place, as the characters above the letters differ from layout to layout.
    if (key.scancode >= SDL_SCANCODE_1 && key.scancode <= SDL_SCANCODE_0) {
        return key.scancode == SDL_SCANCODE_0 ? '0' : key.scancode - SDL_SCANCODE_1 + '1';
    }
    return 0;
}

void TakeKey(GameInput& input, CharacterKeys& characters, const SDL_KeyboardEvent& event) {
    const bool isDown = event.type == SDL_KEYDOWN;
    const int held = event.keysym.mod;
    const bool isCapsLockOn = (held & KMOD_CAPS) != 0;
    ApplyKeyEvent(*input.keys, {.key = KeyOf(event.keysym),
                                .down = isDown,
                                .repeated = event.repeat != 0,
                                .capsLockOn = isCapsLockOn});
    PressCharacterKey(characters, event.keysym.scancode, event.keysym.sym, isDown,
                      {.isUpper = ((held & KMOD_SHIFT) != 0) != isCapsLockOn,
                       .isAltGr = (held & (KMOD_RALT | KMOD_MODE)) != 0});
}

bool NextEvent(SDL_Event& event, SDL_eventaction action) {
    return SDL_PeepEvents(&event, 1, action, SDL_FIRSTEVENT, SDL_LASTEVENT) > 0;
}

// The release of what has gone down since the last frame, which would never see it: it waits for
// the next one, with all that came after it.
bool EndsTap(const SDL_Event& event, std::vector<int>& pressed) {
    const bool isKey = event.type == SDL_KEYDOWN || event.type == SDL_KEYUP;
    const bool isButton = event.type == SDL_MOUSEBUTTONDOWN || event.type == SDL_MOUSEBUTTONUP;
    const int number = isKey ? event.key.keysym.scancode : isButton ? -event.button.button : 0;
    if ((event.type == SDL_KEYDOWN && event.key.repeat == 0) || event.type == SDL_MOUSEBUTTONDOWN) {
        pressed.push_back(number);
    }
    return (event.type == SDL_KEYUP || event.type == SDL_MOUSEBUTTONUP) &&
           std::ranges::find(pressed, number) != pressed.end();
}

} // namespace

PlayerWindow::PlayerWindow() : state(std::make_unique<State>()) {}

PlayerWindow::~PlayerWindow() {
    if (state->connection != nullptr) {
        xcb_disconnect(state->connection);
    }
    if (state->window != nullptr) {
        SDL_DestroyWindow(state->window);
    }
}

bool PlayerWindow::Open(const std::string& title, int width, int height, std::string& error) {
    // The GPU draws into X11 windows, whatever the user's SDL_VIDEODRIVER says.
    SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER, "x11", SDL_HINT_OVERRIDE);
    // Input methods, such as those for Vietnamese, would take the letters that are keys of games.
    setenv("XMODIFIERS", "@im=none", 1);
    setenv("SDL_IM_MODULE", "none", 1);
    setenv("IBUS_ADDRESS", "/dev/null", 1);
    // Who comes back from another program by a click on a button also presses it.
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    if (SDL_InitSubSystem(SDL_INIT_VIDEO | SDL_INIT_EVENTS) != 0) {
        error = std::string("SDL could not initialize! SDL Error: ") + SDL_GetError();
        return false;
    }
    state->window = SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED,
                                     width, height, SDL_WINDOW_SHOWN | SDL_WINDOW_RESIZABLE);
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (state->window == nullptr || SDL_GetWindowWMInfo(state->window, &info) == SDL_FALSE ||
        info.subsystem != SDL_SYSWM_X11) {
        error = std::string("Window could not be created! SDL Error: ") + SDL_GetError();
        return false;
    }
    state->number = static_cast<uint32_t>(info.info.x11.window);
    state->connection = xcb_connect(nullptr, nullptr);
    if (xcb_connection_has_error(state->connection) != 0) {
        error = "The window system can't be reached.";
        return false;
    }
    SDL_StartTextInput();
    return true;
}

GpuWindow PlayerWindow::Surface() const {
    return {state->connection, state->number};
}

float PlayerWindow::Shape() const {
    int width = 0, height = 0;
    SDL_GetWindowSize(state->window, &width, &height);
    return static_cast<float>(std::max(width, 1)) / static_cast<float>(std::max(height, 1));
}

void PlayerWindow::SetPictureSize(int width, int height) {
    state->pictureWidth = width;
    state->pictureHeight = height;
}

void PlayerWindow::SetTitle(const std::string& title) {
    if (title != SDL_GetWindowTitle(state->window)) {
        SDL_SetWindowTitle(state->window, title.c_str());
    }
}

void PlayerWindow::SetEndsByCtrlQ(bool isOn) {
    state->endsByCtrlQ = isOn;
}

void PlayerWindow::ShowPointer(bool isShown) {
    SDL_ShowCursor(isShown ? SDL_ENABLE : SDL_DISABLE);
}

void PlayerWindow::MovePointer(int x, int y, GameInput& input) {
    // The next frame may come before the window has heard of the move.
    input.mouseX = x;
    input.mouseY = y;
    state->wanted = {x, y};
    // Other programs have the pointer for themselves.
    if ((SDL_GetWindowFlags(state->window) & SDL_WINDOW_INPUT_FOCUS) != 0) {
        const auto [left, top] = state->WantedInWindow();
        SDL_WarpMouseInWindow(state->window, left, top);
    }
}

bool PlayerWindow::PollEvents(GameInput& input, CharacterKeys& characters) {
    bool goesOn = true;
    input.wheelValue = 0;
    input.doubleClickFlag = false;
    std::vector<int> pressed;
    SDL_Event event;
    SDL_PumpEvents();
    while (NextEvent(event, SDL_PEEKEVENT) && !EndsTap(event, pressed)) {
        NextEvent(event, SDL_GETEVENT);
        switch (event.type) {
            case SDL_QUIT:
                goesOn = false;
                break;
            case SDL_KEYDOWN:
            case SDL_KEYUP:
                TakeKey(input, characters, event.key);
                goesOn = goesOn && !(event.type == SDL_KEYDOWN && state->EndsGame(event.key));
                break;
            case SDL_TEXTINPUT:
                for (std::string_view text = event.text.text; !text.empty();) {
                    const char32_t typed = TakeUtf8(text);
                    AddTypedText(*input.keys, {&typed, 1});
                }
                break;
            case SDL_MOUSEMOTION:
                state->TakePointer(event.motion, input);
                break;
            case SDL_MOUSEBUTTONDOWN:
            case SDL_MOUSEBUTTONUP:
                if (event.button.button == SDL_BUTTON_LEFT ||
                    event.button.button == SDL_BUTTON_RIGHT) {
                    const bool isDown = event.type == SDL_MOUSEBUTTONDOWN;
                    input.mouseButtons[event.button.button == SDL_BUTTON_LEFT ? 0 : 1] =
                        isDown ? 1 : 0;
                    input.doubleClickFlag |= isDown && event.button.clicks == 2;
                }
                break;
            case SDL_MOUSEWHEEL:
                // 0: sideways, or less than a notch
                input.wheelValue =
                    event.wheel.y != 0 ? std::clamp(-event.wheel.y, -1, 1) : input.wheelValue;
                break;
            case SDL_WINDOWEVENT:
                if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) {
                    ReleaseKeys(*input.keys);
                    characters = {};
                }
                break;
            default:
                break;
        }
    }
    state->pads.Read(input.pads);
    return goesOn;
}

void ShowErrorBox(const std::string& title, const std::string& text) {
    // SDL shows the box in a process of its own, which would outlive this one.
    static const int isPrepared = pthread_atfork(nullptr, nullptr, [] { //
        prctl(PR_SET_PDEATHSIG, SIGKILL);
    });
    static_cast<void>(isPrepared);
    std::fprintf(stderr, "%s: %s\n", title.c_str(), text.c_str());
    // The box grows with its longest line, also beyond the screen.
    constexpr size_t longestLine = 70;
    std::string lines;
    for (const std::string_view row : BreakIntoRows(text, longestLine)) {
        lines += Joined(row, "\n");
    }
    SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, title.c_str(), lines.c_str(), nullptr);
}
