// Objects made out of others: pieces, navigation meshes, impostors, ribbons, swept shapes and
// surfaces of equations.

#include <algorithm>

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/tools/artist_mesh_tool.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/shaping/break_down.h"
#include "engine/edit/shaping/equation_objects.h"
#include "engine/edit/shaping/impostor_textures.h"
#include "engine/edit/shaping/impostors.h"
#include "engine/edit/shaping/metaball_balls.h"
#include "engine/edit/shaping/navigation_meshes.h"
#include "engine/edit/shaping/ribbons.h"
#include "engine/edit/shaping/voxel_shells.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"
#include "platform/system/machine.h"

namespace {

// ---- Broken objects

constexpr std::string_view nothingToBreakMessage = "Nothing to do with your selection.";

// Tells how long it took, too.
DialogFlow AskAndBreak(EditorProgram& program, int id,
                       Outcome (*breakThem)(Edit&, const BreakOptions&)) {
    if (const std::optional<int> iterations = co_await AskForBreakIterations(program)) {
        const BreakOptions options = {.iterations = *iterations,
                                      .takesRooms = CurrentScene(program).multiSelectMode};
        const auto showTime = [&program, start = ClockSeconds()](const Outcome& outcome) {
            if (IsDone(outcome)) {
                CurrentEditor(program).infoStatusText =
                    "Broked object in " + FormatFixed(ClockSeconds() - start, 4) + "s";
            }
        };
        RunEdit(program, id, [=](Edit& edit) { return breakThem(edit, options); },
                {.ended = showTime});
    }
}

Outcome BreakTargets(Edit& edit, const BreakOptions& options) {
    const std::optional<ObjectRef> object = CurrentObject(edit.scene);
    return edit.scene.multiSelectMode || !object ? BreakObjects(edit, options)
                                                 : BreakDownObject(edit, object->index, options);
}

Outcome BreakSecond(Edit& edit, const BreakOptions& options) {
    const std::optional<ObjectRef> surface = CurrentObject(edit.scene);
    const std::optional<ObjectRef> object = SecondObject(edit.scene);
    return !surface || !object ? NothingToDo()
                               : BreakObjectPatch(edit, object->index, surface->index,
                                                  {.iterations = options.iterations});
}

// Rooms have no inside.
bool IsRoom(const SceneRecord& scene, std::optional<ObjectRef> object) {
    return object && ObjectOf(scene, *object).status == roomStatus;
}

void CreateBrokenObjects(EditorProgram& program, const CommandCall& call) {
    const SceneRecord& scene = CurrentScene(program);
    if (scene.multiSelectMode && scene.editTargetAdded) {
        ShowMessageText(program, cannotBreakAddedMessage);
    } else if (scene.editTargetAdded || WorldObjectCount(scene) == 0 ||
               (!scene.multiSelectMode && IsRoom(scene, CurrentObject(scene)))) {
        ShowMessageText(program, cannotBreakMessage);
    } else if (Targets(scene).empty()) {
        ShowMessageText(program, nothingToBreakMessage);
    } else {
        AskAndBreak(program, call.id, BreakTargets);
    }
}

void CreateBrokenPatch(EditorProgram& program, const CommandCall& call) {
    const SceneRecord& scene = CurrentScene(program);
    if (scene.multiSelectMode) {
        ShowMessageText(program, cannotBreakPatchMessage);
    } else if (scene.editTargetAdded || WorldObjectCount(scene) == 0 ||
               IsRoom(scene, SecondObject(scene))) {
        ShowMessageText(program, cannotBreakMessage);
    } else if (!CurrentObject(scene) || !SecondObject(scene)) {
        ShowMessageText(program, nothingToBreakMessage);
    } else if (CurrentObject(scene) != SecondObject(scene)) {
        AskAndBreak(program, call.id, BreakSecond);
    }
}

// ---- Navigation meshes

Outcome CreateBoxes(Edit& edit, const CommandCall& call) {
    return CreateNavMeshes(
        edit, {call.keys.shift ? NavigationBox::SelectedFaces : NavigationBox::Bounds});
}

DialogFlow AskForEvictedTexture(EditorProgram& program, int id) {
    int texture = 0;
    Form form = {
        .title = "Evict a texture in Nav Meshes Creation",
        .rows = {WholeField("Texture number :", texture).Range(0, textureSlotCount - 1).Focused()},
        .buttons = {"Evict"}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [texture](Edit& edit) {
            return CreateNavMeshes(edit, {NavigationBox::OtherTextures, texture});
        });
    }
}

