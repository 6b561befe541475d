#include "editor/dialogs/baking_dialogs.h"

#include <algorithm>

#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/projects/scene_baking.h"
#include "editor/state/command_ids.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/placement_repair.h"
#include "engine/edit/core/targets.h"
#include "engine/render/lightmap_atlas.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"
#include "platform/system/machine.h"
#include "platform/ui/application.h"

namespace {

constexpr int progressMilliseconds = 40;

struct BakingView {
    EditorProgram& program;
    Form form = {};
    std::array<float, 3> bars = {};
    std::string status = "...";
    bool wasStarted = false; // once for each opening
    double startSeconds = 0;
    Timer timer = {};
};

void ShowBars(BakingView& view, float progress) {
    for (int i = 0; i < std::ssize(view.bars); i++) {
        view.bars[i] = PhaseProgress(progress, static_cast<PrecalcPhase>(i));
    }
    RefreshForm(view.form);
}

void EndBaking(BakingView& view, bool isCancelled) {
    view.timer = {};
    view.wasStarted = !isCancelled;
    if (isCancelled) {
        view.status = "Aborted.";
        ShowBars(view, 0);
        return;
    }
    view.status = "Processing shadow maps...";
    ShowBars(view, 1);
    KeepWindowsAlive();
    const int sizeBefore = CurrentScene(view.program).lightmapSize;
    PlaceBakedLight(view.program);
    const std::string smaller =
        TellSmallerLightmaps(CurrentScene(view.program).lightmapSize, sizeBefore);
    view.status = Joined("Correct processing !\n", smaller.empty() ? "" : smaller + "\n",
                         "Time spent: ", FormatFixed(ClockSeconds() - view.startSeconds, 3), "s");
    ShowBars(view, 1);
}

void Calculate(BakingView& view, int object) {
    EditorProgram& program = view.program;
    if (view.wasStarted || !program.workerDone) {
        return;
    }
    if (object < 0) {
        RunEdit(program, CommandId::Delete,
                [](Edit& edit) { return DeleteEmptyObjects(edit.scene) ? Done() : Cancelled(); });
    }
    view.wasStarted = true;
    view.startSeconds = ClockSeconds();
    view.status = "Processing...";
    view.timer =
        Timer(progressMilliseconds, [&view] { ShowBars(view, BakingProgress(view.program)); });
    StartBakingLight(program, object, [&view](bool isCancelled) { EndBaking(view, isCancelled); });
}

std::vector<Field> BakingFields(BakingView& view, int object) {
    return {ProgressField(view.bars[0]), ProgressField(view.bars[1]), ProgressField(view.bars[2]),
            InfoBoxField("", [&view] { return view.status; }).Lines(3).Letters(50),
            ButtonField("Calculate", [&view, object] { Calculate(view, object); }).When([&view] {
                return !view.wasStarted;
            })};
}

// ---- Lightmaps

constexpr int shownSide = 338;

std::vector<int> PagesOf(const LightmapAtlas& atlas) {
    std::vector<int> pages;
    for (int page = 0; page < std::ssize(atlas.pageCells); page++) {
        if (!atlas.pageCells[page].empty()) {
            pages.push_back(page);
        }
    }
    return pages;
}

// Tiles stand in the scene in the order of the atlas.
RgbaPicture PictureOfPage(EditorProgram& program, int page) {
    const LightmapAtlas& atlas = program.device.lightmapAtlas;
    const ProjectLightmaps& lightmaps = *CurrentScene(program).lightmaps;
    RgbaPicture picture = {lightmapPageSize, lightmapPageSize, {}};
    for (int i = 0; i < lightmapPageSize * lightmapPageSize; i++) {
        picture.pixels.insert(picture.pixels.end(), {0, 0, 0, 255});
    }
    const int count = static_cast<int>(std::min(atlas.tiles.size(), lightmaps.tiles.size()));
    for (int i = 0; i < count; i++) {
        const StoredLightmap& stored = lightmaps.tiles[i];
        const int side = stored.cells * lightmaps.tileSize / 4;
        if (atlas.tiles[i].page != page || stored.pixels.size() < size_t{3} * side * side) {
            continue;
        }
        const GpuRect area = LightmapTileArea(atlas, atlas.tiles[i]);
        for (int y = 0; y < std::min(side, lightmapPageSize - area.y); y++) {
            for (int x = 0; x < std::min(side, lightmapPageSize - area.x); x++) {
                std::copy_n(
                    &stored.pixels[3 * (size_t{1} * y * side + x)], 3,
                    &picture
                         .pixels[4 * (size_t{1} * (area.y + y) * lightmapPageSize + area.x + x)]);
            }
        }
    }
    return picture;
}

} // namespace

DialogFlow LightingShadowsDialog(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    BakingView view = {program};
    int method = scene.shadersMethod[0];
    std::vector<Field> rows = BakingFields(view, -1);
    rows.insert(rows.begin(), LabelField("BSP lights"));
    rows.insert(rows.begin() + 2, LabelField("Lightmaps"));
    rows.insert(rows.begin() + 4, LabelField("Shadowing"));
    rows.push_back(ChoiceField("Options", method,
                               {"Edges Stencil", "Shadow Mapping", "Full Shadow Mapping",
                                "Soft Shadow Mapping"})
                       .When([&program] { return program.workerDone; })
                       .OnChange([&] {
                           SetShadersMethod(scene, method);
                           RequestFrame(program);
                       }));
    view.form = {.title = "Lighting and Shadows",
                 .rows = std::move(rows),
                 .buttons = {"Close"},
                 .forget = "",
                 .accepts =
                     [&program](int) {
                         CancelBakingLight(program);
                         return !IsBakingLight(program);
                     },
                 .escapeAccepts = true};
    co_await Ask(view.form);
    ShowBakedLight(program);
}

DialogFlow SingleObjectLightingDialog(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!scene.superRender || !current || current->added ||
        !IsLitWorldObject(scene, current->index)) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    BakingView view = {program};
    view.form = {.title = "Lighting and Shadows for Single Object",
                 .rows = BakingFields(view, current->index),
                 .buttons = {"Close"},
                 .forget = "",
                 .accepts = [&program](int) { return !IsBakingLight(program); },
                 .escapeAccepts = true};
    co_await Ask(view.form);
    RequestFrame(program);
}

DialogFlow LightmapsDialog(EditorProgram& program) {
    const std::vector<int> pages = PagesOf(program.device.lightmapAtlas);
    int chosen = pages.empty() ? -1 : 0;
    RgbaPicture picture;
    const auto show = [&] {
        picture = chosen >= 0 ? PictureOfPage(program, pages[chosen]) : RgbaPicture();
    };
    show();
    const auto items = [&] {
        std::vector<ListItem> texts;
        for (int i = 0; i < std::ssize(pages); i++) {
            texts.push_back({Joined("Lightmap n°", i)});
        }
        return texts;
    };
    Form form = {.title = "Lightmaps",
                 .rows = {FieldRow(
                     {ListField("", chosen, items).Lines(18).Letters(18).Focused().OnChange(show),
                      PictureField(picture).Lines(18).Letters(shownSide / 7)})},
                 .buttons = {"Exit"},
                 .forget = "",
                 .escapeAccepts = true};
    co_await Ask(form);
}
