#pragma once

// All live state of a running program, in one record that each program makes at its start.
//
// A subsystem declares its share as a struct of its own, with defaults, and the struct becomes a
// field here (the editor's shares: of EditorState). Command and script handlers get the session and
// pass the records that they need down as arguments; what lies below them never sees it. So a test
// starts from a fresh session, and two can stand side by side.

#include <memory>

#include "engine/physics/physics_2d.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/context.h"
#include "engine/session/open_project.h"
#include "platform/basics/random.h"
#include "platform/files/program_folders.h"

struct EditorState; // editor/shell

struct Session {
    ProgramFolders folders;
    RandomGenerator random;
    ScriptState script;
    OpenProject project;
    Scenes scenes;
    DrawingState drawing;
    Physics2DWorlds physics2D;           // of scripts
    std::shared_ptr<EditorState> editor; // null in players
};