void CreateBoxesWithoutTexture(EditorProgram& program, const CommandCall& call) {
    AskForEvictedTexture(program, call.id);
}

template <OrientedBoxes detail>
Outcome CreateOrientedBoxes(Edit& edit) {
    return CreateOrientedBoxesNavMesh(edit, detail);
}

// The level is the number of cells along the shortest side.
template <bool isHorizontal>
Outcome CreateVoxels(Edit& edit, const CommandCall& call) {
    return CreateVoxelNavMesh(edit, {call.level, isHorizontal, call.keys.shift});
}

// ---- Impostors

template <bool isHorizontal>
Outcome Populate(Edit& edit, const CommandCall& call) {
    return PopulateFromReplicate(edit, {call.level, isHorizontal, call.keys.shift, call.keys.ctrl});
}

template <bool isStar>
Outcome CreateTexturedImpostor(Edit& edit, const CommandCall& call) {
    return CreateImpostorTexture(edit, {isStar, call.level, call.keys.shift});
}

// ---- Lines

// The level is the half width in hundredths of the object's mean edge.
Outcome CreateRibbonOfLevel(Edit& edit, const CommandCall& call) {
    return CreateRibbon(edit, static_cast<float>(call.level) / 100);
}

template <SweepSection section>
Outcome Sweep(Edit& edit, const CommandCall& call) {
    return CreateSweptShape(edit,
                            {section, (call.keys.shift ? 0.5f : 1) * (call.keys.ctrl ? 2.f : 1)});
}

// ---- Surfaces of equations

// A share: the texts stay for the next time.
struct EquationTexts {
    EquationSurface surface = {
        .equation = "x*x + y*y + z*z",
        .declarations = "float func(float x,float y,float z)\n{\n\treturn 1.0;\n}\n"};
};

DialogFlow AskForEquation(EditorProgram& program, int id) {
    EquationSurface surface = program.shares.Get<EquationTexts>().surface;
    surface.divisions = EquationSurface().divisions;
    surface.threshold = EquationSurface().threshold;
    constexpr int mostSteps = 100;
    int fineness = mostSteps - surface.divisions; // more divisions are smaller cells
    const auto shown = [](float value) {
        char text[16];
        std::snprintf(text, sizeof text, "%3.3f", static_cast<double>(value));
        return std::string(text);
    };
    Field declarations =
        TextBoxField("Variables and functions:", surface.declarations).Lines(8).Monospaced();
    declarations.control.typesTab = true;
    Form form = {.title = "Equation surfaces !",
                 .rows = {TextField("f(x,y,z) =", surface.equation).Monospaced().Focused(),
                          std::move(declarations),
                          SliderField("Divisions", fineness, 0, mostSteps).Shown([&] {
                              return "cells of " + shown(CellSizeOfDivisions(mostSteps - fineness));
                          }),
                          SliderField("Threshold", surface.threshold, 0, mostSteps).Shown([&] {
                              return shown(static_cast<float>(surface.threshold) / mostSteps);
                          })},
                 .buttons = {"Sure, Compile my Equation"},
                 .accepts = [&](int) {
                     surface.divisions = mostSteps - fineness;
                     program.shares.Get<EquationTexts>().surface = surface;
                     const std::vector<std::string> errors = FindFormulaErrors(surface);
                     if (!errors.empty()) {
                         ShowMessageText(program,
                                         "Surfaces equation must be on the form f(x,y,z) where "
                                         "f(x,y,z)=0\n\n" +
                                             errors[0]);
                     }
                     return errors.empty();
                 }};
    if (co_await Ask(form)) {
        RunEdit(program, id,
                [surface](Edit& edit) { return CreateEquationSurface(edit, surface); });
    }
}

