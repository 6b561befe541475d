// The panel "Metaballs Generation".

#include <algorithm>

#include "editor/history/run_edit.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "editor/state/command_ids.h"
#include "editor/viewport/metaball_preview.h"
#include "engine/edit/shaping/metaball_balls.h"
#include "engine/runtime/volumes/metaball_field.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int divisionSlider = 6, valueSlider = 7, iterationSlider = 11;

void Run(EditorProgram& program, const Operation& operation) {
    RunEdit(program, CommandId::PanelStep, operation);
}

// The level is the sign; 0 deletes the tube.
void ChangeTube(EditorProgram& program, int sign) {
    Run(program, [sign](Edit& edit) { return ChangeMetaballTube(edit, sign); });
}

void Approximate(EditorProgram& program, int) {
    Run(program, ApproximateWithMetaballs);
}

void FitCells(EditorProgram& program, int part) {
    Run(program, [part](Edit& edit) { return FitMetaballCells(edit, part - 1); });
}

void FitValue(EditorProgram& program, int) {
    MetaballField field = {.centreOnMean = false, .envmap = false};
    FillMetaballField(field, CurrentScene(program),
                      CurrentEditor(program).shares.Get<MetaballOptions>().metaballIterations);
    CalculateMetaballs(field);
    Run(program, [&](Edit& edit) { return FitMetaballValue(edit, field.object); });
}

template <bool adding>
void ScaleBalls(EditorProgram& program, int part) {
    constexpr float factors[] = {2, 1.5f, 0.5f};
    Run(program,
        [factor = factors[part - 1]](Edit& edit) { return ScaleMetaballs(edit, adding, factor); });
}

} // namespace

std::span<const PanelButton> MetaballsButtons() {
    static constexpr PanelButton buttons[] = {
        {1, 1, 345},
        {1, 2, 459},
        {2, 1, ChangeTube, 1},
        {2, 2, ChangeTube, -1},
        {2, 3, ChangeTube, 0},
        {4, 0, 346},
        {divisionSlider, 0},
        {valueSlider, 0},
        {8, 0, Approximate},
        {9, allParts, FitCells},
        {10, 0, FitValue},
        {iterationSlider, 0},
        {12, allParts, ScaleBalls<true>},
        {13, allParts, ScaleBalls<false>},
    };
    return buttons;
}

void SyncMetaballsPanel(EditorProgram& program) {
    for (const int which : {0, 1}) {
        PanelItem& slider =
            ItemOf(program, metaballsTitle, which == 0 ? divisionSlider : valueSlider);
        if (std::exchange(slider.changed, false)) {
            RunEdit(program, CommandId::PanelStep,
                    [which, setting = slider.value](Edit& edit) {
                        edit.scene.metaballSettings[which] = setting;
                        return Done();
                    },
                    {.refusalAsTip = true, .replacesSamePress = true});
        }
        slider.value = CurrentScene(program).metaballSettings[which];
    }
    PanelItem& slider = ItemOf(program, metaballsTitle, iterationSlider);
    int& iterations = CurrentEditor(program).shares.Get<MetaballOptions>().metaballIterations;
    if (std::exchange(slider.changed, false)) {
        iterations = slider.value;
    }
    slider.value = iterations;
}
