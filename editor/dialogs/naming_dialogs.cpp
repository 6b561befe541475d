#include "editor/dialogs/naming_dialogs.h"

#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/objects/naming.h"
#include "engine/scene/scene_record.h"

DialogFlow ObjectNamesDialog(EditorProgram& program, int id) {
    std::string name = "NAME";
    Form form = {.title = "Object Names", .rows = {TextField("Name:", name).Focused()}};
    form.rows.front().control.maximum = maximumObjectName;
    if (co_await Ask(form)) {
        RunEdit(program, id,
                [name](Edit& edit) { return NameObjects(edit, {.name = name, .fromMenu = true}); });
    }
}

DialogFlow PivotNameDialog(EditorProgram& program, int id, int boneId) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    const Skeleton* skeleton =
        current && !current->added ? scene.worldSkeletons[current->index].get() : nullptr;
    const Bone* bone = skeleton != nullptr ? FindBoneById(*skeleton, boneId) : nullptr;
    if (bone == nullptr) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    std::string name = bone->name;
    Form form = {.title = "Set Pivot Name", .rows = {TextField("Pivot Name:", name).Focused()}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [=](Edit& edit) { return SetBoneName(edit, boneId, name); });
    }
}

DialogFlow DestinationIndexDialog(EditorProgram& program, int id) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current || scene.multiSelectMode) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    const int count = current->added ? AddedObjectCount(scene) : WorldObjectCount(scene);
    int index = current->index;
    Form form = {.title = "Enter Destination Index",
                 .rows = {WholeField("New index:", index).Range(0, count - 1).Focused()}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [index](Edit& edit) { return MoveCurrentToIndex(edit, index); });
    }
}