void CreateEquation(EditorProgram& program, const CommandCall& call) {
    AskForEquation(program, call.id);
}

// ---- Drawn objects

void BeginArtistMesh(EditorProgram& program, const CommandCall&) {
    ArmArtistMesh(program);
}

DialogFlow AskForGeneratorScript(EditorProgram& program) {
    const std::vector<std::string> names = FindGeneratorScripts(program);
    const auto current = std::ranges::find(names, GeneratorScriptName(program));
    int chosen = current != names.end() ? static_cast<int>(current - names.begin()) : -1;
    Form form = {.title = "Artist mesh Scripts",
                 .rows = {ListField("", chosen,
                                    [&] {
                                        std::vector<ListItem> items;
                                        for (const std::string& name : names) {
                                            items.push_back({.text = name});
                                        }
                                        return items;
                                    }),
                          InfoField("", [&] { return chosen >= 0 ? names[chosen] : ""; })},
                 .accepts = [&](int) {
                     std::string message = "ERROR\n";
                     const std::vector<std::string> errors =
                         chosen >= 0 ? LoadGeneratorScript(program, names[chosen])
                                     : std::vector<std::string>();
                     for (const std::string& error : errors) {
                         message += "\n" + error;
                     }
                     if (!errors.empty()) {
                         ShowLongMessage(program, message);
                     }
                     return errors.empty();
                 }};
    co_await Ask(form);
}

void ChooseGeneratorScript(EditorProgram& program, const CommandCall&) {
    AskForGeneratorScript(program);
}

template <int status>
Outcome Convert(Edit& edit) {
    return ConvertMetaballs(edit, status);
}

constexpr unsigned oneObject = Needs::Object | Needs::SingleSelection;

