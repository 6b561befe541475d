#pragma once

// A player from its start to its end: window, headset, game.

#include <string>
#include <vector>

struct PlayerProgram {
    std::string title;
    bool startsInDataFolder = false; // "data" of the folder that it is started in, else of its own
};

// Gives the process's exit code.
//
//   -simulated     a headset that isn't there, for who has none
//   -frames N      ends after so many frames
//   -noprintf      without reports on the terminal
int RunPlayer(const PlayerProgram& program, const std::vector<std::string>& arguments);
