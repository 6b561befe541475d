#pragma once

// What the editor has once, whatever projects are open in its tabs. Commands get it and work on
// CurrentSession(program).

#include <optional>

#include "editor/shell/brushes.h"
#include "editor/shell/colour_presets.h"
#include "editor/shell/modules.h"
#include "editor/shell/scene_tab_bar.h"
#include "editor/shell/scene_tabs.h"
#include "editor/shell/wallpaper.h"
#include "editor/viewport/editor_buffers.h"
#include "editor/viewport/editor_fonts.h"
#include "editor/viewport/highlight_effects.h"
#include "engine/render/builtin_textures.h"
#include "platform/jobs/jobs.h"
#include "platform/ui/main_window.h"

struct ProjectOpening; // project_opening.h

struct EditorProgram {
    ProgramFolders folders;
    MainWindow* window = nullptr;                  // null: pictures are drawn without one
    std::optional<TemporaryFolder> temporaryFiles; // for sleeping objects
    RenderDevice device;
    HighlightEffects highlights;
    EditorBuffers buffers;
    EditorFonts fonts;
    EnvironmentPictures environment; // empty until they are drawn
    Job environmentJob;
    SceneTabs tabs; // go before the device that they show on
    SceneTabBar tabBar;
    ColourPresets colourPresets;
    BrushList brushes;
    Wallpaper wallpaper;
    Modules modules;                         // go before the tabs
    std::shared_ptr<ProjectOpening> opening; // null: no project is being opened
};

inline SceneTab& CurrentTab(EditorProgram& program) {
    return *program.tabs.tabs[program.tabs.current];
}
inline Session& CurrentSession(EditorProgram& program) {
    return *CurrentTab(program).session;
}
