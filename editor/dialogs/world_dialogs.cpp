#include "editor/dialogs/world_dialogs.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "editor/dialog_kit/form.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/chosen_texture.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/worlds/grass.h"
#include "engine/edit/worlds/ground_squares.h"
#include "engine/edit/worlds/landscapes.h"
#include "engine/edit/worlds/object_generators.h"
#include "engine/edit/worlds/replaced_plants.h"
#include "engine/image/texture_slots.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/vegetation_object.h"
#include "platform/basics/joined_text.h"

namespace {

constexpr int largestNumber = 100000, largestPercent = 10000;

// A program's share.
struct GeneratorValues {
    GrassOptions grass;
    ScatterBankOptions copies;
    FurOptions fur;
    LandscapeTextures landscape;
};

GeneratorValues& ValuesOf(EditorProgram& program) {
    return program.shares.Get<GeneratorValues>();
}

LastGenerators& LastOf(EditorProgram& program) {
    return CurrentEdit(program).bench.shares.Get<LastGenerators>();
}

// Both copies of a bank's object and strands of fur have two percentages, for the journal's line.
Field PercentFields(const char* caption, std::array<int, 2>& percent) {
    return FieldRow(caption, {WholeField("", percent[0]).Range(1, largestPercent),
                              WholeField("", percent[1]).Range(1, largestPercent)});
}

template <class Options>
void Generate(EditorProgram& program, int id, Outcome (*generate)(Edit&, const Options&),
              const Options& options) {
    RunEdit(program, id, [=](Edit& edit) { return generate(edit, options); });
}

Field TextureField(const char* caption, int& texture) {
    return WholeField(caption, texture).Range(0, textureSlotCount - 1);
}

} // namespace

// ---- Copies

DialogFlow FractalDialog(EditorProgram& program, int id, int bank) {
    FractalOptions options = LastOf(program).fractal;
    options.bank = bank;
    options.isWide = false;
    Form form = {
        .title = "Fractal generation parameters",
        .rows = {WholeField("Spaces (% of object size)", options.percent).Range(1, largestPercent),
                 WholeField("Depth (integer)", options.depth).Range(1, maximumSceneObjects),
                 WholeField("Numbers of duplicates (integer)", options.branches)
                     .Range(0, maximumSceneObjects),
                 WholeField("Random Seed (integer)", options.seed).Range(0, largestNumber),
                 CheckField("Radius", options.isWide)}};
    if (co_await Ask(form)) {
        LastOf(program).fractal = options;
        Generate(program, id, GenerateFractal, options);
    }
}

DialogFlow GridDialog(EditorProgram& program, int id, int bank) {
    constexpr int largestHalf = maximumSceneObjects / 2;
    ObjectGridOptions options = {.bank = bank};
    Form form = {
        .title = "Grid parameters",
        .rows = {FieldRow("Number of elements", {WholeField("X", options.x).Range(0, largestHalf),
                                                 WholeField("Y", options.y).Range(0, largestHalf),
                                                 WholeField("Z", options.z).Range(0, largestHalf)}),
                 WholeField("Spaces (% of object size)", options.percent)
                     .Range(-largestPercent, largestPercent)}};
    if (co_await Ask(form)) {
        Generate(program, id, GenerateGrid, options);
    }
}

DialogFlow PopulatedDialog(EditorProgram& program, int id, int bank) {
    PopulatedOptions options = LastOf(program).populated;
    options.bank = bank;
    Form form = {
        .title = "Populated generation parameters",
        .rows = {WholeField("Scales (% of object size)", options.scale).Range(0, largestPercent),
                 WholeField("Numbers of objects (integer)", options.count)
                     .Range(1, maximumPopulatedCount),
                 WholeField("Density (% integer)", options.density).Range(1, 100),
                 WholeField("Random Seed (integer)", options.seed).Range(0, largestNumber)}};
    if (co_await Ask(form)) {
        LastOf(program).populated = options;
        Generate(program, id, GeneratePopulated, options);
    }
}

