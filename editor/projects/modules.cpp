#include "editor/projects/modules.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/canvas/canvas.h"
#include "editor/history/undo_history.h"
#include "editor/projects/module_windows.h"
#include "editor/projects/scene_tab_bar.h"
#include "editor/projects/scene_tabs.h"
#include "editor/state/command_ids.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/view_guides.h"
#include "engine/game/game_playing.h"
#include "engine/game/project_scripts.h"
#include "engine/game/run_shares.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/projects/project_loading.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/updating/still_buffers.h"
#include "engine/script/call.h"
#include "engine/script/compiler.h"
#include "engine/script/context.h"
#include "engine/script/gate.h"
#include "engine/script/parallel.h"
#include "engine/script/script_file.h"
#include "engine/session/game_run.h"
#include "platform/files/files.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"

namespace {

constexpr float openDistance = 15; // of the eye from the origin

// ---- Finding them

// The text between the first two quotes, in which a backslash keeps a quote from ending it.
std::string QuotedName(std::string_view description) {
    const size_t begin = description.find('"');
    std::string name;
    for (size_t i = begin; i != std::string_view::npos && ++i < description.size();) {
        if (description[i] == '"') {
            return name;
        }
        i += description[i] == '\\' && i + 1 < description.size() ? 1 : 0;
        name += description[i];
    }
    return "null";
}

// ---- Running them

SecondaryScene* SceneOf(const RunningModule& module) {
    return module.session->scenes->currentModuleScene;
}

// Scripts and the device have the module's scene for as long as this lives.
class ModuleScope {
public:
    ModuleScope(RenderDevice& device, RunningModule& module)
        : device(device),
          module(module),
          scenes(*module.session->scenes),
          formerScene(scenes.currentScene),
          formerTextures(scenes.textureScene) {
        if (module.sharedTextures) {
            module.device.textures = device.textures;
        }
        SwapDeviceData(device, module.device);
        ApplySecondarySceneView(*SceneOf(module));
        scenes.currentScene = SceneOf(module)->scene.get();
        scenes.textureScene = module.sharedTextures ? formerTextures : scenes.currentScene;
    }
    ModuleScope(const ModuleScope&) = delete;
    ModuleScope& operator=(const ModuleScope&) = delete;
    ~ModuleScope() {
        if (SecondaryScene* secondary = SceneOf(module)) {
            StoreSecondarySceneView(*secondary);
            UseSceneTables(*module.session, *secondary->scene); // its script may have chosen others
        }
        SwapDeviceData(device, module.device);
        scenes.currentScene = formerScene;
        scenes.textureScene = formerTextures;
    }

private:
    RenderDevice& device;
    RunningModule& module;
    Scenes& scenes;
    SceneRecord* formerScene;
    SceneRecord* formerTextures;
};

void RunScript(RunningModule& module, std::unique_ptr<ScriptFunction> ScriptProgram::*function) {
    if (module.context == nullptr) {
        return;
    }
    ScriptContext& context = *module.context;
    RunScriptFunctionFloat(context, *((*SceneOf(module)->program).*function));
    if (context.failed) {
        module.session->game->runStopRequest = stopModule; // its next LOOP would fare no better
    }
    if (context.failed && context.scriptErrorMessage != module.shownError) {
        module.shownError = context.scriptErrorMessage;
        ShowMessage({.title = module.title,
                     .text = "Line " + std::to_string(context.scriptErrorLine) + ", " +
                             context.scriptErrorFunction + ": " + context.scriptErrorMessage});
    }
}

// Empty: all is well.
std::string CompileModule(RunningModule& module, std::string_view folder) {
    SecondaryScene& secondary = *SceneOf(module);
    const std::string& text = secondary.scene->scripts[0];
    if (text.empty()) {
        return {};
    }
    ScriptState& scripts = *module.session->script;
    ScriptCompiler compiler = MakeSceneCompiler(*module.session, *secondary.scene, folder);
    secondary.program = CompileScript(compiler, scripts, WrapScriptText(text));
    if (secondary.program != nullptr) {
        module.context = std::make_unique<ScriptContext>(scripts, module.session);
        return {};
    }
    std::string errors = "Errors found in script...Cannot compile !";
    constexpr size_t longestList = 12;
    for (size_t i = 0; i < std::min(compiler.scriptCompileErrors.size(), longestList); i++) {
        errors += "\n" + compiler.scriptCompileErrors[i];
    }
    return errors;
}

void PrepareScene(SceneRecord& scene, RenderDevice& device) {
    constexpr int volumesWithEnds = 27;
    InitEditorDefaults(scene, device);
    scene.isSecondaryScene = true; // the device's lights belong to the edited scene
    scene.shadowsInLightmaps = false;
    SetSceneOption(scene, volumesWithEnds);
}

// The edited scene draws by the module's method while it runs, and both with the same effects.
void ShareEffects(SceneRecord& edited, SceneRecord& scene) {
    SetShadersMethod(edited, scene.shadersMethod[0]);
    ShareEffectSet(edited.effectSet, scene.effectSet);
}

// False: the error says why, and the device has the edited scene's data again.
bool FillScene(RenderDevice& device, RunningModule& module, std::string_view path,
               std::string& error) {
    SecondaryScene& secondary = *SceneOf(module);
    SceneRecord& scene = *secondary.scene;
    const ModuleScope scope(device, module);
    const unsigned flags = loadSecondaryScene | keepEffectSet |
                           (module.sharedTextures ? unsigned{withoutTextures} : 0);
    const ProjectLoadResult loaded = LoadProjectFile(scene, path, {.flags = flags});
    if (!loaded.placement) {
        error = loaded.error;
        return false;
    }
    scene.keyframeTrack = {};
    ShareEffects(*module.session->scenes->mainScene, scene);
    ReleaseEncodedTextureData(scene);
    RebuildObjectBuffersAll(scene);
    ParseAllNameTags(scene);
    UpdateDrawBuffers(scene);
    return true;
}

void MarkAllVisible(SceneRecord& scene) {
    for (WorldObjectState& state : scene.worldStates) {
        state.visible = true;
    }
    for (AddedObjectState& state : scene.addedStates) {
        state.visible = true;
    }
}

void EndModule(EditorProgram& program) {
    const std::unique_ptr<RunningModule> module = std::move(program.modules->running);
    Scenes& scenes = *module->session->scenes;
    module->context.reset(); // before the program that it runs
    if (SecondaryScene* secondary = SceneOf(*module)) {
        RemoveSecondaryScene(scenes, secondary->slot);
    }
    SceneRecord& edited = *scenes.mainScene;
    edited.orbitAngles = module->savedOrbit;
    SetShadersMethod(edited, module->savedShadersMethod);
}

// Edits of the user close the step that is open; what the module does next begins another.
void KeepStepOpen(EditorProgram& program) {
    if (!IsUndoStepOpen(program)) {
        RecordUndoStep(program, CommandId::PanelStep);
    }
}

} // namespace

