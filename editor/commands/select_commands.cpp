// The popup "Edition" of the menu bar, which selects objects.

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/history/run_edit.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_selection.h"
#include "engine/image/texture_slots.h"

namespace {

Form SearchForm(SelectOptions& options) {
    switch (options.criterion) {
        case Criterion::WorldByTexture:
        case Criterion::AddedByTexture:
            return {
                .title = "Select Objects from Texture",
                .rows = {WholeField("Texture:", options.texture).Range(0, textureSlotCount - 1)},
                .buttons = {"Get"}};
        case Criterion::AddedByScript:
        case Criterion::AddedByScriptLess:
            return {.title = "Select Object By Script",
                    .rows = {TextField("Select matching name:", options.text).Focused()}};
        default:
            return {.title = "Select by Names",
                    .rows = {TextField("Base name:", options.text).Focused()}};
    }
}

DialogFlow AskAndSelect(EditorProgram& program, int id, Criterion criterion) {
    SelectOptions options = {.criterion = criterion, .text = "NAME", .fromMenu = true};
    Form form = SearchForm(options);
    if (co_await Ask(form)) {
        RunEdit(program, id, [options](Edit& edit) { return SelectObjects(edit, options); });
    }
}

DialogFlow AskForBaseName(EditorProgram& program) {
    std::string name = CurrentEdit(program).bench.objectBaseName;
    Form form = {.title = "Set Base Name", .rows = {TextField("Base name:", name).Focused()}};
    if (co_await Ask(form) && !name.empty()) {
        CurrentEdit(program).bench.objectBaseName = name;
    }
}

template <Criterion criterion>
void Search(EditorProgram& program, const CommandCall& call) {
    AskAndSelect(program, call.id, criterion);
}

template <Criterion criterion>
Outcome Select(Edit& edit) {
    return SelectObjects(edit, {.criterion = criterion, .fromMenu = true});
}

Outcome InvertFromMenu(Edit& edit) {
    return InvertSelection(edit, true);
}

void SetBaseName(EditorProgram& program, const CommandCall&) {
    AskForBaseName(program);
}

void GeneralView(EditorProgram& program, const CommandCall& call) {
    GeneralViewDialog(program, call.id);
}

constexpr Command rows[] = {
    {470, "World by Name", Needs::NoModule, Search<Criterion::WorldByName>},
    {639, "World Exterior", Needs::NoModule, Select<Criterion::WorldExterior>},
    {640, "World Interior", Needs::NoModule, Select<Criterion::WorldInterior>},
    {46016, "World by Texture", Needs::NoModule, Search<Criterion::WorldByTexture>},
    {516, "All World", Needs::Nothing, Select<Criterion::AllWorld>},
    {602, "Added by Name", Needs::NoModule, Search<Criterion::AddedByName>},
    {15578, "Added by Name(strict)", Needs::Nothing, Search<Criterion::AddedByStrictName>},
    {509, "Added by Script", Needs::NoModule, Search<Criterion::AddedByScript>},
    {641, "Added by Script less", Needs::NoModule, Search<Criterion::AddedByScriptLess>},
    {646, "Added without Script", Needs::NoModule, Select<Criterion::AddedWithoutScript>},
    {46018, "Added by Texture", Needs::NoModule, Search<Criterion::AddedByTexture>},
    {15009, "Added by Morphing", Needs::Nothing, Select<Criterion::AddedWithKeys>},
    {515, "All Added", Needs::NoModule, Select<Criterion::AllAdded>},
    {57215, "Relative Impostors", Needs::AddedObject | Needs::NoModule, SelectRelativeImpostors},
    {15579, "Select Base from Impostor", Needs::AddedObject, SelectBaseFromImpostor},
    {15007, "Impostors Referents", Needs::Nothing, Select<Criterion::Referents>},
    {15008, "Morph Impostors Referents", Needs::Nothing, Select<Criterion::MorphReferents>},
    {16049, "Added with LOD", Needs::Nothing, Select<Criterion::AddedWithLod>},
    {16050, "Referents with LOD", Needs::Nothing, Select<Criterion::ReferentsWithLod>},
    {628, "Invert Selection", Needs::NoModule, InvertFromMenu},
    {15011, "Set Base Name", Needs::Nothing, SetBaseName},
    {523, "General View", Needs::NoModule, GeneralView},
};

} // namespace

std::span<const Command> SelectCommands() {
    return rows;
}
