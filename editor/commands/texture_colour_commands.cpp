// What follows the colours and heights of textures: selections, shapes and reliefs.

#include "editor/commands/selecting.h"
#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/state/requests.h"
#include "engine/edit/textures/procedural_textures.h"
#include "engine/edit/textures/texture_cleaning.h"
#include "engine/edit/textures/texture_meshes.h"
#include "engine/edit/textures/texture_selections.h"
#include "engine/runtime/formulas/formula_language.h"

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

// ---- Procedural textures

constexpr const char* sampleScript =
    R"(#######################################
# floats coord(x,y,z) mapping:(u,v)

#######################################
int Color()  # RGB [0..255,0..255,0..255] color
{
	int a;
	float tx,ty,tz;

	tx=square(0.5*x);
	ty=square(0.5*y);
	tz=square(0.5*z);
	a=128+127*mod(tx+ty+tz,2);

	return rgb(a,a,a);		# r*65536+g*256+b
}

#######################################
int Bump()  # 0..255 height map
{
	return 255;
}
)";

// The program's share: the dialog opens with the last script.
struct TextureScriptText {
    ProceduralTexture options = {.script = sampleScript};
};

std::string ListOfFunctions() {
    std::string list = "sin, cos, tan, asin, acos, atan, PI\n";
    for (const std::string_view signature : FormulaSignatures()) {
        list += signature;
        list += '\n';
    }
    return list;
}

DialogFlow AskForTextureScript(EditorProgram& program, int id) {
    ProceduralTexture options = program.shares.Get<TextureScriptText>().options;
    Field script = TextBoxField("", options.script).Monospaced().Lines(20).Letters(70);
    script.control.typesTab = true;
    Form form = {
        .title = "Procedural Texture",
        .rows = {ChoiceField("Texture Size:", options.size, {"512", "1024", "2048", "4096"})
                     .Values({512, 1024, 2048, 4096}),
                 std::move(script),
                 InfoBoxField("Functions:", ListOfFunctions).Monospaced().Lines(6)},
        .buttons = {"Sure, Create the Texture and Mapping"},
        .accepts = [&](int) {
            program.shares.Get<TextureScriptText>().options = options;
            const std::string fault = FaultOfTextureScript(options.script);
            if (!fault.empty()) {
                ShowMessageText(program, fault);
            }
            return fault.empty();
        }};
    if (co_await Ask(form)) {
        RunEdit(program, id, [options](Edit& edit) { return ApplyTextureScript(edit, options); });
    }
}

void CreateProceduralTexture(EditorProgram& program, const CommandCall& call) {
    AskForTextureScript(program, call.id);
}

constexpr unsigned oneObject = Needs::Object | Needs::SingleSelection;

constexpr Command rows[] = {
    {15882, "from Color", oneObject, Selects<SelectFromColour<false, false>>, 0},
    {15883, "from Color with Same Normals", oneObject, Selects<SelectFromColour<false, false>>, 1},
    {16028, "from Color (partial)", oneObject, Selects<SelectFromColour<false, true>>, 0},
    {16029, "from Color with Same Normals (partial)", oneObject,
     Selects<SelectFromColour<false, true>>, 1},
    {16026, "from Color", oneObject, Selects<SelectFromColour<true, false>>, 0},
    {16027, "from Color with Same Normals", oneObject, Selects<SelectFromColour<true, false>>, 1},
    {16030, "from Color (partial)", oneObject, Selects<SelectFromColour<true, true>>, 0},
    {16031, "from Color with Same Normals (partial)", oneObject,
     Selects<SelectFromColour<true, true>>, 1},
    {16576, "Intensity 0.1", oneObject, Selects<SelectDarkPoints>, 10},
    {16577, "Intensity 0.25", oneObject, Selects<SelectDarkPoints>, 25},
    {16578, "Intensity 0.4", oneObject, Selects<SelectDarkPoints>, 40},
    {16579, "Intensity 0.55", oneObject, Selects<SelectDarkPoints>, 55},

    {16568, "Shape the Texture from Basic Colors x1", oneObject | Needs::NoModule, Shape, 0,
     "shape the texture"},
    {16569, "Shape the Texture from Basic Colors x2", oneObject | Needs::NoModule, Shape, 1,
     "shape the texture"},
    {16570, "Shape the Texture from Basic Colors x3", oneObject | Needs::NoModule, Shape, 2,
     "shape the texture"},
    {57130, "Tesselate Bump", Needs::Object | Needs::NoModule, AskForRelief, 0, "tesselate bump"},
    {16410, "Create Procedural Texture Mapping", Needs::Object, CreateProceduralTexture},
    {16037, "Correct Compose Texture for Reduce", oneObject | Needs::Textures,
     RepairComposedTexture},
};

} // namespace

std::span<const Command> TextureColourCommands() {
    return rows;
}
