// The panel "Mapper/Painting".

#include <algorithm>

#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "engine/modeller/deforming/brush_sculpting.h"

namespace {

constexpr int symmetryRow = 33, fadeRow = 36, slideFadeRow = 41;

struct BrushSlider {
    int id;
    int SculptBrushState::*value;
};
constexpr BrushSlider brushSliders[] = {{38, &SculptBrushState::fadeFrames},
                                        {40, &SculptBrushState::slideFadeFrames},
                                        {44, &SculptBrushState::twistScale}};

struct BrushLatch {
    int id;
    bool SculptBrushState::*isOn;
    bool excludesOthers = false; // of those that have this, too
};
constexpr BrushLatch brushLatches[] = {
    {32, &SculptBrushState::noNewFaces},      {34, &SculptBrushState::joinedFaces},
    {57, &SculptBrushState::withoutEdges},    {59, &SculptBrushState::collapse},
    {53, &SculptBrushState::averageNormal},   {54, &SculptBrushState::careBounds},
    {56, &SculptBrushState::forms},           {58, &SculptBrushState::useReplicate},
    {35, &SculptBrushState::slideMode, true}, {42, &SculptBrushState::twist, true},
    {55, &SculptBrushState::thickness, true}};

PanelItem& Item(EditorProgram& program, int id) {
    return ItemOf(program, paintingTitle, id);
}

void StepForce(EditorProgram& program, int part) {
    constexpr float step = 0.01f, most = 0.2f;
    float& force = program.shares.Get<SculptBrushState>().force;
    force = std::clamp(force + (part == 1 ? step : -step), -most, most);
}

void StepSize(EditorProgram& program, int part) {
    constexpr float step = 0.025f, least = 0.05f;
    float& size = program.shares.Get<SculptBrushState>().size;
    size = std::clamp(size + (part == 1 ? step : -step), least, 1.0f);
}

void StepAngle(EditorProgram& program, int part) {
    program.shares.Get<SculptBrushState>().angle += part == 1 ? 16.0f : -16.0f;
}

void StepSlide(EditorProgram& program, int part) {
    constexpr float step = 0.01f, most = 0.2f;
    float& slide = program.shares.Get<SculptBrushState>().slide;
    slide = std::clamp(slide + (part == 1 ? step : -step), 0.0f, most);
}

// One that was latched releases those that it excludes.
void SyncLatches(EditorProgram& program, SculptBrushState& brush) {
    for (const BrushLatch& latch : brushLatches) {
        const bool isNew = !(brush.*latch.isOn) && IsLatched(Item(program, latch.id), 0);
        for (const BrushLatch& other : brushLatches) {
            if (isNew && latch.excludesOthers && other.excludesOthers && other.id != latch.id) {
                SetButtonPressed(Item(program, other.id), 0, brush.*other.isOn = false);
            }
        }
        brush.*latch.isOn = IsLatched(Item(program, latch.id), 0);
    }
}

} // namespace

std::span<const PanelButton> MapperPaintingButtons() {
    static constexpr PanelButton buttons[] = {
        {46, allParts, StepForce},
        {47, allParts, StepSize},
        {45, allParts, StepAngle},
        {48, allParts, StepSlide},
        {symmetryRow, allParts},
        {fadeRow, allParts},
        {slideFadeRow, allParts},
        {38, 0},
        {40, 0},
        {44, 0},
        {32, 0},
        {34, 0},
        {57, 0},
        {59, 0},
        {53, 0},
        {54, 0},
        {35, 0},
        {42, 0},
        {55, 0},
        {56, 0},
        {58, 0},
    };
    return buttons;
}

void SyncPaintingPanel(EditorProgram& program) {
    SculptBrushState& brush = program.shares.Get<SculptBrushState>();
    SyncRadioRow(Item(program, symmetryRow), brush.symmetry);
    SyncRadioRow(Item(program, fadeRow), brush.fadeMode);
    SyncRadioRow(Item(program, slideFadeRow), brush.slideFadeMode);
    SyncLatches(program, brush);
    for (const BrushSlider& slider : brushSliders) {
        brush.*slider.value = Item(program, slider.id).value;
    }
}
