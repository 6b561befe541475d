#pragma once

// All live state of a running program, in one record that each program makes at its start.
//
// A subsystem declares its share as a struct of its own, with defaults, and the struct becomes a
// field here (the editor's shares: of EditorState). Command and script handlers get the session and
// pass the records that they need down as arguments; what lies below them never sees it. So a test
// starts from a fresh session, and two can stand side by side.
//
// The editor has a session for each tab, and shows another tab by changing to its session. So all
// that belongs to one project and its game must be here and nowhere else. Of subsystems that are
// still to come these are:
// - the game's run: compiled scripts of the four texts, threads, clocks, cameras that it follows,
//   open files, registered functions, and the scene as it was before the game changed it
// - what its scripts made: windows, menus, tool bars and their waiting events, fonts, sprites,
//   images, videos, sounds and music, sockets, physics settings, particles, lightning, voxels,
//   path finding, stroke patterns, quick balls, brushes and generated texts
// - how scripts draw: fog, glow, their own passes and matrices, shadow lengths and aspect
// - the editor's share: selected tools and their values, marked points and shapes, undo, paint
//   layers, script texts with their places and errors, the journal and the background picture
// The window, its panels and the render device exist once; they show what the session says.

#include <memory>

#include "engine/physics/physics_2d.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/context.h"
#include "engine/session/game_run.h"
#include "engine/session/lightning.h"
#include "engine/session/open_project.h"
#include "platform/basics/random.h"
#include "platform/files/program_folders.h"

struct EditorState; // editor/shell

struct Session {
    ProgramFolders folders;
    RandomGenerator random;
    ScriptState script;
    OpenProject project;
    GameRun game;
    LightningState lightning;
    Scenes scenes;
    DrawingState drawing;
    Physics2DWorlds physics2D;           // of scripts
    std::shared_ptr<EditorState> editor; // null in players
};
