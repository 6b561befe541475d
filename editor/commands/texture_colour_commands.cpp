// What follows the colours and heights of textures: selections, shapes and reliefs.

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/textures/texture_cleaning.h"
#include "engine/edit/textures/texture_meshes.h"
#include "engine/edit/textures/texture_selections.h"

namespace {

template <bool allFaces, bool partial>
Outcome SelectFromColour(Edit& edit, const CommandCall& call) {
    return SelectFacesFromColour(
        edit, {.sameNormals = call.level == 1, .allFaces = allFaces, .partial = partial});
}

// The level is in hundredths.
Outcome SelectDarkPoints(Edit& edit, const CommandCall& call) {
    return SelectPointsUnderIntensity(edit, static_cast<float>(call.level) / 100);
}

Outcome Shape(Edit& edit, const CommandCall& call) {
    return ShapeTextureFromBasicColours(edit, call.level);
}

DialogFlow AskForBumpTesselation(EditorProgram& program, int id) {
    BumpTesselation& kept = program.shares.Get<BumpTesselation>();
    BumpTesselation options = kept;
    Form form = {.title = "Define the number of iterations for Bump",
                 .rows = {WholeField("Number of iterations :", options.iterations).Range(0, 9),
                          NumberField("Scale :", options.scale).Range(-10000, 10000),
                          CheckField("Borders", options.keepsBorder)},
                 .buttons = {"Bump"}};
    if (co_await Ask(form)) {
        options.iterations = std::min(options.iterations, mostBumpIterations);
        kept = options;
        RunEdit(program, id, [options](Edit& edit) { return TesselateBump(edit, options); });
    }
}

void AskForRelief(EditorProgram& program, const CommandCall& call) {
    AskForBumpTesselation(program, call.id);
}

constexpr unsigned oneObject = Needs::Object | Needs::SingleSelection;

constexpr Command rows[] = {
    {15882, "from Color", oneObject, SelectFromColour<false, false>, 0},
    {15883, "from Color with Same Normals", oneObject, SelectFromColour<false, false>, 1},
    {16028, "from Color (partial)", oneObject, SelectFromColour<false, true>, 0},
    {16029, "from Color with Same Normals (partial)", oneObject, SelectFromColour<false, true>, 1},
    {16026, "from Color", oneObject, SelectFromColour<true, false>, 0},
    {16027, "from Color with Same Normals", oneObject, SelectFromColour<true, false>, 1},
    {16030, "from Color (partial)", oneObject, SelectFromColour<true, true>, 0},
    {16031, "from Color with Same Normals (partial)", oneObject, SelectFromColour<true, true>, 1},
    {16576, "Intensity 0.1", oneObject, SelectDarkPoints, 10},
    {16577, "Intensity 0.25", oneObject, SelectDarkPoints, 25},
    {16578, "Intensity 0.4", oneObject, SelectDarkPoints, 40},
    {16579, "Intensity 0.55", oneObject, SelectDarkPoints, 55},

    {16568, "Shape the Texture from Basic Colors x1", oneObject, Shape, 0},
    {16569, "Shape the Texture from Basic Colors x2", oneObject, Shape, 1},
    {16570, "Shape the Texture from Basic Colors x3", oneObject, Shape, 2},
    {57130, "Tesselate Bump", Needs::Object, AskForRelief},
    {16037, "Correct Compose Texture for Reduce", oneObject, RepairComposedTexture},
};

} // namespace

std::span<const Command> TextureColourCommands() {
    return rows;
}
