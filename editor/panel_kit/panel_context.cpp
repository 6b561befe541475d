#include "editor/panel_kit/panel_context.h"

#include "editor/panel_kit/panels.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/scene/scene_record.h"
#include "engine/session/game_run.h"

namespace {

int BitIf(bool condition, int bit) {
    return condition ? bit : 0;
}

int BitsOfObject(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current) {
        return PANEL_OBJNULL;
    }
    if (current->added) {
        return PANEL_OBJ | PANEL_ADDED;
    }
    const std::optional<ObjectRef> second = SecondObject(scene);
    const Skeleton* nodes = scene.worldStates[current->index].boneList.get();
    return PANEL_OBJ | PANEL_WORLD | BitIf(second && second != current, PANEL_SELPREV) |
           (scene.worldSkeletons[current->index] != nullptr ? PANEL_BONES : PANEL_NOTBONES) |
           BitIf(nodes != nullptr && !nodes->bones.empty(), PANEL_NODING);
}

} // namespace

int PanelContext(EditorProgram& program, const PanelConditions& conditions) {
    const SceneRecord& scene = CurrentScene(program);
    const EditorModes& modes = CurrentEditor(program).modes;
    const bool gameRuns = CurrentSession(program).game->gameRunActive;
    if (conditions.moduleRuns || (gameRuns && !modes.codeEditorOpen && !modes.shaderEditorShown)) {
        return PANEL_ALWAYS;
    }
    const int editing = BitsOfObject(scene) | BitIf(modes.mapperEditMode, PANEL_MAPPEREDIT) |
                        BitIf(modes.sprayMode, PANEL_SPRAY);
    return PANEL_ALWAYS | (scene.superRender ? PANEL_OBJNULL : editing) |
           BitIf(modes.sprayMode && conditions.paintBumpMode, PANEL_SPRAYBUMP) |
           BitIf(scene.lightCount > 0, PANEL_LIGHTS) |
           BitIf(scene.faceSelectMode, PANEL_SELECTFACES) |
           BitIf(scene.vertexSelectMode, PANEL_SELECTVERTEX) | BitIf(!gameRuns, PANEL_EDITING) |
           BitIf(modes.poseAddedMode, PANEL_POSEREPLICATES);
}
