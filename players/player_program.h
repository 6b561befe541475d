#pragma once

// A player from its start to its end: window, headset, game.

#include <string>
#include <vector>

struct PlayerProgram {
    std::string title;
    // Then the project lies in "data" of the folder that the player is started in, else beside the
    // player; its game waits while nobody wears the headset; the window has half the size of an
    // eye's picture; and Ctrl+Q ends it, too.
    bool isOculus = false;
};

constexpr const char* playerOptionsHelp =
    "-simulated     a headset that isn't there, for who has none\n"
    "-data FOLDER   with player.conf, in the place of the usual one\n"
    "-frames N      ends after so many frames\n"
    "-noprintf      without reports on the terminal\n";

// Gives the process's exit code.
int RunPlayer(const PlayerProgram& program, const std::vector<std::string>& arguments);
