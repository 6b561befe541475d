// The buttons of the tool bar that switch what clicks and arrows work on. They show their states by
// themselves.

#include <limits>

#include "editor/commands/command.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/state/editor_program.h"
#include "editor/tools/face_building.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/edit/meshes/part_tags.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/objects/object_selection.h"
#include "engine/edit/objects/scene_searches.h"
#include "engine/mesh/face_tags.h"
#include "engine/scene/scene_record.h"

namespace {

// A tab's share: the current and the second world object, while added ones are edited.
struct LeftWorldSelection {
    std::array<int, 2> indices = {0, 0};
};

// Of the modes that exclude each other, the one that is on can always be switched off.
bool MaySwitch(EditorProgram& program, bool isOn) {
    if (!isOn && MultiSelectLatch(CurrentEditor(program).modes, CurrentScene(program))) {
        ShowStatusText(program, otherModeMessage);
        return false;
    }
    return true;
}

void NoteSwitch(EditorProgram& program, bool isOn, std::string_view tip) {
    CurrentEditor(program).modes.shapeEditState = -1;
    if (isOn) {
        ShowStatusText(program, tip);
    }
}

void ModifyLights(EditorProgram& program, const CommandCall&) {
    bool& isOn = CurrentScene(program).lightEditMode;
    if (MaySwitch(program, isOn)) {
        NoteSwitch(program, isOn = !isOn, "MODIFY LIGHTS");
    }
}

// ---- What the view shows

template <bool ViewOptions::*option>
void ToggleDrawing(EditorProgram& program, const CommandCall& call) {
    bool& isOn = CurrentEditor(program).viewOptions.*option;
    isOn = !isOn;
    ShowStatusText(program, call.id == CommandId::DrawEmptyObjects   ? "STATUS DRAWING EMPTY OBJECT"
                            : call.id == CommandId::DrawPlainObjects ? "STATUS DRAWING PLAIN OBJECT"
                                                                     : "STATUS DRAWING CULL FACES");
}

// ---- Faces and vertices

template <bool selectsFaces>
void SelectParts(EditorProgram& program, const CommandCall& call) {
    EditorModes& modes = CurrentEditor(program).modes;
    modes.shapeEditState = -1;
    if (!MaySwitch(program, false)) {
        return;
    }
    if (modes.faceCreationMode) {
        ShowStatusText(program, otherModeMessage);
        return;
    }
    modes.pathSelectMode = modes.shapeSelectMode = false;
    RunEdit(program, call.id, [keepsMarks = !selectsFaces && call.keys.shift](Edit& edit) {
        const bool endsExtrusion =
            edit.scene.vertexSelectMode && edit.bench.shares.Get<ExtrudedFaces>().areMoved;
        const bool takesFaces = selectsFaces && !endsExtrusion;
        return TogglePartSelection(edit, takesFaces ? TaggedParts::Faces : TaggedParts::Vertices,
                                   keepsMarks);
    });
}

void MultipleSelection(EditorProgram& program, const CommandCall& call) {
    const bool wasOn = CurrentScene(program).multiSelectMode;
    if (MaySwitch(program, wasOn)) {
        RunEdit(program, call.id, ToggleMultiSelection);
        NoteSwitch(program, !wasOn, "MULTIPLE SELECTION");
    }
}

int NearestAddedObject(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    const Vec3 place = current ? PlaceOf(ObjectOf(scene, *current)).position : Vec3();
    int nearest = 0;
    float best = std::numeric_limits<float>::infinity();
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const float distance = Vec3Length(PlaceOf(*scene.addedObjects[i]).position - place);
        if (distance < best) {
            best = distance;
            nearest = i;
        }
    }
    return nearest;
}