constexpr Command rows[] = {
    {57024, "Create Broken Objects", Needs::NoModule | Does::ChangeObjects, CreateBrokenObjects, 0,
     "broken object"},
    {57217, "Create Broken Object Patch", Needs::NoModule | Does::ChangeObjects, CreateBrokenPatch,
     0, "broken object patch"},

    {57005, "Create Nav Meshes", Needs::Object | Needs::NoModule | Does::ChangeObjects, CreateBoxes,
     0, "navigation mesh"},
    {57006, "Create Nav Meshes Texture", Needs::Object | Needs::NoModule | Does::ChangeObjects,
     CreateBoxesWithoutTexture, 0, "navigation mesh nt"},
    {15819, "Create Oriented Boxes Nav Mesh (low)", Needs::Object,
     CreateOrientedBoxes<OrientedBoxes::Low>},
    {15820, "Create Oriented Boxes Nav Mesh (high)", Needs::Object,
     CreateOrientedBoxes<OrientedBoxes::High>},
    {15821, "Create Oriented Boxes Nav Mesh (meta)", Needs::Object,
     CreateOrientedBoxes<OrientedBoxes::Meta>},
    {15660, "Create Voxel Nav Mesh (low)", Needs::Object, CreateVoxels<false>, 4},
    {15661, "Create Voxel Nav Mesh (medium)", Needs::Object, CreateVoxels<false>, 8},
    {15662, "Create Voxel Nav Mesh (high)", Needs::Object, CreateVoxels<false>, 24},
    {15663, "Create Voxel Nav Mesh (very high)", Needs::Object, CreateVoxels<false>, 48},
    {16020, "Create Horizontal Voxel Nav Mesh (low)", Needs::Object, CreateVoxels<true>, 4},
    {16021, "Create Horizontal Voxel Nav Mesh (medium)", Needs::Object, CreateVoxels<true>, 8},
    {16022, "Create Horizontal Voxel Nav Mesh (high)", Needs::Object, CreateVoxels<true>, 24},
    {16023, "Create Horizontal Voxel Nav Mesh (very high)", Needs::Object, CreateVoxels<true>, 48},

    {15722, "Grouping All for Impostors", Does::ChangeObjects, GroupAllForImpostors},
    {57213, "Grouping Selected for Impostors",
     Needs::AddedObject | Needs::SingleSelection | Needs::NoModule | Does::ChangeObjects,
     GroupSelectedForImpostors},
    {57003, "Restore Impostors", Needs::NoModule | Does::ChangeObjects, RestoreImpostors},
    {15721, "Set Impostors To Ground", Needs::Object | Does::MoveObjects, SetImpostorsToGround},
    {15888, "from Replicate 5/100", Needs::Vertices, Populate<false>, 5},
    {15807, "from Replicate 10/100", Needs::Vertices, Populate<false>, 10},
    {15808, "from Replicate 25/100", Needs::Vertices, Populate<false>, 25},
    {15809, "from Replicate 50/100", Needs::Vertices, Populate<false>, 50},
    {15810, "from Replicate 80/100", Needs::Vertices, Populate<false>, 80},
    {16392, "from Replicate 5/100", Needs::Vertices, Populate<true>, 5},
    {16393, "from Replicate 10/100", Needs::Vertices, Populate<true>, 10},
    {16394, "from Replicate 25/100", Needs::Vertices, Populate<true>, 25},
    {16395, "from Replicate 50/100", Needs::Vertices, Populate<true>, 50},
    {16396, "from Replicate 80/100", Needs::Vertices, Populate<true>, 80},
    {16338, "Bounding Boxes Impostor Texture (128)", Needs::Object | Needs::Textures,
     CreateTexturedImpostor<false>, 128},
    {16339, "Bounding Boxes Impostor Texture (256)", Needs::Object | Needs::Textures,
     CreateTexturedImpostor<false>, 256},
    {16340, "Bounding Boxes Impostor Texture (512)", Needs::Object | Needs::Textures,
     CreateTexturedImpostor<false>, 512},
    {16341, "Bounding Boxes Impostor Texture (1024)", Needs::Object | Needs::Textures,
     CreateTexturedImpostor<false>, 1024},
    {16334, "Star Impostor Texture (128)", Needs::Object | Needs::Textures,
     CreateTexturedImpostor<true>, 128},
    {16335, "Star Impostor Texture (256)", Needs::Object | Needs::Textures,
     CreateTexturedImpostor<true>, 256},
    {16336, "Star Impostor Texture (512)", Needs::Object | Needs::Textures,
     CreateTexturedImpostor<true>, 512},
    {16337, "Star Impostor Texture (1024)", Needs::Object | Needs::Textures,
     CreateTexturedImpostor<true>, 1024},

    {15865, "By a Factor One", oneObject | Needs::NoModule, CreateRibbonOfLevel, 25, "ribbon"},
    {15866, "By a Factor Two", oneObject | Needs::NoModule, CreateRibbonOfLevel, 50, "ribbon"},
    {15867, "By a Factor Three", oneObject | Needs::NoModule, CreateRibbonOfLevel, 100, "ribbon"},
    {15868, "Create Shape", oneObject, CreateShapeFromStrip},
    {15873, "With Line", Needs::Nothing, Sweep<SweepSection::Line>},
    {15874, "With Triangle", Needs::Nothing, Sweep<SweepSection::Triangle>},
    {15875, "With Quad", Needs::Nothing, Sweep<SweepSection::Quad>},
    {15876, "With Circle 8", Needs::Nothing, Sweep<SweepSection::Circle8>},
    {15877, "With Circle 16", Needs::Nothing, Sweep<SweepSection::Circle16>},

    {490, "Artist Mesh", Needs::NoModule | Does::ChangeObjects, BeginArtistMesh},
    {492, "Config", Needs::NoModule, ChooseGeneratorScript},
    {700, "Create Equation Surfaces", Needs::NoModule | Does::ChangeObjects, CreateEquation},
    {16331, "Convert Objects to Positive Metaballs", Needs::WorldObject,
     Convert<positiveBallStatus>},
    {16332, "Convert Objects to Negative Metaballs", Needs::WorldObject,
     Convert<negativeBallStatus>},
    {16333, "Convert Metaballs to Objects", Needs::WorldObject, Convert<exteriorStatus>},
};

} // namespace

std::span<const Command> ImpostorCommands() {
    return rows;
}