DialogFlow ShapedDialog(EditorProgram& program, int id, int bank) {
    ShapedOptions options = {.bank = bank};
    Form form = {
        .title = "Shaped parameters",
        .rows = {
            WholeField("Spaces (% of object size)", options.percent).Range(-99, largestPercent),
            FieldRow({CheckField("[X]", Equal(options.orientation, 1)),
                      CheckField("[Y]", Equal(options.orientation, 2)),
                      CheckField("[Z]", Equal(options.orientation, 3))})}};
    if (co_await Ask(form)) {
        Generate(program, id, GenerateShaped, options);
    }
}

// ---- What covers a ground

DialogFlow GrassDialog(EditorProgram& program, int id) {
    GrassOptions options = ValuesOf(program).grass;
    // One of the two sides stays on.
    const auto keepX = [&] { options.sideZ |= !options.sideX; };
    const auto keepZ = [&] { options.sideX |= !options.sideZ; };
    Form form = {
        .title = "Mass Impostors Generator",
        .rows = {TextureField("Texture :", options.texture),
                 WholeField("Force :", options.force).Range(0, largestNumber),
                 FieldRow("Size percent :",
                          {WholeField("", options.widthPercent).Range(1, largestPercent),
                           WholeField("", options.heightPercent).Range(1, largestPercent)}),
                 WholeField("Density :", options.density).Range(1, largestNumber),
                 WholeField("Partionning :", options.partition).Range(0, maximumSquareDepth),
                 FieldGroup("Generate", {CheckField("Under", options.isThinUnderObjects),
                                         CheckField("On side X", options.sideX).OnChange(keepX),
                                         CheckField("On side Z", options.sideZ).OnChange(keepZ)})},
        .buttons = {"Gen"}};
    if (co_await Ask(form)) {
        ValuesOf(program).grass = options;
        Generate(program, id, GenerateGrassBlades, options);
    }
}

DialogFlow ScatterDialog(EditorProgram& program, int id, int bank, CopyStance stance) {
    ScatterBankOptions options = ValuesOf(program).copies;
    options.bank = bank;
    options.stance = stance;
    const bool isMerged = stance != CopyStance::Instances;
    Form form = {
        .title = "Mass Impostors Generator",
        .rows = {WholeField("Force :", options.force).Range(0, largestNumber),
                 PercentFields("Size percent :", options.sizePercent),
                 WholeField("Density :", options.density).Range(1, largestNumber),
                 WholeField("Partionning :", options.partition)
                     .Range(0, maximumSquareDepth)
                     .When([=] { return isMerged; }),
                 FieldGroup("Generate", {CheckField("Under", options.isThinUnderObjects),
                                         CheckField("Ground Base", options.standsOnBase)})},
        .buttons = {"Gen"}};
    if (co_await Ask(form)) {
        ValuesOf(program).copies = options;
        Generate(program, id, ScatterBankObject, options);
    }
}

DialogFlow OrientedFurDialog(EditorProgram& program, int id) {
    FurOptions options = ValuesOf(program).fur;
    const EditorCamera& camera = CurrentEditor(program).camera;
    options.direction = camera.cameraTarget - camera.cameraEye;
    if (!(Vec3Normalize(options.direction) > 0)) {
        options.direction = FurOptions().direction;
    }
    for (float* part : {&options.direction.x, &options.direction.y, &options.direction.z}) {
        *part = std::round(*part * 1e4f) / 1e4f; // as lines have it
    }
    options.texture = std::max(ChosenTexture(program), 0);
    Form form = {
        .title = "Oriented Fur Object",
        .rows = {VectorField("Orientation Vector", options.direction),
                 TextureField("Texture:", options.texture),
                 PercentFields("Percent:", options.percent),
                 FieldRow("Size:", {WholeField("", options.size[0]).Range(1, largestPercent),
                                    WholeField("", options.size[1]).Range(0, largestPercent)}),
                 WholeField("Density:", options.density).Range(1, largestNumber),
                 CheckField("4 axes", options.hasFourAxes)},
        .buttons = {"Generate"}};
    if (co_await Ask(form)) {
        ValuesOf(program).fur = options;
        ChosenTexture(program) = options.texture;
        Generate(program, id, GenerateOrientedFur, options);
    }
}

