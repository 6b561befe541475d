#pragma once

// Plays the project's game in its session: the script's OPEN runs once when it starts, LOOP with
// each frame, and CLOSE once when it stops. Then the edited scene is as it was before.
//
//     if (!StartGameRun(session)) ...       // session.game->error has to be shown
//     while (session.game->gameRunActive) {  // in each frame, before the scene is drawn
//         if (!RunGameFrame(session)) ...
//     }
//
// After an error neither LOOP nor CLOSE runs, but the game is played until it is stopped. Interface
// thread only.

struct SceneRecord;
struct Session;

// The project's script was compiled before; without one the run has none. False: it failed in OPEN.
[[nodiscard]] bool StartGameRun(Session& session);

// Also answers a script that wants to end the game. False: the script has just failed.
[[nodiscard]] bool RunGameFrame(Session& session);

// Without `restore` the objects stay where the game left them. Does nothing if no game runs. False:
// the script failed in CLOSE.
bool StopGameRun(Session& session, bool restore = true);

// What an earlier script may have left in a scene: all objects are shown and animated, have the
// matrices of their places, and are drawn in the usual way.
void ResetSceneRunState(SceneRecord& scene);

// ---- Time

// Since the last call, or since the game started.
float ElapsedMilliseconds(Session& session);

// Before each LOOP: TIME_DT becomes the time since the last one.
void AdvanceFrameTimer(Session& session);
// After a long pause: the next frame of the game counts from now on.
void RestartFrameTimer(Session& session);
