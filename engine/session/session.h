#pragma once

// All live state of a running program, in one record that each program makes at its start.
//
// A subsystem declares its share as a struct of its own, with defaults, and the struct becomes a
// field here (the editor's shares: of EditorState). Who uses a share includes its header. Command
// and script handlers get the session and pass the records that they need down as arguments; what
// lies below them never sees it. So a test starts from a fresh session, and two can stand side by
// side.
//
// The editor has a session for each tab, and shows another tab by changing to its session. So all
// that belongs to one project and its game must be here and nowhere else. The window, its panels
// and the render device exist once; they show what the session says.

#include <memory>

#include "engine/session/open_project.h"
#include "platform/basics/random.h"
#include "platform/basics/share.h"
#include "platform/files/program_folders.h"

struct DrawingState;    // engine/scene/drawing/drawing_state.h
struct EditorState;     // editor/state
struct GameHost;        // game_host.h
struct GameRun;         // game_run.h
struct LightningState;  // lightning.h
struct Physics2DWorlds; // engine/physics/physics_2d.h
struct Scenes;          // engine/scene/secondary_scene.h
struct ScriptState;     // engine/script/context.h
struct Workbench;       // engine/edit/core/workbench.h

struct Session {
    GameHost* host = nullptr; // set by InitGameSession
    ProgramFolders folders;
    RandomGenerator random;
    Share<ScriptState> script;
    OpenProject project;
    Share<GameRun> game;
    Share<LightningState> lightning;
    Share<Scenes> scenes;
    Share<DrawingState> drawing;
    Share<Physics2DWorlds> physics2D; // of scripts
    Share<Workbench> workbench;
    std::shared_ptr<EditorState> editor; // null in players

    // What packages keep for themselves; see engine/game/run_shares.h.
    ShareSet shares;
    ShareSet runShares; // until the next start or stop of a game
};
