#include "editor/tools/clipboard_keys.h"

#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/files/object_clipboard.h"
#include "engine/edit/objects/creation.h"
#include "engine/mesh/object_swap.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "platform/ui/application.h"

void CopyObjectsToClipboard(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    std::vector<ObjectRef> objects = Targets(scene);
    std::erase_if(objects,
                  [&](ObjectRef object) { return !EnsureObjectLoaded(ObjectOf(scene, object)); });
    SetWaitCursor(program);
    const std::string text = CopyObjectsToText(scene, objects);
    if (!text.empty()) {
        SetClipboardText(text);
    }
    HideStatusTip(program);
    ShowStatusText(program, text.empty() ? NothingToDo().message
                                         : TellKeyframesStay(scene, objects, Done("COPY")).tip);
}

void PasteClipboardObjects(EditorProgram& program) {
    SetWaitCursor(program);
    HideStatusTip(program);
    RunEdit(program, CommandId::AddObjectStep,
            [text = ClipboardText()](Edit& edit) {
                return PasteObjectsFromClipboard(edit, text, GetPrimitivePlacementPoint(edit));
            },
            {.refusalAsTip = true});
}