RunningModule::~RunningModule() = default;

std::vector<ModuleEntry> ReadModules(std::string_view folder) {
    std::vector<ModuleEntry> entries;
    for (const FolderEntry& file : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
        if (file.isFolder || FileExtensionUpper(file.name) != "OVQ") {
            continue;
        }
        const std::string path = std::string(folder) + "/" + file.name;
        std::string error;
        if (const std::optional<Project> project = ReadProjectSummary(path, error)) {
            const std::string& description = project->scene->description;
            const auto has = [&](std::string_view word) {
                return description.find(word) != std::string::npos;
            };
            entries.push_back({.name = QuotedName(description),
                               .path = path,
                               .allowsLighting = has("SUPERRENDU"),
                               .sharedTextures = has("SHAREDTEXTURES")});
        }
    }
    return entries;
}

std::vector<std::string> RefreshModules(EditorProgram& program) {
    std::vector<std::string> names;
    program.modules->entries = ReadModules(JoinPath(program.folders.program, "modules"));
    for (const ModuleEntry& module : program.modules->entries) {
        names.push_back(module.name);
    }
    return names;
}

int FindModuleByName(const Modules& modules, std::string_view name) {
    const auto found = std::ranges::find(modules.entries, name, &ModuleEntry::name);
    return found != modules.entries.end() ? static_cast<int>(found - modules.entries.begin()) : -1;
}

void LoadModuleByIndex(EditorProgram& program, int index) {
    const std::vector<ModuleEntry>& entries = program.modules->entries;
    if (index < 0 || static_cast<size_t>(index) >= entries.size()) {
        return;
    }
    const ModuleEntry entry = entries[index];
    if (CurrentSession(program).scenes->mainScene->superRender && !entry.allowsLighting) {
        ShowMessage({.text = "This module can not be loaded in this rendering mode."});
        return;
    }
    LoadModule(program, entry.name, entry.path, entry.sharedTextures);
}

void LoadModule(EditorProgram& program, std::string_view name, std::string_view path,
                bool sharedTextures) {
    Session& session = CurrentSession(program);
    if (program.modules->running != nullptr) {
        ShowMessage({.text = "Only one module can be loaded at a time."});
        return;
    }
    if (session.game->gameRunActive) {
        ShowMessage({.text = "Modules can not be loaded in this render mode."});
        return;
    }
    WriteRenderLog(program.device, "LoadOVQMODULE");
    SecondaryScene* secondary = AddSecondaryScene(*session.scenes);
    if (secondary == nullptr) {
        return;
    }
    SceneRecord& edited = *session.scenes->mainScene;
    program.modules->running = std::make_unique<RunningModule>();
    RunningModule& module = *program.modules->running;
    module.session = &session;
    module.sharedTextures = secondary->sharedTextures = sharedTextures;
    module.savedOrbit = edited.orbitAngles;
    module.savedShadersMethod = edited.shadersMethod[0];
    module.title = std::string(name) + " Module";
    secondary->path = path;
    secondary->scene = std::make_shared<SceneRecord>();
    secondary->textureTable = sharedTextures ? program.device.textures : module.device.textures;
    secondary->lightmapTable = module.device.lightmaps;
    session.scenes->currentModuleScene = secondary;
    session.game->runStopRequest = goOn;
    SceneRecord& scene = *secondary->scene;
    PrepareScene(scene, program.device);
    ShareEffectSet(edited.effectSet, scene.effectSet);

    std::string error;
    if (!FillScene(program.device, module, path, error)) {
        EndModule(program);
        ShowMessage({.text = error});
        return;
    }
    ResetSceneRunState(scene);
    scene.orbitAngles.distance = openDistance;
    if (error = CompileModule(module, FolderOfPath(path)); !error.empty()) {
        ShowMessage({.title = module.title, .text = error});
    }
    BeginScriptRun(session);
    KeepStepOpen(program);
    {
        const ModuleScope scope(program.device, module);
        RunScript(module, &ScriptProgram::OPEN);
        RunGameHooks(session, GameMoment::Opened);
    }
    SetSceneCamera(scene, scene.camera, {});
    WriteRenderLog(program.device, "LoadOVQMODULE ok");
}

