// The panel "Object Functions".

#include "editor/history/run_edit.h"
#include "editor/panels/panel_buttons.h"
#include "editor/state/command_ids.h"
#include "engine/edit/mapping/mappers.h"
#include "engine/edit/meshes/batch_welding.h"
#include "engine/modeller/selecting/face_groups.h"
#include "engine/scene/scene_record.h"

namespace {

void CloseSelectedFaces(EditorProgram& program, int) {
    RunEdit(program, CommandId::PanelStep, [](Edit& edit) {
        return edit.scene.faceSelectMode
                   ? ChangeMeshes(edit, CurrentTarget(edit.scene), GrowSelectionOneRing)
                   : NothingToDo();
    });
}

template <WeldedFaces faces>
void Linearize(EditorProgram& program, int) {
    RunEdit(program, CommandId::PanelStep,
            [](Edit& edit) { return LinearizeAddedObjects(edit, faces); });
}

// The level is the threshold of the parts that stay.
void DispatchAlpha(EditorProgram& program, int threshold) {
    RunEdit(program, CommandId::PanelStep,
            [threshold](Edit& edit) { return DispatchTransparent(edit, threshold); });
}

} // namespace

std::span<const PanelButton> ObjectFunctionsButtons() {
    static constexpr PanelButton buttons[] = {
        // A single object.
        {1, 1, 250},
        {1, 2, 40126},
        {1, 3, 519},
        {2, 1, 40151},
        {2, 2, 40210},
        {2, 3, 46010},
        {3, 1, 40153},
        {3, 2, 263},
        {3, 3, 265},
        {4, 1, 40165},
        {4, 2, 264},
        {4, 3, 40085},
        {5, 1, 40089},
        {5, 2, 486},
        {5, 3, 40150},
        {6, 1, 704},
        {6, 2, 57011},
        {6, 3, 57013},
        {7, 1, 297},
        {7, 2, 15729},
        {9, 0, 40116},
        // Two objects.
        {11, 1, 40119},
        {11, 2, 629},
        {12, 1, 40034},
        {12, 2, 40035},
        {13, 0, 324},
        // Faces and vertices.
        {15, 0, 40152},
        {17, 1, 268},
        {17, 2, 40208},
        {19, 0, CloseSelectedFaces},
        // All added objects.
        {21, 0, Linearize<WeldedFaces::All>},
        {22, 0, Linearize<WeldedFaces::WithoutTransparent>},
        {23, 0, Linearize<WeldedFaces::WithoutDoubles>},
        {27, 0, DispatchAlpha, 500},
        {28, 0, DispatchAlpha, 750},
    };
    return buttons;
}
