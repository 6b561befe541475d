#include "editor/shell/selection_keys.h"

#include <utility>

#include "editor/history/run_edit.h"
#include "editor/history/selection_lines.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/instances.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"

namespace {

int EditedObjectCount(const SceneRecord& scene) {
    return scene.editTargetAdded ? AddedObjectCount(scene) : WorldObjectCount(scene);
}

void MarkVertices(Object3D& mesh, int mark) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = mark;
    }
}

void MarkFaces(Object3D& mesh, int16_t mark) {
    for (ObjectFace& face : mesh.faces) {
        face.mark = mark;
    }
}

void SelectAllParts(Edit& edit, Object3D& mesh) {
    if (edit.scene.vertexSelectMode) {
        MarkVertices(mesh, 1);
    }
    if (edit.scene.faceSelectMode) {
        MarkFaces(mesh, 1);
    }
    mesh.changed = true;
    JournalLine(edit, "TAGALL");
}

// What isn't shown stays as it is. The line takes all.
void SelectAllObjects(EditorProgram& program, Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = AllObjects(scene, scene.editTargetAdded);
    std::vector<ObjectRef> unselected;
    for (const ObjectRef object : objects) {
        bool& isSelected = StateOf(scene, object).selected;
        if (!isSelected && !IsShownInView(program, object)) {
            unselected.push_back(object);
        }
        isSelected = true;
    }
    scene.multiSelectMode = true;
    JournalLine(edit, scene.editTargetAdded ? "ALLADDED" : "ALLWORLD");
    NoteWrittenSelection(program);
    for (const ObjectRef object : unselected) {
        StateOf(scene, object).selected = false;
    }
}

} // namespace

void SelectEverything(EditorProgram& program) {
    WriteObjectSelection(program);
    Edit edit = CurrentEdit(program);
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (current && (scene.vertexSelectMode || scene.faceSelectMode) && !scene.multiSelectMode) {
        if (const Outcome checked = CheckOwnMeshes(scene, {*current}); !IsDone(checked)) {
            ShowStatusText(program, checked.message);
            return;
        }
        SelectAllParts(edit, ObjectOf(scene, *current));
    } else if (EditedObjectCount(scene) > 0) {
        SelectAllObjects(program, edit);
    }
}

void UnmarkAllObjects(EditorProgram& program) {
    ClearObjectMarks(CurrentScene(program));
}

void UnmarkAllParts(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    bool wasAnySelected = false;
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const std::unique_ptr<Object3D>& mesh : *table) {
            if (HasSelectedFaces(*mesh) || HasSelectedVertices(*mesh)) {
                MarkFaces(*mesh, 0);
                MarkVertices(*mesh, 0);
                mesh->changed = true;
                wasAnySelected = true;
            }
        }
    }
    if (wasAnySelected) {
        Edit edit = CurrentEdit(program);
        JournalLine(edit, "CLEAR TAG ALL");
    }
}

void StepCurrentObject(EditorProgram& program, int step) {
    SceneRecord& scene = CurrentScene(program);
    ObjectRef next = {scene.editTargetAdded, scene.selectedObjectIndex[0] + step};
    while (ObjectExists(scene, next) && !IsShownInView(program, next)) {
        next.index += step;
    }
    if (ObjectExists(scene, next)) {
        MakeCurrent(scene, next);
    }
}

void CycleCurrentObject(EditorProgram& program, int step) {
    SceneRecord& scene = CurrentScene(program);
    const int count = EditedObjectCount(scene), index = std::max(scene.selectedObjectIndex[0], 0);
    for (int i = 1; i <= count; i++) {
        const ObjectRef next = {scene.editTargetAdded, (index + i * step + count) % count};
        if (IsShownInView(program, next)) {
            MakeCurrent(scene, next);
            return;
        }
    }
}

void SwapSelectedObjects(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    if (SecondObject(scene)) {
        std::swap(scene.selectedObjectIndex[0], scene.selectedObjectIndex[1]);
    }
}

void KeepObjectCurrent(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    int& index = scene.selectedObjectIndex[0];
    if (scene.vegetalEditMode || WorldObjectCount(scene) + AddedObjectCount(scene) == 0) {
        return;
    }
    if (!ObjectExists(scene, {scene.editTargetAdded, index})) {
        const bool isInOtherTable = ObjectExists(scene, {!scene.editTargetAdded, index});
        scene.editTargetAdded =
            isInOtherTable ? !scene.editTargetAdded : scene.worldObjects.empty();
        index = isInOtherTable ? index : 0;
        LeaveHiddenObject(program);
    }
    if (!scene.editTargetAdded && (index < 0 || scene.worldSkeletons[index] == nullptr)) {
        scene.bonesEditMode = false;
    }
}
