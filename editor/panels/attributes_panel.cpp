// The panel "Events/Animations/Attribs".

#include "editor/history/run_edit.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "engine/edit/objects/attributes.h"
#include "engine/edit/objects/object_kinds.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int worldKindRow = 10, addedKindRow = 12, specialKindRow = 13, shapeRow = 14;
constexpr int glassStatus = 4;
constexpr std::array<int, 3> collisionShapes = {0, 5, 6}; // box, mesh, full mesh

void ChooseWorldKind(EditorProgram& program, int part) {
    RunEdit(program, CommandId::PanelStep, [part](Edit& edit) {
        return edit.scene.editTargetAdded ? NothingToDo()
                                          : SetObjectKind(edit, static_cast<ObjectKind>(part - 1));
    });
}

void SetAddedStatus(EditorProgram& program, int status) {
    RunEdit(program, CommandId::PanelStep, [status](Edit& edit) {
        const std::vector<ObjectRef> objects = Targets(edit.scene);
        if (objects.empty() || !edit.scene.editTargetAdded) {
            return NothingToDo();
        }
        return edit.scene.multiSelectMode
                   ? ChangeObjects(edit, objects, [&](Object3D& mesh) { mesh.status = status; })
                   : SetObjectAttribute(edit, status);
    });
}

void ChooseAddedKind(EditorProgram& program, int part) {
    SetAddedStatus(program, part - 1);
}

void ChooseSpecialKind(EditorProgram& program, int part) {
    SetAddedStatus(program, glassStatus + part - 1);
}

void ChooseShape(EditorProgram& program, int part) {
    static constexpr std::array shapes = {AddedProperty::Box, AddedProperty::Mesh,
                                          AddedProperty::FullMesh};
    RunEdit(program, CommandId::PanelStep,
            [part](Edit& edit) { return SetAddedProperty(edit, shapes[part - 1]); });
}

void ToggleEnvMapping(EditorProgram& program, int) {
    RunEdit(program, CommandId::PanelStep, [](Edit& edit) {
        const std::vector<ObjectRef> objects = Targets(edit.scene);
        if (objects.empty() || !edit.scene.editTargetAdded) {
            return NothingToDo();
        }
        return edit.scene.multiSelectMode
                   ? ChangeMeshes(edit, objects,
                                  [](Object3D& mesh) { mesh.envMapped = !mesh.envMapped; })
                   : SetObjectEnvMapping(edit, !ObjectOf(edit.scene, objects.front()).envMapped);
    });
}

} // namespace

std::span<const PanelButton> EventsAnimationsAttribsButtons() {
    static constexpr PanelButton buttons[] = {
        // Storing and reading positions.
        {1, 1, 40184},
        {1, 2, 40185},
        {2, 1, 40186},
        {2, 2, 40187},
        {4, 1, 40189},
        {4, 2, 40190},
        {5, 1, 40191},
        {5, 2, 40192},
        // Links of physics.
        {7, 1, 243},
        {7, 2, 244},
        {8, 1, 281},
        {8, 2, 282},
        // Attributes.
        {worldKindRow, allParts, ChooseWorldKind},
        {addedKindRow, allParts, ChooseAddedKind},
        {specialKindRow, allParts, ChooseSpecialKind},
        {shapeRow, allParts, ChooseShape},
        {15, 0, ToggleEnvMapping},
    };
    return buttons;
}

void SyncAttributesPanel(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object) {
        return;
    }
    const auto show = [&](int row, int part) {
        LatchOnly(ItemOf(program, attributesTitle, row), part);
    };
    const int status = ObjectOf(scene, *object).status;
    if (!object->added) {
        show(worldKindRow, status + 1);
        return;
    }
    show(addedKindRow, status + 1);
    show(specialKindRow, status - glassStatus + 1);
    const auto shape =
        std::ranges::find(collisionShapes, scene.addedStates[object->index].scriptTag);
    show(shapeRow, static_cast<int>(shape - collisionShapes.begin()) + 1);
}
