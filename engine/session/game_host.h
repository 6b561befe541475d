#pragma once

// What a program lends to its games. It has one host, to which all its sessions point. Only the
// interface thread writes it.

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "engine/session/screen_metrics.h"
#include "platform/input/game_input.h"

struct Mixer;        // engine/sound/mixer.h
struct ProgramFonts; // engine/render/program_fonts.h
struct RenderDevice;

struct GameHost {
    // None of these is null while a game runs.
    RenderDevice* device = nullptr;
    ProgramFonts* fonts = nullptr;
    GameInput input;

    bool isPlayer = false;
    // A script asks for another project in the place of its own. Not set: nothing happens.
    std::function<void(const std::string& path)> openProject;
    ScreenMetrics screen;

    // Null: the first script function of sound makes one that plays into memory.
    std::shared_ptr<Mixer> mixer;

    // The 3D view, in pixels; 0: the device's whole screen.
    int viewportWidth = 0, viewportHeight = 0;

    // The program draws over the pictures that scripts have drawn whole, and presents them.
    bool drawsOverScriptFrames = false;

    // For the interface thread. Those that a program doesn't set do nothing. Texts are UTF-8.
    std::function<std::string()> clipboardText = [] { return std::string(); };
    std::function<void(std::string_view)> setClipboardText = [](std::string_view) {};
    std::function<void(int x, int y)> movePointer = [](int, int) {};
    std::function<void(bool isShown)> showPointer = [](bool) {};

    // While a script keeps the interface thread, or the end of a game waits for this function of
    // its script: answers the window system, but runs neither commands nor frames. True: the user
    // wants it to stop.
    std::function<bool(std::string_view awaited)> keepAlive = [](std::string_view awaited) {
        return !awaited.empty(); // nobody can be asked, so what a game's end waits for is stopped
    };
};