void AddedSelection(EditorProgram& program, const CommandCall& call) {
    const SceneRecord& scene = CurrentScene(program);
    const bool toAdded = !scene.editTargetAdded;
    if (!MaySwitch(program, !toAdded && !scene.multiSelectMode && !scene.vegetalEditMode)) {
        return;
    }
    std::array<int, 2>& left = CurrentEditor(program).shares.Get<LeftWorldSelection>().indices;
    if (toAdded) {
        left = scene.selectedObjectIndex;
    }
    CurrentEditor(program).modes.createStatusSuppressed |= !toAdded;
    const int nearest = NearestAddedObject(scene);
    const std::array<int, 2> indices = toAdded ? std::array{nearest, nearest} : left;
    RunEdit(program, call.id,
            [toAdded, indices](Edit& edit) {
                if (toAdded && AddedObjectCount(edit.scene) == 0) {
                    return NothingToDo();
                }
                (void)ToggleEditedTable(edit);
                for (const int index : {indices[1], indices[0]}) {
                    if (ObjectExists(edit.scene, {toAdded, index})) {
                        (void)SelectObjectByNumber(edit, index);
                    }
                }
                return Done("ADDED SELECTION");
            },
            {.refusalAsTip = true});
}

void LeaveVegetalEditing(SceneRecord& scene) {
    if (std::exchange(scene.vegetalEditMode, false)) {
        scene.editTargetAdded = false;
        scene.selectedObjectIndex.fill(WorldObjectCount(scene) > 0 ? 0 : -1);
    }
}

void GreenSelection(EditorProgram& program, const CommandCall&) {
    SceneRecord& scene = CurrentScene(program);
    if (scene.vegetalEditMode) {
        LeaveVegetalEditing(scene);
    } else if (scene.vegetals.empty()) {
        ShowStatusText(program, NothingToDo().message);
    } else if (MaySwitch(program, false)) {
        scene.vegetalEditMode = true;
        scene.selectedObjectIndex.fill(
            FindNearestVegetal(scene, CurrentEditor(program).camera.cameraTarget));
    }
    NoteSwitch(program, scene.vegetalEditMode, "GREEN SELECTION");
}

void PasteGreen(EditorProgram& program, const CommandCall&) {
    EditorModes& modes = CurrentEditor(program).modes;
    if (modes.poseVegetalIndex < 0 && !modes.poseVegetalMode) {
        ShowStatusText(program, NothingToDo().message);
        return;
    }
    LeaveVegetalEditing(CurrentScene(program));
    NoteSwitch(program, modes.poseVegetalMode = !modes.poseVegetalMode, "PASTE GREEN");
}

void PasteAdded(EditorProgram& program, const CommandCall& call) {
    bool& isOn = CurrentEditor(program).modes.poseAddedMode;
    if (isOn) {
        RunEdit(program, call.id, FinishPlacedGroup);
    }
    NoteSwitch(program, isOn = !isOn, "PASTE IMPOSTOR/ADDED");
    if (isOn) {
        ShowPanel(program, "Modes");
    }
}

// Bones move what is seen away from what is stored.
void ToggleBrushing(EditorProgram& program, const CommandCall&) {
    const SceneRecord& scene = CurrentScene(program);
    bool& isOn = CurrentEditor(program).modes.brushingMode;
    const std::optional<ObjectRef> current = CurrentObject(scene);
    const bool hasBones =
        current && !current->added && scene.worldSkeletons[current->index] != nullptr;
    if (!isOn && (!current || hasBones)) {
        ShowStatusText(program, NothingToDo().message);
    } else if (MaySwitch(program, isOn)) {
        NoteSwitch(program, isOn = !isOn, "BRUSHING");
        if (isOn) {
            ShowPanel(program, "Mapper/Painting");
        }
    }
}

// ---- Tools that change meshes

void CreateFaces(EditorProgram& program, const CommandCall& call) {
    SceneRecord& scene = CurrentScene(program);
    EditorModes& modes = CurrentEditor(program).modes;
    bool& isOn = modes.faceCreationMode;
    if (!MaySwitch(program, false)) {
        return;
    }
    if (scene.multiSelectMode || (!isOn && (scene.faceSelectMode || scene.vertexSelectMode))) {
        ShowStatusText(program, otherModeMessage);
        return;
    }
    if (!isOn && !CurrentObject(scene)) {
        return;
    }
    modes.pathSelectMode = false;
    ViewOf(program).facePickList.clear();
    NoteSwitch(program, isOn = !isOn, "CREATE FACES");
    if (!isOn && CurrentObject(scene)) { // new faces were selected
        RunEdit(program, call.id,
                [](Edit& edit) { return ExecuteOperationCommand(edit, "CLEAR TAG FACES"); });
    }
}