// ---- Plants

namespace {

// The dialog shows parts of a unit as whole numbers.
BoundNumber PartsOf(float& value, float parts) {
    return {[&value, parts] { return std::round(value * parts); },
            [&value, parts](double number) { value = static_cast<float>(number) / parts; }};
}

Field LevelTextures(const char* caption, std::array<int, 5>& textures) {
    std::vector<Field> fields;
    for (int& texture : textures) {
        fields.push_back(TextureField("", texture));
    }
    return FieldRow(caption, std::move(fields));
}

} // namespace

DialogFlow PlantDialog(EditorProgram& program, int id) {
    constexpr int usualLevels = 4, mostSides = 64, mostDegrees = 360;
    const SceneRecord& scene = CurrentScene(program);
    VegetalParams params;
    if (!scene.vegetals.empty()) {
        params = scene.vegetals.back().displayed->params;
        params.depth = std::min(params.depth, usualLevels);
        params.leafLevel = std::min(params.leafLevel, usualLevels);
    }
    const auto parts = [](const char* caption, float& value, float count) {
        return WholeField(caption, PartsOf(value, count)).Range(0, largestPercent);
    };
    Form form = {
        .title = "Something Green",
        .rows = {FieldRow({FieldColumn({WholeField("Depth:", params.depth).Range(0, usualLevels),
                                        parts("Height:", params.height, 100),
                                        parts("Scale:", params.scale, 100),
                                        parts("Strength:", params.strength, 100),
                                        parts("Leaf:", params.leaf, 100),
                                        parts("Size Leaf:", params.sizeLeaf, 100)}),
                           FieldColumn(
                               {WholeField("Lod:", params.lod).Range(3, mostSides),
                                WholeField("Distort:", params.distort).Range(0, mostDegrees),
                                parts("Noding:", params.noding, 100),
                                parts("Size:", params.size, 10),
                                WholeField("Leaf Level:", params.leafLevel).Range(0, usualLevels),
                                parts("Twirl:", params.twirl, 10)})}),
                 LevelTextures("Tex:", params.textures),
                 LevelTextures("Bump:", params.bumpTextures)},
        .buttons = {"Generate"}};
    if (co_await Ask(form)) {
        Generate(program, id, AddPlant, params);
    }
}

// ---- Landscapes

namespace {

DialogFlow LoadHeights(EditorProgram& program, ImageBuffer& heights) {
    if (std::optional<ImageBuffer> loaded = co_await AskForHeights(program)) {
        heights = std::move(*loaded);
    }
}

} // namespace

DialogFlow LandscapeDialog(EditorProgram& program, int id) {
    LandscapeTextures options = ValuesOf(program).landscape;
    ImageBuffer heights;
    const auto load = [&] { LoadHeights(program, heights); };
    const auto sizeText = [&] {
        return heights.pixels.empty() ? std::string()
                                      : Joined("w:", heights.width, " h:", heights.height);
    };
    const auto areChosen = [&] { return !options.areGenerated; };
    Form form = {.title = "Parameters LandScape Generator",
                 .rows = {TextureField("Ground:", options.textures[0]).When(areChosen),
                          TextureField("Grass:", options.textures[1]).When(areChosen),
                          TextureField("Rocks:", options.textures[2]).When(areChosen),
                          CheckField("Gen Texture", options.areGenerated),
                          FieldRow({ButtonField("Load a map for landscape gen", load),
                                    InfoField("", sizeText)})}};
    if (co_await Ask(form)) {
        ValuesOf(program).landscape = options;
        RunEdit(program, id, [heights = std::move(heights), options](Edit& edit) {
            return GenerateLandscape(edit, heights, options);
        });
    }
}
