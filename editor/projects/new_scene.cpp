#include "editor/projects/new_scene.h"

#include "editor/dialog_kit/form.h"
#include "editor/history/undo_history.h"
#include "editor/projects/effect_files.h"
#include "editor/projects/project_opening.h"
#include "editor/projects/unsaved_work.h"
#include "editor/state/settings_file.h"
#include "editor/tools/face_building.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/shape_path.h"
#include "engine/edit/textures/stock_textures.h"
#include "engine/game/game_files.h"
#include "engine/game/game_playing.h"
#include "engine/game/placed_projects.h"
#include "engine/game/project_scripts.h"
#include "engine/game/run_shares.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/session/game_run.h"

namespace {

constexpr int blankTextureSize = 128;
constexpr int fullShadowMaps = 2; // of shadersMethod

void ResetScene(SceneRecord& scene, const NewProjectOptions& options) {
    AnimatedScene animated = AnimatedSceneOf(scene);
    ResetAnimationKeys(scene.keyframeTrack, animated);
    EmptyScene(scene, {.worldObjects = !options.preserveWorldObjects,
                       .addedObjects = !options.preserveAddedObjects,
                       .lights = !options.preserveLights,
                       .vegetals = !options.preserveVegetals,
                       .textures = !options.preserveTextures,
                       .packedFiles = !options.preserveInsideFiles});
    if (!options.preserveTextures) {
        // Without memory for it, faces with this texture are drawn plain.
        static_cast<void>(TextureImageBlank(scene, 0, blankTextureSize));
    }
    static_cast<SceneSelection&>(scene) = {};
    scene.thumbnailPng.clear();
    scene.metaballSettings = KeptProject().metaballSettings;
    scene.shadowPenumbra = KeptProject().shadowPenumbra;
    scene.projectVersion4 |= !options.preserveVegetals;
    ResetRenderSettings(scene);
    SetShadersMethod(scene, fullShadowMaps);
    UpdateScene(scene);
}

void ResetEditor(Session& session) {
    EditorState& editor = *session.editor;
    editor.modes.codeEditorOpen = editor.modes.shaderEditorShown = editor.modes.codeEditorFocus =
        false;
    editor.scriptErrors = {};
    *editor.effects = {.currentEffectFilePath =
                           JoinPath(ProjectFolder(session.project), "shader.shd")};
    // The banks and replicates stay: they are stock for all projects and tabs.
}

void BeginEditing(EditorProgram& program) {
    EndEditing(program);
    CurrentScene(program).orbitAngles = startOrbit;
    CurrentEditor(program).operationJournal.clear();
    ResetUndoHistory(program);
    SetProjectFile(program, {}, {});
}

} // namespace

std::string BuildScriptTemplate() {
    constexpr int ruleLength = 48;
    const std::string rule = std::string(ruleLength, '#') + "\r\n\r\n";
    std::string text = "\r\n";
    for (const char* function : {"OPEN", "LOOP", "CLOSE"}) {
        text += rule + "void " + function + "()\r\n{\r\n}\r\n\r\n";
    }
    return text + rule;
}

void ResetScriptSlots(Session& session) {
    FreeProjectScripts(session);
    session.game->scripts.shown = 0;
    session.scenes->mainScene->scripts.fill(BuildScriptTemplate());
    session.editor->scriptErrors = {};
}

void ResetEditorForNewScene(EditorProgram& program) {
    ResetScriptSlots(CurrentSession(program));
    BeginEditing(program);
}

DialogFlow NewSceneDialog(EditorProgram& program) {
    NewProjectOptions options;
    Form form = {
        .title = "New...",
        .rows = {CheckField("preserving World Objects", options.preserveWorldObjects),
                 CheckField("preserving World Objects Added", options.preserveAddedObjects),
                 CheckField("preserving Vegetals", options.preserveVegetals),
                 CheckField("preserving Textures", options.preserveTextures),
                 CheckField("preserving Lights", options.preserveLights),
                 CheckField("preserving Script Animation", options.preserveScriptAnimation),
                 CheckField("preserving Inside Files", options.preserveInsideFiles)},
        .buttons = {"Do"}};
    if (co_await Ask(form)) {
        AskAboutUnsavedWork(program, "Go on",
                            [&program, options] { StartNewProject(program, options); });
    }
}

void StartNewProject(EditorProgram& program, const NewProjectOptions& options) {
    Session& session = CurrentSession(program);
    StopPlaying(program);
    StoreBuiltFaces(program); // they may be among what is preserved
    RemoveSecondaryScenes(*session.scenes);
    FreeProjectScripts(session);
    const StockScope stock(CurrentScene(program), *session.workbench, allTextures);
    ResetScene(CurrentScene(program), options);
    if (!options.preserveWorldObjects) {
        CurrentScene(program).lightmapSize = program.shares.Get<PassingSettings>().lightmapSize;
        ResetShapePath(*session.workbench);
    }
    session.drawing->multiConstant.y = CurrentScene(program).shadowPenumbra;

    // What was preserved is in no file of the new project yet.
    OpenProject project;
    project.previousName = ProjectName(session.project);
    project.startFolder = ProjectFolder(session.project);
    project.isBase = true;
    project.hasChanges = options != NewProjectOptions();
    session.project = project;
    SessionShare<PlayedLevels>(session) = {};
    ResetEditor(session);
    if (!options.preserveScriptAnimation) {
        ResetScriptSlots(session);
    }
    BeginEditing(program);
}
