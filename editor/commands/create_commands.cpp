// The popup "Create" of the Create menus, and their everyday commands.

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/dialogs/attributes_dialog.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/deletion.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/objects/membership.h"
#include "engine/edit/textures/point_clouds.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"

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
    const bool isSilent =
        std::exchange(CurrentEditor(program).modes.createStatusSuppressed, false) &&
        !IsAlwaysTold(kind);
    RunEdit(program, id, [&program, kind, isSilent](Edit& edit) {
        CurrentEditor(program).camera.cameraFocusOffset = {};
        Outcome outcome = CreatePrimitive(edit, PrimitiveOfMenu(edit, kind));
        return isSilent && IsDone(outcome) ? Done() : outcome;
    });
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

// Marks of hidden objects go. False: nothing else is selected.
bool SelectsShownObjects(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    const std::vector<ObjectRef> targets = Targets(scene);
    bool isAnyShown = targets.empty() || scene.lightEditMode || scene.vegetalEditMode;
    for (const ObjectRef object : targets) {
        const bool isShown = IsShownInView(program, object);
        isAnyShown |= isShown;
        if (scene.multiSelectMode && !isShown) {
            StateOf(scene, object).selected = false;
        }
    }
    return isAnyShown;
}

void Delete(EditorProgram& program, const CommandCall& call) {
    if (!SelectsShownObjects(program)) {
        ShowStatusText(program, "The selected object is hidden.");
        return;
    }
    RunEdit(program, call.id,
            [withTextures = call.keys.shift](Edit& edit) {
                return DeleteSelection(edit, {.fromMenu = true, .withTextures = withTextures});
            },
            {.ended = [&program](const Outcome&) { LeaveHiddenObject(program); }});
}

Outcome Duplicate(Edit& edit) {
    return DuplicateObjects(edit, {.length = CloseUpScale(edit.scene)});
}

constexpr Command rows[] = {
    {40069, "Cube", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Cube>, 0, "add cube"},
    {40070, "Cylinder", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Cylinder>, 0,
     "add cylindre"},
    {40071, "Tunnel", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Tunnel>, 0,
     "add tunnel"},
    {40072, "Stairs", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Stairs>, 0,
     "add stairs"},
    {40073, "Turning stairs", Needs::NoModule | Does::ChangeObjects,
     Create<Primitive::TurningStairs>, 0, "add turning stairs"},
    {40074, "Sphere", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Sphere>, 0,
     "add sphere"},
    {342, "Sphere Triangle", Needs::NoModule | Does::ChangeObjects,
     Create<Primitive::SphereTriangle>, 0, "add sphere (triangle form)"},
    {15110, "Sphere Enviro", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Enviro>, 0,
     "add env"},
    {40203, "Grid", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Grid>, 0, "add grid"},
    {40170, "Prism", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Prism>, 0,
     "add prism"},
    {592, "Torus", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Torus>, 0, "add tore"},
    {593, "Half-pipe", Needs::NoModule | Does::ChangeObjects, Create<Primitive::HalfPipe>, 0,
     "add half pipe"},
    {40212, "Arc", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Arc>, 0, "add arc"},
    {626, "Cone", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Cone>, 0, "add cone"},
    {40100, "Object Bank 1", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Bank1>, 0,
     "add bank1 object"},
    {40101, "Object Bank 2", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Bank2>, 0,
     "add bank2 object"},
    {40102, "Object Bank 3", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Bank3>, 0,
     "add bank3 object"},
    {40103, "Object Bank 4", Needs::NoModule | Does::ChangeObjects, Create<Primitive::Bank4>, 0,
     "add bank4 object"},
    {15320, "Object Replicate", Needs::Nothing, Create<Primitive::Replicate>},
    {345, "Metaball Add", Needs::NoModule | Does::ChangeObjects, Create<Primitive::PositiveBall>, 0,
     "add positive metaball"},
    {459, "Metaball Sub", Needs::NoModule | Does::ChangeObjects, Create<Primitive::NegativeBall>, 0,
     "add negative metaball"},
    {40215, "Tag", Needs::NoModule | Does::ChangeObjects, CreateTag, 0, "create added"},
    {15831, "Impostor", Needs::AddedObject, CreateImpostor},
    {327, "Detach leaves", Needs::NoModule | Does::ChangeObjects, DetachLeaves},
    {478, "Get Vegetal to Pose", Needs::NoModule, GetVegetalToPose},

    {40055, "Attributes", Needs::Object | Needs::NoModule, Attributes},
    {40098, "Generate", Needs::NoModule, Generate},
    {40110, "Delete", Needs::NoModule | Does::ChangeObjects, Delete, 0, "delete"},
    {40165, "Duplicate", Needs::Object | Needs::NoModule | Does::ChangeObjects, Duplicate, 0,
     "duplicate"},
    {40120, "Reset Tags", Needs::NoModule, ResetAllTags},
    {57018, "Set to Scene", Needs::Object | Needs::NoModule, SetToScene},
    {496, "Get this to Replicate", Needs::Object | Needs::NoModule, StoreReplicate},
    {269, "Compile to Morph Object", Needs::NoModule | Does::ChangeObjects, CompileToMorphObject},
    {15331, "Expand Morph", Needs::Object | Needs::NoModule, ExpandMorph, 0, "expand morph"},
    {277, "Convert to World", Needs::AddedObject | Needs::NoModule | Does::ChangeObjects,
     ConvertToWorld, 0, "convert to world"},
    {16534, "Convert Point Cloud", Needs::WorldObject | Needs::SingleSelection | Needs::NoModule,
     ConvertToPointCloud, 0, "convert to point cloud"},
    {45100, "Link", Needs::NoModule, LinkCurrentToSecond},
    {45101, "Unlink", Needs::NoModule, UnlinkCurrentFromSecond},
    {15656, "Detach All Close", Needs::Object, DetachAllClose},
    {15682, "Dissociate Coplanars", Needs::Object | Needs::NoModule | Does::MoveObjects,
     DissociateCoplanars, 0, "dissociate coplanars"},
    {15717, "Dissociate Object to Elements", Needs::Object, DissociateObjectToElements},
};

} // namespace

std::span<const Command> CreateCommands() {
    return rows;
}
