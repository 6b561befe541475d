// The popup "Create" of the Create menus, and their everyday commands.
#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/dialogs/attributes_dialog.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/deletion.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/objects/membership.h"
#include "engine/edit/textures/point_clouds.h"

namespace {

Form GenerateForm(GenerateParameters& parameters) {
    constexpr int largestNumber = 1024, largestSize = 100000;
    return {.title = "Generated Parameters",
            .rows = {WholeField("Number", parameters.number).Range(1, largestNumber),
                     WholeField("Dimension X", parameters.dimX).Range(1, largestSize),
                     WholeField("Dimension Y", parameters.dimY).Range(1, largestSize),
                     WholeField("Dimension Z", parameters.dimZ).Range(1, largestSize),
                     WholeField("Parameter", parameters.parameter).Range(-largestSize, largestSize),
                     WholeField("Demi-quarts", parameters.demiQuarts)
                         .Range(-largestNumber, largestNumber),
                     ChoiceField("Style", parameters.style, {"Style 1", "Style 2"}),
                     ChoiceField("Placement", parameters.placement, {"Center", "Ground", "Up"}),
                     CheckField("Ask each times", parameters.askEachTime),
                     ButtonField("Default", [&parameters] { parameters = {}; })},
            .buttons = {"Apply"}};
}

void UseParameters(EditorProgram& program, const GenerateParameters& parameters) {
    constexpr std::string_view places[] = {"POS1", "POS2", "POS3"};
    Edit edit = CurrentEdit(program);
    edit.bench.generateParameters = parameters;
    JournalLine(edit, parameters.style == 1 ? "STYLE2" : "STYLE1");
    JournalLine(edit, places[static_cast<int>(parameters.placement)]);
}

DialogFlow AskForParameters(EditorProgram& program) {
    GenerateParameters parameters = CurrentEdit(program).bench.generateParameters;
    Form form = GenerateForm(parameters);
    if (co_await Ask(form)) {
        UseParameters(program, parameters);
    }
}

// Their tips are shown even where those of the others are suppressed.
bool IsAlwaysTold(Primitive kind) {
    return kind == Primitive::Sphere || kind == Primitive::Enviro ||
           (kind >= Primitive::Bank1 && kind <= Primitive::Replicate);
}

DialogFlow AskAndCreate(EditorProgram& program, int id, Primitive kind) {
    GenerateParameters parameters = CurrentEdit(program).bench.generateParameters;
    if (parameters.askEachTime && kind != Primitive::NegativeBall) {
        Form form = GenerateForm(parameters);
        if (!co_await Ask(form)) {
            co_return;
        }
        UseParameters(program, parameters);
    }
    EditorState& editor = CurrentEditor(program);
    const bool isSilent =
        std::exchange(editor.modes.createStatusSuppressed, false) && !IsAlwaysTold(kind);
    RunEdit(program, id, [kind, isSilent](Edit& edit) {
        Outcome outcome = CreatePrimitive(edit, PrimitiveOfMenu(edit, kind));
        return isSilent && IsDone(outcome) ? Done() : outcome;
    });
    editor.camera.cameraFocusOffset = {};
}

template <Primitive kind>
void Create(EditorProgram& program, const CommandCall& call) {
    AskAndCreate(program, call.id, kind);
}

void Generate(EditorProgram& program, const CommandCall&) {
    AskForParameters(program);
}

void Attributes(EditorProgram& program, const CommandCall& call) {
    AttributesDialog(program, call.id);
}

Outcome CreateTag(Edit& edit) {
    return CreateTagObject(edit, std::nullopt, true);
}

void GetVegetalToPose(EditorProgram& program, const CommandCall&) {
    const SceneRecord& scene = CurrentScene(program);
    CurrentEditor(program).modes.poseVegetalIndex =
        scene.vegetalEditMode ? scene.selectedObjectIndex[0] : -1;
}

Outcome Delete(Edit& edit, const CommandCall& call) {
    return DeleteSelection(edit, {.fromMenu = true, .withTextures = call.keys.shift});
}

Outcome Duplicate(Edit& edit) {
    return DuplicateObjects(edit, {});
}

constexpr Command rows[] = {
    {40069, "Cube", Needs::Nothing, Create<Primitive::Cube>},
    {40070, "Cylinder", Needs::Nothing, Create<Primitive::Cylinder>},
    {40071, "Tunnel", Needs::Nothing, Create<Primitive::Tunnel>},
    {40072, "Stairs", Needs::Nothing, Create<Primitive::Stairs>},
    {40073, "Turning stairs", Needs::Nothing, Create<Primitive::TurningStairs>},
    {40074, "Sphere", Needs::Nothing, Create<Primitive::Sphere>},
    {342, "Sphere Triangle", Needs::Nothing, Create<Primitive::SphereTriangle>},
    {15110, "Sphere Enviro", Needs::Nothing, Create<Primitive::Enviro>},
    {40203, "Grid", Needs::Nothing, Create<Primitive::Grid>},
    {40170, "Prism", Needs::Nothing, Create<Primitive::Prism>},
    {592, "Torus", Needs::Nothing, Create<Primitive::Torus>},
    {593, "Half-pipe", Needs::Nothing, Create<Primitive::HalfPipe>},
    {40212, "Arc", Needs::Nothing, Create<Primitive::Arc>},
    {626, "Cone", Needs::Nothing, Create<Primitive::Cone>},
    {40100, "Object Bank 1", Needs::Nothing, Create<Primitive::Bank1>},
    {40101, "Object Bank 2", Needs::Nothing, Create<Primitive::Bank2>},
    {40102, "Object Bank 3", Needs::Nothing, Create<Primitive::Bank3>},
    {40103, "Object Bank 4", Needs::Nothing, Create<Primitive::Bank4>},
    {15320, "Object Replicate", Needs::Nothing, Create<Primitive::Replicate>},
    {345, "Metaball Add", Needs::Nothing, Create<Primitive::PositiveBall>},
    {459, "Metaball Sub", Needs::Nothing, Create<Primitive::NegativeBall>},
    {40215, "Tag", Needs::Nothing, CreateTag},
    {15831, "Impostor", Needs::AddedObject, CreateImpostor},
    {327, "Detach leaves", Needs::Nothing, DetachLeaves},
    {478, "Get Vegetal to Pose", Needs::Nothing, GetVegetalToPose},

    {40055, "Attributes", Needs::Object, Attributes},
    {40098, "Generate", Needs::Nothing, Generate},
    {40110, "Delete", Needs::Nothing, Delete},
    {40165, "Duplicate", Needs::Object, Duplicate},
    {40120, "Reset Tags", Needs::Nothing, ResetAllTags},
    {57018, "Set to Scene", Needs::Object, SetToScene},
    {496, "Get this to Replicate", Needs::Object, StoreReplicate},
    {269, "Compile to Morph Object", Needs::Nothing, CompileToMorphObject},
    {15331, "Expand Morph", Needs::Object, ExpandMorph},
    {277, "Convert to World", Needs::AddedObject, ConvertToWorld},
    {16534, "Convert Point Cloud", Needs::WorldObject | Needs::SingleSelection,
     ConvertToPointCloud},
    {45100, "Link", Needs::Nothing, LinkCurrentToSecond},
    {45101, "Unlink", Needs::Nothing, UnlinkCurrentFromSecond},
    {15656, "Detach All Close", Needs::Object, DetachAllClose},
    {15682, "Dissociate Coplanars", Needs::Object, DissociateCoplanars},
    {15717, "Dissociate Object to Elements", Needs::Object, DissociateObjectToElements},
};

} // namespace

std::span<const Command> CreateCommands() {
    return rows;
}
