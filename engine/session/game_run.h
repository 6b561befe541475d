#pragma once

// The game that runs in a session, as far as others have to know of it.

// What scripts ask for; the frame answers it and sets it back.
enum RunStopRequest : int { goOn = 0, stopGame = 666, stopModule = 777 };

struct GameRun {
    bool gameRunActive = false; // the project's own script runs
    int runStopRequest = goOn;
};
