#pragma once

// The game that runs in a session, and the scripts that it runs.

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "engine/animation/camera_key.h"
#include "engine/script/context.h"

// What scripts ask for; the frame answers it and sets it back.
enum RunStopRequest : int { goOn = 0, stopGame = 666, stopModule = 777 };

// The project's four texts as they were compiled last; see scriptapi/project_scripts.h.
struct ProjectScripts {
    int shown = 0;                                          // the text in the script editor
    std::array<std::unique_ptr<ScriptProgram>, 4> programs; // null: not compiled, or with errors
    std::vector<std::string> errors;                        // of the last compile
    std::string compileStatus;                              // what it has to say
    bool usesSingleEyeDrawing = false;
};

struct GameRun {
    bool gameRunActive = false; // the project's own script runs
    int runStopRequest = goOn;

    ProjectScripts scripts;
    std::unique_ptr<ScriptContext> context; // null: no script runs
    std::string error;                      // ended the script, though not the run; empty: none

    // In seconds of the machine's clock: the last frame, and the last call of ElapsedMilliseconds.
    double lastFrame = 0, lastAsked = 0;

    // Of the edited scene, which gets them back.
    std::array<int, 2> savedSelection = {-1, -1};
    OrbitAngles savedOrbit;
};
