#include "editor/state/active_modes.h"

#include <utility>

#include "editor/state/editor_program.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_run.h"

unsigned ActiveModes(EditorProgram& program) {
    const Session& session = CurrentSession(program);
    const SceneRecord& scene = CurrentScene(program);
    const EditorModes& modes = session.editor->modes;
    const std::pair<bool, unsigned> all[] = {
        {session.game->gameRunActive, Mode::Game},
        {session.scenes->currentModuleScene != nullptr, Mode::Module},
        {!program.workerDone || program.opening != nullptr, Mode::Working},
        {scene.superRender, Mode::Rendered},
        {scene.editTargetAdded, Mode::Added},
        {scene.multiSelectMode, Mode::Multiple},
        {scene.faceSelectMode, Mode::Faces},
        {scene.vertexSelectMode, Mode::Vertices},
        {modes.faceCreationMode, Mode::FaceCreation},
        {scene.lightEditMode, Mode::Lights},
        {scene.vegetalEditMode, Mode::Vegetals},
        {modes.shapeSelectMode || modes.shapeEditState == 1, Mode::Shape},
        {modes.pathSelectMode, Mode::Paths},
        {modes.bendAxis != 0, Mode::Bend},
        {modes.stretchAxis != 0, Mode::Stretch},
        {modes.poseVegetalMode, Mode::PasteVegetals},
        {modes.poseAddedMode, Mode::PasteAdded},
        {modes.sprayMode, Mode::Spray},
        {modes.mapperEditMode, Mode::Mapper},
        {modes.brushingMode, Mode::Brush},
        {modes.sculptMode, Mode::Sculpt},
        {modes.tagMappingMode, Mode::TagMapping},
        {modes.gizmoDragActive, Mode::GizmoDrag},
        {modes.codeEditorOpen || modes.shaderEditorShown, Mode::CodeEditor},
        {modes.commandLineOpen, Mode::CommandLine},
        {modes.bankBrowserOpen, Mode::BankBrowser},
        {modes.textureGalleryShown, Mode::Gallery},
        {modes.bankObjectsBrowserOpen || modes.replicatesBrowserOpen, Mode::StockStrip},
    };
    unsigned active = Mode::None;
    for (const auto& [isOn, mode] : all) {
        active |= isOn ? mode : Mode::None;
    }
    return active;
}

void ResetEditModes(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    scene.multiSelectMode = scene.lightEditMode = scene.vegetalEditMode = false;
    scene.faceSelectMode = scene.vertexSelectMode = scene.bonesEditMode = false;
    scene.editTargetAdded = false;
    EditorState& editor = CurrentEditor(program);
    static_cast<ToolModes&>(editor.modes) = {};
    editor.viewOptions.heightCut = HeightCut::None;
    editor.viewOptions.hideImpostors = false;
    editor.animationPlayState = animationStopped;
}

void EndCurveAndStretchModes(EditorProgram& program) {
    EditorModes& modes = CurrentEditor(program).modes;
    modes.bendAxis = modes.stretchAxis = 0;
}
