// Painting the textures of objects, and editing their maps with the mouse.

#include "editor/commands/command.h"
#include "editor/dialogs/painting_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/panels/texture_gallery.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/meshes/part_tags.h"
#include "engine/edit/objects/script_lines.h"
#include "engine/edit/textures/painting_preparation.h"
#include "engine/edit/textures/texture_projection.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

bool MaySwitchOn(EditorProgram& program) {
    if (!CurrentObject(CurrentScene(program))) {
        ShowStatusText(program, NothingToDo().message);
        return false;
    }
    if (MultiSelectLatch(CurrentEditor(program).modes, CurrentScene(program))) {
        ShowStatusText(program, otherModeMessage);
        return false;
    }
    return true;
}

// Its window ends the painting when the mode is off.
void ToggleSpraying(EditorProgram& program, const CommandCall&) {
    const SceneRecord& scene = CurrentScene(program);
    bool& isOn = CurrentEditor(program).modes.sprayMode;
    if (std::exchange(isOn, false) || !MaySwitchOn(program)) {
        return;
    }
    CurrentEditor(program).modes.brushingMode = false; // it would take the strokes
    ShowPanel(program, "Mapper/Painting");
    if (IsReadyForPainting(scene, MeshOf(scene, *CurrentObject(scene)))) {
        isOn = true;
        ShowStatusText(program, "SPRAY FUNCTION");
    } else {
        PaintingPreparationDialog(program,
                                  [&program] { CurrentEditor(program).modes.sprayMode = true; });
    }
}

// The map shows the selected faces. Its points are selected vertices.
Outcome SelectMapPoints(Edit& edit) {
    Object3D& mesh = ObjectOf(edit.scene, *CurrentObject(edit.scene));
    SelectVerticesOfFaces(mesh);
    mesh.changed = true;
    return Done("MAPPER EDIT");
}

void ToggleMapperEdit(EditorProgram& program, const CommandCall& call) {
    bool& isOn = CurrentEditor(program).modes.mapperEditMode;
    if (std::exchange(isOn, false) || !MaySwitchOn(program)) {
        return;
    }
    const SceneRecord& scene = CurrentScene(program);
    if (const Outcome checked = CheckOwnMeshes(scene, CurrentTarget(scene)); !IsDone(checked)) {
        ShowStatusText(program, checked.message);
        return;
    }
    RunEdit(program, call.id, [](Edit& edit) { return SelectParts(edit, SelectMapPoints); });
    isOn = true;
    ShowPanel(program, "Mapper/Painting");
}

void ToggleGallery(EditorProgram& program, const CommandCall&) {
    ToggleTextureGallery(program);
}

constexpr Command rows[] = {
    {CommandId::MapperEdit, "Mapper Edit", Needs::NoModule, ToggleMapperEdit},
    {16567, "Full Texture Gallery", Needs::Nothing, ToggleGallery},
    {271, "Paste Texture", Needs::SecondObject | Needs::NoModule, PasteTextureProjection},
    {354, "Selection Context", Needs::AddedObject | Needs::NoModule, AddSelectionContext},
    {CommandId::Spray, "Spray Function", Needs::NoModule, ToggleSpraying},
};

} // namespace

std::span<const Command> PaintingCommands() {
    return rows;
}
