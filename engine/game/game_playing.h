#pragma once

// Plays the project's game in its session: the script's OPEN runs once when it starts, LOOP with
// each frame, and CLOSE once when it stops. Then the edited scene is as it was before.
//
//     if (!StartGameRun(session)) ...       // session.game->error has to be shown
//     while (session.game->gameRunActive) {
//         BeginFrame(device);
//         if (!RunGameFrame(session)) ...
//         if (!session.game->scriptFramePresented) { DrawGameView(session); PresentFrame(device); }
//     }
//
// An error ends the game at once, without CLOSE. Interface thread only.

#include <functional>
#include <string>

#include "engine/game/edited_scene.h"
#include "engine/session/game_run.h"

struct GameHost;
struct SceneRecord;
struct Session;

// Once for a new session, before its script functions are bound. The host outlasts it.
void InitGameSession(Session& session, GameHost& host);

// The project's script was compiled before; without one the run has none. False: it failed in OPEN.
[[nodiscard]] bool StartGameRun(Session& session);

// Whether a game goes on with the first key after the last one; else it ends there. The project
// keeps it, and scripts choose anew for the game that runs.
bool LoopsAnimation(const SceneRecord& scene);
void SetAnimationLoop(SceneRecord& scene, bool loops);

// Moves the keyframe animation on, and runs LOOP and the objects' methods. Also answers a script
// that wants to end the game. False: a script has failed, here or since the last frame.
[[nodiscard]] bool RunGameFrame(Session& session);

// Takes the error of the script or of one of its threads, if there is one. True: the game is over.
// Players have nobody who could mend the script: the game keeps its first error and goes on with
// the next call.
bool StopGameOnScriptError(Session& session);
// The game's error with its line, as users read it; empty: there is none. The line is that of the
// game, or where the editor has it by now.
std::string DescribeGameError(const GameRun& game, int line);

// The main scene from the game's camera with its sun and glow; see scene_render.h.
void DrawGameView(Session& session);

// Without `restore` the objects stay where the game left them. Does nothing if no game runs. False:
// the script failed in CLOSE.
bool StopGameRun(Session& session, bool restore = true);

// ---- What games and modules have in common

// Runs a CLOSE.
void RunClose(Session& session, const std::function<void()>& run);
// For hosts that can't ask anybody whether to stop it: true when it has run for twenty grace times
// of the scripts' threads, and saves nothing.
bool IsCloseLate(const Session& session);

// A run share: the levels and switches of the panels. Scripts write over them, and then they come
// back, so what the user chooses meanwhile belongs here, too.
struct PanelLevels {
    int glow = 0, highlight = 0, animationSpeed = 0;
    PlayOptions switches;
};

// Before OPEN, while the device has the main scene's tables: fresh run shares, and the hooks.
void BeginScriptRun(Session& session);
// After LOOP: the hooks, the textures that scripts changed, and the turn of their threads.
void FinishScriptFrame(Session& session);
// After CLOSE: ends all threads, and lets go of all that the scripts made or registered.
void EndScriptRun(Session& session);

// ---- Time

// A run share of each scene.
struct AnimationSwitch {
    bool keyframeAnimationOff = false; // its clock goes on, but moves nothing
};

// Moves its keyframe animation on by a frame. True: a single play is over.
bool StepSceneAnimation(Session& session, SceneRecord& scene);

// Since the last call, or since the game started.
float ElapsedMilliseconds(Session& session);

// Before each LOOP: TIME_DT becomes the time since the last one.
void AdvanceFrameTimer(Session& session);
// After a long pause: the next frame of the game counts from now on.
void RestartFrameTimer(Session& session);
