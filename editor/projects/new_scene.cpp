#include "editor/projects/new_scene.h"

#include "editor/history/undo_history.h"
#include "editor/projects/project_opening.h"
#include "editor/state/active_modes.h"
#include "engine/game/project_scripts.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_run.h"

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
    ResetEditModes(program);
    CurrentScene(program).orbitAngles = startOrbit;
    CurrentEditor(program).camera.cameraFocusOffset = {};
    CurrentEditor(program).operationJournal.clear();
    ResetUndoHistory(program);
    SetProjectTitle(program, {});
}
