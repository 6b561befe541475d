#include "editor/panel_kit/panel_dispatch.h"

#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/scene/scene_record.h"

void PanelButtonDispatch(EditorProgram& program, EditorPanel& panel, int code) {
    if (panel.scriptPanel) {
        RunPanelScriptButton(program, panel, code);
    } else if (panel.click) {
        panel.click(program, code);
    }
    // The next frame shows what has changed, and its camera follows the current object.
    RequestFrame(program);
}

void RunPanelScriptButton(EditorProgram& program, EditorPanel& panel, int code) {
    if (code == noPanelClick || !panel.scriptLoop) {
        return;
    }
    SetWaitCursor(program);
    RunEdit(program, CommandId::PanelStep, [loop = panel.scriptLoop, code](Edit& edit) {
        SceneRecord& scene = edit.scene;
        if (!scene.multiSelectMode) {
            loop(IdOfPanelCode(code), PartOfPanelCode(code));
            return Done();
        }
        // The script may add and delete objects.
        const int current = scene.selectedObjectIndex[0];
        for (ObjectRef object = {scene.editTargetAdded, 0}; ObjectExists(scene, object);
             object.index++) {
            if (StateOf(scene, object).selected) {
                scene.selectedObjectIndex[0] = object.index;
                loop(IdOfPanelCode(code), PartOfPanelCode(code));
            }
        }
        scene.selectedObjectIndex[0] =
            ObjectExists(scene, {scene.editTargetAdded, current}) ? current : -1;
        return Done();
    });
}