void RunModuleFrame(EditorProgram& program) {
    if (!ModuleRunsHere(program)) {
        return;
    }
    RunningModule& module = *program.modules->running;
    if (module.session->game->runStopRequest == stopModule || SceneOf(module) == nullptr) {
        StopModule(program);
        return;
    }
    SceneRecord& scene = *SceneOf(module)->scene;
    RepairOrbit(scene.orbitAngles);
    SetSceneCamera(scene, ComputeOrbitOffset(scene.orbitAngles), {});
    SetViewMatrix(program.device, scene.viewMatrix);
    DrawGroundGrid(program, scene); // while the device has the editor's textures and buffers

    KeepStepOpen(program);
    {
        const ModuleScope scope(program.device, module);
        MarkAllVisible(scene);
        for (SceneRecord* read : {&scene, module.session->scenes->mainScene.get()}) {
            UpdatePlacementMatrices(*read, PlacementOf(*read));
        }
        AdvanceFrameTimer(*module.session);
        RunGameHooks(*module.session, GameMoment::BeforeLoop);
        RunScript(module, &ScriptProgram::LOOP);
        FinishScriptFrame(*module.session);
    }
    UpdateModuleWindows(program, *module.session);
}

bool ModuleRunsHere(EditorProgram& program) {
    const RunningModule* module = program.modules->running.get();
    return module != nullptr && module->session == &CurrentSession(program);
}

void StopModule(EditorProgram& program) {
    RunningModule* module = program.modules->running.get();
    if (module == nullptr) {
        return;
    }
    WriteRenderLog(program.device, "StopOVQMODULE");
    const bool isShown = ModuleRunsHere(program);
    module->session->game->runStopRequest = goOn;
    if (SceneOf(*module) != nullptr) {
        const ModuleScope scope(program.device, *module);
        if (SceneOf(*module)->program != nullptr) {
            EndAllParallelFunctions(*module->session->script);
            RunClose(*module->session, [module] { RunScript(*module, &ScriptProgram::CLOSE); });
            EndAllParallelFunctions(*module->session->script);
        }
    }
    Session& session = *module->session;
    CloseModuleWindows(program);
    EndScriptRun(session);
    const std::function<void()> ended = module->ended;
    EndModule(program);
    RunGameHooks(session, GameMoment::Stopped);
    if (isShown) {
        CloseUndoStep(program);
    }
    WriteRenderLog(program.device, "StopOVQMODULE ok");
    if (ended) {
        ended();
    }
}

void EndModuleStep(EditorProgram& program) {
    if (ModuleRunsHere(program)) {
        CloseUndoStep(program);
    }
}

void RunModuleTitle(EditorProgram& program) {
    constexpr float slideOfFrame = 0.025f;
    if (!ModuleRunsHere(program)) {
        return;
    }
    RunningModule& module = *program.modules->running;
    EditorInput& input = program.input;
    module.titleSlide = std::min(module.titleSlide + slideOfFrame * input.frameStepFactor, 1.0f);
    const auto height = static_cast<float>(SceneTabBarShape(program, 0).boxWidth);
    const auto width = static_cast<float>(program.layout.viewportWidth);
    const float top =
        static_cast<float>(program.layout.viewportHeight) - height * module.titleSlide;
    const PixelBox bar = {0, top, width, height}, closeBox = {width - height, top, height, height};

    const RgbColour ink = ReadableOn(AccentColour());
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    FillBox(canvas, bar, AccentColour());
    DrawLabel(canvas, Inset(bar, height / 2, 0), module.title, BarTextStyle(height), ink);
    DrawBarIcon(canvas, closeBox, "close", ink);
    EndCanvas(canvas);

    if (Contains(closeBox, static_cast<float>(input.mouseX), static_cast<float>(input.mouseY)) &&
        std::exchange(input.pressed[leftButton], false)) {
        module.session->game->runStopRequest = stopModule;
    }
}

bool RefuseInModuleMode(EditorProgram& program) {
    if (!ModuleRunsHere(program)) {
        return false;
    }
    ShowMessage({.text = "You can not apply this operation while in -Module- mode."});
    return true;
}