// The button of the axis that is bent along ends it.
template <int ToolModes::*chosenAxis>
void Deform(EditorProgram& program, const CommandCall& call) {
    int& axis = CurrentEditor(program).modes.*chosenAxis;
    if (MaySwitch(program, axis != 0)) {
        axis = std::abs(axis) == call.level ? 0 : call.level;
        NoteSwitch(program, axis != 0, FindCommand(call.id)->text);
    }
}

DialogFlow StartSculpting(EditorProgram& program) {
    const std::optional<ObjectRef> current = CurrentObject(CurrentScene(program));
    const bool isNew = !current || co_await AskForSculptTarget() == SculptTarget::NewObject;
    StartFaceBuilding(program, isNew ? -1 : current->index);
}

void ToggleSculpt(EditorProgram& program, const CommandCall&) {
    if (CurrentEditor(program).modes.sculptMode) {
        EndFaceBuilding(program);
    } else if (CurrentScene(program).editTargetAdded) {
        ShowMessageText(program, nothingToDoMessage);
    } else {
        StartSculpting(program);
    }
}

constexpr Command rows[] = {
    {CommandId::DrawEmptyObjects, "Draw Empty Objects", Needs::NoModule,
     ToggleDrawing<&ViewOptions::drawEmptyObjects>},
    {CommandId::DrawPlainObjects, "Draw Plain Objects", Needs::NoModule,
     ToggleDrawing<&ViewOptions::drawPlainObjects>},
    {CommandId::DrawCullFaces, "Draw Cull Faces", Needs::NoModule,
     ToggleDrawing<&ViewOptions::drawCullFaces>},
    {CommandId::SelectFaces, "Select Faces", Needs::NoModule, SelectParts<true>},
    {CommandId::SelectVertices, "Select Vertices", Needs::NoModule, SelectParts<false>},
    {CommandId::ModifyLights, "Modify Lights", Needs::NoModule, ModifyLights},
    {CommandId::AddedSelection, "Added Selection", Needs::NoModule, AddedSelection},
    {CommandId::GreenSelection, "Green Selection", Needs::NoModule, GreenSelection},
    {CommandId::PasteGreen, "Paste Green", Needs::NoModule, PasteGreen},
    {CommandId::PasteAdded, "Paste Impostor/Added", Needs::NoModule, PasteAdded},
    {CommandId::CreateFaces, "Create Faces", Needs::NoModule, CreateFaces, 0, "create face"},
    {CommandId::BendX, "BEND /X", Needs::NoModule, Deform<&ToolModes::bendAxis>, 1, "curve x"},
    {CommandId::BendY, "BEND /Y", Needs::NoModule, Deform<&ToolModes::bendAxis>, 2, "curve y"},
    {CommandId::BendZ, "BEND /Z", Needs::NoModule, Deform<&ToolModes::bendAxis>, 3, "curve z"},
    {CommandId::StretchX, "STRECH /X", Needs::NoModule, Deform<&ToolModes::stretchAxis>, 1,
     "stretch x"},
    {CommandId::StretchY, "STRECH /Y", Needs::NoModule, Deform<&ToolModes::stretchAxis>, 2,
     "stretch y"},
    {CommandId::StretchZ, "STRECH /Z", Needs::NoModule, Deform<&ToolModes::stretchAxis>, 3,
     "stretch z"},
    {CommandId::Sculpt, "Sculpt", Needs::Nothing, ToggleSculpt},
    {CommandId::Brushing, "Brushing", Needs::NoModule, ToggleBrushing, 0, "toggle brush"},
    {CommandId::MultipleSelection, "Multiple Selection", Needs::NoModule, MultipleSelection},
};

} // namespace

std::span<const Command> ModeCommands() {
    return rows;
}
