#pragma once

// Modules: projects in the program's "modules" folder that run as small games on top of the editor,
// beside the project that is being edited. Some of the editor's own tools are built this way.
//
// One runs at a time, in the tab where it was started. Its script's OPEN runs once, LOOP with each
// frame of the tab, and CLOSE when the script or the user ends it. Scripts know its scene as -666.

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "editor/projects/scene_tabs.h"
#include "engine/animation/camera_key.h"
#include "engine/script/context.h"

struct ModuleEntry {
    std::string name;
    std::string path;
    bool allowsLighting = false; // it can run while the scene shows baked light
    bool sharedTextures = false; // it uses those of the edited scene
};

struct RunningModule {
    RunningModule() = default;
    RunningModule(const RunningModule&) = delete;
    RunningModule& operator=(const RunningModule&) = delete;
    ~RunningModule();

    Session* session = nullptr; // of its tab
    bool sharedTextures = false;
    TabDeviceData device;                   // while it doesn't run; see SwapDeviceData
    std::unique_ptr<ScriptContext> context; // null: it has no script that works
    std::string shownError;                 // the user has read it

    // Of the edited scene, which gets them back.
    OrbitAngles savedOrbit;
    int savedShadersMethod = 0;

    std::function<void()> ended; // called when it has stopped

    std::string title;
    float titleSlide = 0; // 1: the bar is there
};

struct Modules {
    std::vector<ModuleEntry> entries;
    std::unique_ptr<RunningModule> running; // null: none
};

// Those of a folder, in the order of their file names. What can't be read is left out.
std::vector<ModuleEntry> ReadModules(std::string_view folder);
// Reads those of the program's folder anew: the user may have added some. Returns their names.
std::vector<std::string> RefreshModules(EditorProgram& program);
int FindModuleByName(const Modules& modules, std::string_view name); // -1: there is none

// Do nothing but tell the user why, if the module can't run now.
void LoadModuleByIndex(EditorProgram& program, int index);
void LoadModule(EditorProgram& program, std::string_view name, std::string_view path,
                bool sharedTextures);

// With each frame, behind the edited scene: runs the module, or ends it if its script asked for
// that.
void RunModuleFrame(EditorProgram& program);
void StopModule(EditorProgram& program);
// What it has changed in the project so far becomes an undo step, and counts as unsaved work.
void EndModuleStep(EditorProgram& program);

// With each frame: the bar with its name, which slides in at the bottom of the view. A click on its
// box ends the module.
void RunModuleTitle(EditorProgram& program);

// Whether one runs, and in the tab that is shown.
bool ModuleRunsHere(EditorProgram& program);
// The same, and tells the user then that commands which change projects wait.
bool RefuseInModuleMode(EditorProgram& program);
