// "Clouds" of the popup "Create", with its dialog.

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/creation.h"
#include "engine/shapes/clouds.h"
#include "platform/basics/random.h"
#include "platform/ui/rgba_picture.h"

namespace {

// The program's share: the dialog opens with the numbers that it had.
struct CloudSeed {
    int cloudSeed = CloudOptions().seed;
};

RgbaPicture PictureOf(const CloudOptions& clouds) {
    RgbaPicture picture = {clouds.width, clouds.height, {}};
    for (const uint8_t height : CloudHeights(clouds)) {
        picture.pixels.insert(picture.pixels.end(), {height, height, height, 255});
    }
    return picture;
}

DialogFlow AskForClouds(EditorProgram& program, int id) {
    CloudOptions edited = {.seed = program.shares.Get<CloudSeed>().cloudSeed};
    CloudOptions shown = edited; // that the preview has, and the scene will get
    RgbaPicture preview = PictureOf(shown);
    const auto generate = [&] { preview = PictureOf(shown = edited); };
    const auto applyFrame = [&] {
        shown.low = edited.low;
        shown.high = edited.high;
        shown.isFramed = edited.isFramed;
        preview = PictureOf(shown);
    };
    const auto drawSeed = [&] {
        edited.seed = NextRandom(CurrentEdit(program).bench.random);
        generate();
    };
    Form form = {
        .title = "Generate Clouds",
        .rows = {FieldRow({FieldColumn(
                               {WholeField("W:", edited.width).Range(2, maximumCloudSide),
                                WholeField("H:", edited.height).Range(2, maximumCloudSide),
                                WholeField("Min:", edited.low).Range(0, 255),
                                WholeField("Max:", edited.high).Range(0, 255),
                                WholeField("Seed:", edited.seed).Range(0, randomMaximum),
                                ButtonField("666", drawSeed),
                                CheckField("Repeatable", edited.isRepeatable).OnChange(generate),
                                CheckField("Frame Min/Max", edited.isFramed).OnChange(applyFrame)}),
                           PictureField(preview).Lines(12).Letters(32)}),
                 FieldRow({ButtonField("Generate 2D Clouds", generate),
                           ButtonField("Apply 2D Plage Min-Max", applyFrame)})}};
    if (co_await Ask(form)) {
        program.shares.Get<CloudSeed>().cloudSeed = edited.seed;
        RunEdit(program, id, [shown](Edit& edit) {
            return CreateClouds(edit, shown, GetPrimitivePlacementPoint(edit));
        });
        CurrentEditor(program).camera.cameraFocusOffset = {};
    }
}

void Clouds(EditorProgram& program, const CommandCall& call) {
    AskForClouds(program, call.id);
}

constexpr Command rows[] = {{678, "Clouds", Needs::Nothing, Clouds}};

} // namespace

std::span<const Command> CloudCommands() {
    return rows;
}
