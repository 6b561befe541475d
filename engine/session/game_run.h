#pragma once

// The game that runs in a session, and the scripts that it runs; see engine/game.

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "engine/script/context.h"

// What scripts ask for; the frame answers it and sets it back.
enum RunStopRequest : int { goOn = 0, stopGame = 666, stopModule = 777 };

// The project's four texts as they were compiled last; see game/project_scripts.h.
struct ProjectScripts {
    int shown = 0;                                          // the text in the script editor
    std::array<std::unique_ptr<ScriptProgram>, 4> programs; // null: not compiled, or with errors
    std::array<std::string, 4> compiledTexts;               // that the programs were made from
    std::vector<std::string> errors;                        // of the last compile
    std::string compileStatus;                              // what it has to say
    bool usesSingleEyeDrawing = false;
};

// The check items of the panel "Render Parameters / Animations", in the order in which setParam
// numbers them from 1. After a game they are as the user has left them, but for executeScript,
// which scripts choose for the next start.
struct PlayOptions {
    bool showEnvironment = false;
    bool cameraAnimation = false;
    bool showAnimationInfo = false;
    bool drawGrid = false;
    bool executeScript = true; // off: only the keyframe animation plays
    bool singlePlay = false;   // the game ends with the animation's last key
    bool showLights = false;
    bool showObjectInfo = false;
};

struct GameRun {
    bool gameRunActive = false; // the project's own game runs, not a module
    int runStopRequest = goOn;
    PlayOptions options;

    ProjectScripts scripts;
    std::unique_ptr<ScriptContext> context; // null: no script runs

    // The report of the error that ended the last game; empty: there was none.
    std::string error;
    int errorLine = 0; // of the first text, counted from 1; 0: it stands in none of its lines

    // The script has presented this frame itself, so the program draws none.
    bool scriptFramePresented = false;

    float frameDT = 0;         // the clock of the keyframe animation, in keys
    float frameStepFactor = 1; // the last frame in 60ths of a second, which scripts know as TIME_DT
    float fixedFrameStep = 0;  // that every frame takes, for films and tests; 0: the clock decides

    // In seconds of the machine's clock: the last frame, and the last call of ElapsedMilliseconds.
    double lastFrame = 0, lastAsked = 0;
    // Of the same clock, when CLOSE began; 0: none runs. No share: it is read beside running
    // threads.
    double closeStart = 0;
};
