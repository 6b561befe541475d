// "Clouds" of the popup "Create", with its dialog.

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/fixed_messages.h"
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
    std::optional<CloudOptions> shown; // that the preview has, and the scene will get
    RgbaPicture preview = {edited.width, edited.height, {}};
    for (int i = 0; i < edited.width * edited.height; i++) {
        preview.pixels.insert(preview.pixels.end(), {0, 0, 0, 255});
    }
    const auto generate = [&] { preview = PictureOf(*(shown = edited)); };
    const auto regenerate = [&] {
        if (shown) {
            generate();
        }
    };
    const auto applyFrame = [&] {
        if (shown) {
            shown->low = edited.low;
            shown->high = edited.high;
            shown->isFramed = edited.isFramed;
            preview = PictureOf(*shown);
        }
    };
    const auto applyBand = [&] {
        applyFrame();
        if (!shown) {
            ShowMessageText(program, cannotApplyMessage);
        }
    };
    const auto drawSeed = [&] {
        edited.seed = NextRandom(CurrentEdit(program).bench.random);
        regenerate();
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
                                CheckField("Repeatable", edited.isRepeatable).OnChange(regenerate),
                                CheckField("Frame Min/Max", edited.isFramed).OnChange(applyFrame)}),
                           PictureField(preview).Lines(12).Letters(32)}),
                 FieldRow({ButtonField("Generate 2D Clouds", generate),
                           ButtonField("Apply 2D Plage Min-Max", applyBand)})}};
    if (!co_await Ask(form)) {
        co_return;
    }
    program.shares.Get<CloudSeed>().cloudSeed = edited.seed;
    if (shown) {
        RunEdit(program, id, [&program, clouds = *shown](Edit& edit) {
            CurrentEditor(program).camera.cameraFocusOffset = {};
            return CreateClouds(edit, clouds, GetPrimitivePlacementPoint(edit));
        });
    }
}

void Clouds(EditorProgram& program, const CommandCall& call) {
    AskForClouds(program, call.id);
}

constexpr Command rows[] = {{678, "Clouds", Needs::NoModule | Does::ChangeObjects, Clouds}};

} // namespace

std::span<const Command> CloudCommands() {
    return rows;
}
