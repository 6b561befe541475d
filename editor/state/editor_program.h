#pragma once

// What the editor has once, whatever projects are open in its tabs. Commands get it and work on
// CurrentScene(program).
//
// A tool, panel or dialog keeps what only it needs in a record of its own header, which no list
// names: program.shares.Get<T>() once for the program, CurrentEditor(program).shares.Get<T>() for
// each tab.

#include <deque>
#include <optional>

#include "editor/state/brushes.h"
#include "editor/state/colour_presets.h"
#include "editor/state/editor_input.h"
#include "editor/state/editor_settings.h"
#include "editor/state/editor_state.h"
#include "editor/state/requests.h"
#include "editor/state/tab_records.h"
#include "editor/state/wallpaper.h"
#include "engine/render/builtin_textures.h"
#include "platform/jobs/jobs.h"

class MainWindow;        // platform/ui/main_window.h
struct EditorBuffers;    // editor/viewport
struct GameHost;         // engine/session
struct HighlightEffects; // editor/viewport
struct Modules;          // editor/projects
struct ProgramFonts;     // engine/render
struct ProjectOpening;   // editor/projects
struct SceneRecord;      // engine/scene
struct SceneTabBar;      // editor/projects

// Members end in the reverse order: jobs and modules before the tabs, and those before the device.
struct EditorProgram {
    ProgramFolders folders;
    EditorSettings settings;
    MainWindow* window = nullptr;                  // null: pictures are drawn without one
    std::optional<TemporaryFolder> temporaryFiles; // for sleeping objects
    EditorInput input;
    EditorLayout layout;

    RenderDevice device;
    Share<HighlightEffects> highlights;
    Share<EditorBuffers> buffers;
    Share<ProgramFonts> fonts;
    Share<GameHost> host;            // see UpdateGameHost
    EnvironmentPictures environment; // empty until they are drawn
    Job environmentJob;

    SceneTabs tabs;
    Share<SceneTabBar> tabBar;
    ColourPresets colourPresets;
    BrushList brushes;
    Wallpaper wallpaper;
    Share<Modules> modules;
    std::shared_ptr<ProjectOpening> opening; // null: no project is being opened

    std::deque<PostedCommand> postedCommands;
    // False during long work. The scene is drawn, but commands, tools and tabs leave it alone.
    bool workerDone = true;
    StatusTip statusTip;
    std::vector<std::string> unseenMessages; // for tests and runs without a window

    ShareSet shares;
};

inline SceneTab& CurrentTab(EditorProgram& program) {
    return *program.tabs.tabs[program.tabs.current];
}
inline Session& CurrentSession(EditorProgram& program) {
    return *CurrentTab(program).session;
}
inline EditorState& CurrentEditor(EditorProgram& program) {
    return *CurrentSession(program).editor;
}
// The one that is edited: the main scene of the shown tab.
SceneRecord& CurrentScene(EditorProgram& program);
// As the frame sees them; the window may know of later ones. Whoever takes a key sets it to 0.
KeyTable& Keys(EditorProgram& program);
