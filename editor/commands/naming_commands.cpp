// The names of objects and bones, the objects' order in their tables, and mirrors.

#include "editor/commands/command.h"
#include "editor/dialogs/naming_dialogs.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/objects/naming.h"
#include "engine/edit/objects/object_selection.h"
#include "engine/scene/scene_record.h"
#include "platform/ui/application.h"

namespace {

Outcome Exchange(Edit& edit) {
    return edit.scene.multiSelectMode ? Refused("Can not be applied to selection.")
                                      : ExchangeObjects(edit);
}

Outcome MoveToStart(Edit& edit) {
    return MoveCurrentToIndex(edit, 0);
}

Outcome MoveToEnd(Edit& edit) {
    const auto count = AllObjects(edit.scene, edit.scene.editTargetAdded).size();
    return MoveCurrentToIndex(edit, static_cast<int>(count) - 1);
}

// In a multiple selection each name has a line of its own.
void CopyNames(EditorProgram& program, const CommandCall&) {
    const SceneRecord& scene = CurrentScene(program);
    std::string text;
    for (const ObjectRef object : Targets(scene)) {
        text += (scene.multiSelectMode ? "\n" : "") + ObjectOf(scene, object).name;
    }
    if (!text.empty()) {
        SetClipboardText(text);
    }
}

template <DialogFlow (*dialog)(EditorProgram&, int)>
void Open(EditorProgram& program, const CommandCall& call) {
    dialog(program, call.id);
}

void NamePivot(EditorProgram& program, const CommandCall& call) {
    PivotNameDialog(program, call.id, ViewOf(program).selectedBoneId);
}

void Reflect(EditorProgram& program, const CommandCall& call) {
    ReflectionDialog(program, call.id, call.level == 1);
}

constexpr unsigned world = Needs::WorldObject, added = Needs::AddedObject;
constexpr unsigned single = Needs::SingleSelection;

constexpr Command rows[] = {
    {301, "Set Names", world | Needs::NoModule, Open<ObjectNamesDialog>},
    {644, "Set Names", added | Needs::NoModule, Open<ObjectNamesDialog>},
    {233, "Name objects by number", Needs::NoModule, NameObjectsByNumber},
    {15003, "Get Edit Names", Needs::Nothing, CopyNames},
    {15686, "Set Pivot Name", world, NamePivot},

    {57278, "Exchange World Object Index", Needs::Object | Needs::NoModule | Does::MoveObjects,
     Exchange},
    {382, "Change World Object Index to First", world | single, MoveToStart},
    {383, "Change World Object Index to Last", world | single, MoveToEnd},
    {384, "Change World Object Index to Number", world | single, Open<DestinationIndexDialog>},
    {385, "Change Additionnal Index to First", added | single, MoveToStart},
    {386, "Change Additionnal Index to Last", added | single, MoveToEnd},
    {387, "Change Additionnal Index to Number", added | single, Open<DestinationIndexDialog>},

    {40155, "Set reflection", Needs::Object | Needs::NoModule, Reflect, 0},
    {543, "Set Plane Objects to Reflection", world | Needs::NoModule, Reflect, 1},
};

} // namespace

std::span<const Command> NamingCommands() {
    return rows;
}
