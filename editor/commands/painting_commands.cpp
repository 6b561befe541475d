// Painting the textures of objects, and editing their maps with the mouse.

#include "editor/commands/command.h"
#include "editor/dialogs/painting_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/panels/texture_gallery.h"
#include "editor/state/editor_program.h"
#include "engine/edit/objects/script_lines.h"
#include "engine/edit/textures/painting_preparation.h"
#include "engine/edit/textures/texture_projection.h"

namespace {

bool MaySwitchOn(EditorProgram& program) {
    if (!CurrentObject(CurrentScene(program))) {
        ShowStatusText(program, NothingToDo().message);
        return false;
    }
    if (MultiSelectLatch(CurrentEditor(program).modes, CurrentScene(program))) {
        ShowStatusText(program, "SWITCH THE OTHER MODE OFF FIRST");
        return false;
    }
    return true;
}

// Its window ends the painting when the mode is off.
void ToggleSpraying(EditorProgram& program, const CommandCall& call) {
    const SceneRecord& scene = CurrentScene(program);
    bool& isOn = CurrentEditor(program).modes.sprayMode;
    if (std::exchange(isOn, false) || !MaySwitchOn(program)) {
        return;
    }
    ShowPanel(program, "Mapper/Painting");
    if (IsReadyForPainting(scene, MeshOf(scene, *CurrentObject(scene)))) {
        isOn = true;
        ShowStatusText(program, "SPRAY FUNCTION");
    } else {
        PaintingPreparationDialog(program, call.id);
    }
}

// Faces show their map only while they are selected.
void ToggleMapperEdit(EditorProgram& program, const CommandCall&) {
    SceneRecord& scene = CurrentScene(program);
    bool& isOn = CurrentEditor(program).modes.mapperEditMode;
    if (std::exchange(isOn, false) || !MaySwitchOn(program)) {
        return;
    }
    Object3D& mesh = MeshOf(scene, *CurrentObject(scene));
    if (!HasSelectedFaces(mesh)) {
        for (ObjectFace& face : mesh.faces) {
            face.mark = 1;
        }
    }
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 0;
    }
    for (const ObjectFace& face : mesh.faces) {
        for (const int corner : {face.n0, face.n1, face.n2}) {
            mesh.vertices[corner].keyFlag |= face.mark != 0 ? 1 : 0;
        }
    }
    mesh.changed = isOn = true;
    ShowPanel(program, "Mapper/Painting");
    ShowStatusText(program, "MAPPER EDIT");
}

void ToggleGallery(EditorProgram& program, const CommandCall&) {
    ToggleTextureGallery(program);
}

constexpr Command rows[] = {
    {CommandId::MapperEdit, "Mapper Edit", Needs::Nothing, ToggleMapperEdit},
    {16567, "Full Texture Gallery", Needs::Nothing, ToggleGallery},
    {271, "Paste Texture", Needs::SecondObject, PasteTextureProjection},
    {354, "Selection Context", Needs::AddedObject | Needs::SingleSelection, AddSelectionContext},
    {CommandId::Spray, "Spray Function", Needs::Nothing, ToggleSpraying},
};

} // namespace

std::span<const Command> PaintingCommands() {
    return rows;
}
