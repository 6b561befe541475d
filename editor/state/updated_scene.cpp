#include "editor/state/updated_scene.h"

#include "editor/state/editor_program.h"
#include "engine/scene/updating/scene_update.h"
#include "platform/basics/text_numbers.h"

void UpdateEditedScene(EditorProgram& program) {
    const SceneUpdate update = UpdateScene(CurrentScene(program));
    if (update.normalsSeconds > 0) {
        CurrentEditor(program).infoStatusText =
            "Normals calculated in " + FormatFixed(update.normalsSeconds, 4) + "s";
    }
}
