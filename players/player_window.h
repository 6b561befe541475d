#pragma once

// The window on the desktop that shows what one eye sees. It gives the game its keyboard, mouse and
// pads.

#include <memory>
#include <string>

#include "platform/gpu/gpu.h"
#include "platform/input/game_input.h"
#include "players/player_keys.h"

class PlayerWindow {
public:
    PlayerWindow();
    PlayerWindow(const PlayerWindow&) = delete;
    ~PlayerWindow();

    // False: the error says why there is none.
    [[nodiscard]] bool Open(const std::string& title, int width, int height, std::string& error);
    GpuWindow Surface() const;
    float Shape() const; // its width by its height
    // Of what the window shows, whatever its own size: games count pixels there.
    void SetPictureSize(int width, int height);
    void SetEndsByCtrlQ(bool isOn);
    void SetTitle(const std::string& title);
    void ShowPointer(bool isShown);
    void MovePointer(int x, int y, GameInput& input); // in the picture

    // False: the user wants to end the game.
    [[nodiscard]] bool PollEvents(GameInput& input, CharacterKeys& characters);

private:
    struct State;
    std::unique_ptr<State> state;
};

// Also before there is a window.
void ShowErrorBox(const std::string& title, const std::string& text);
