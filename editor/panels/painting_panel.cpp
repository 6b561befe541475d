// The panel "Mapper/Painting".

#include <algorithm>

#include "editor/dialogs/painting_dialogs.h"
#include "editor/history/paint_strokes.h"
#include "editor/history/run_edit.h"
#include "editor/panels/mapping_window.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "editor/tools/alpha_lasso.h"
#include "engine/edit/remodelling/surface_edits.h"
#include "engine/edit/textures/painting_preparation.h"
#include "engine/modeller/deforming/brush_sculpting.h"
#include "engine/modeller/painting/paint_dabs.h"
#include "engine/modeller/painting/spray_colours.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int paintedMapSwitch = 3, alphaLassoLatch = 60;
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

template <int axis>
void Symetrize(EditorProgram& program, int) {
    RunEdit(program, CommandId::BrushStep, [](Edit& edit) { return SymetrizeObject(edit, axis); },
            {.refusalAsTip = true});
}

// ---- Painting

// The program's share.
struct AlphaLassoLatch {
    bool isShown = false;
};

// The program's share: a button that is held takes larger steps after a while.
struct SprayStepping {
    double lastSeconds = 0;
    int count = 0;
};

bool IsLargeStep(EditorProgram& program) {
    constexpr double pauseSeconds = 0.35;
    constexpr int smallSteps = 5;
    SprayStepping& stepping = program.shares.Get<SprayStepping>();
    const double now = program.input.seconds;
    stepping.count = now - stepping.lastSeconds < pauseSeconds ? stepping.count + 1 : 0;
    stepping.lastSeconds = now;
    return stepping.count >= smallSteps;
}

void StepSpraySize(EditorProgram& program, int part) {
    const int step = IsLargeStep(program) ? 4 : 1;
    int& size = program.shares.Get<SpraySettings>().spraySize;
    size = std::clamp(size + (part == 1 ? step : -step), smallestSpray, largestSpray);
}

void StepSprayOpacity(EditorProgram& program, int part) {
    const float step = IsLargeStep(program) ? 0.05f : 0.005f;
    float& opacity = program.shares.Get<SpraySettings>().sprayOpacity;
    opacity = std::clamp(opacity + (part == 1 ? step : -step), 0.0f, 1.0f);
}

void SmoothPaintedBumpMap(EditorProgram& program, int) {
    const int slot = program.shares.Get<SpraySettings>().lastPaintedBumpSlot;
    if (!IsTextureSlot(slot) || !BeginStroke(program)) {
        return;
    }
    const PaintedPicture picture = {slot, true};
    const PictureShape heights = *CurrentScene(program).bumpSlots[slot].picture;
    const PictureRect whole = {0, 0, heights.width, heights.height};
    if (ImageBuffer* pixels = EditPaintedPixels(program, picture, whole)) {
        SmoothHeightMap(*pixels);
        ShowPaintedRect(program, picture, whole);
    }
}

template <MapAction action>
void EditMap(EditorProgram& program, int) {
    RunMapAction(program, action);
}

// The holes would show on all objects that have no texture of their own.
void BeginAlphaLasso(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object || IsReadyForPainting(scene, MeshOf(scene, *object))) {
        ToggleAlphaLasso(program);
    } else {
        PaintingPreparationDialog(program, [&program] { ToggleAlphaLasso(program); });
    }
}

// A click of the latch switches the lasso, and commands switch it off.
void SyncAlphaLasso(EditorProgram& program) {
    PanelItem& latch = Item(program, alphaLassoLatch);
    const auto isOn = [&] { return CurrentEditor(program).modes.alphaPaintSelectState >= 0; };
    bool& wasShown = program.shares.Get<AlphaLassoLatch>().isShown;
    if (IsLatched(latch, 0) != wasShown) {
        (isOn() ? ToggleAlphaLasso : BeginAlphaLasso)(program);
    }
    SetButtonPressed(latch, 0, wasShown = isOn());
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
        {1, allParts, StepSpraySize},
        {2, allParts, StepSprayOpacity},
        {paintedMapSwitch, 0},
        {4, 0, SmoothPaintedBumpMap},
        {6, 1, EditMap<MapAction::ZoomIn>},
        {6, 2, EditMap<MapAction::ZoomOut>},
        {7, 1, EditMap<MapAction::Fit>},
        {7, 2, EditMap<MapAction::Plain>},
        {7, 3, EditMap<MapAction::Merge>},
        {8, 1, EditMap<MapAction::Store>},
        {8, 2, EditMap<MapAction::Read>},
        {9, 0, EditMap<MapAction::Planar>},
        {10, 0, EditMap<MapAction::Detach>},
        {12, 0, 40088},
        {13, 0, 40157},
        {14, 0, 40216},
        {15, 0, 40220},
        {16, 0, 40217},
        {17, 0, 40221},
        {18, 0, 249},
        {19, 0, 270},
        {20, 0, 276},
        {21, 0, 15115},
        {23, 1, 15500},
        {23, 2, 15501},
        {23, 3, 15502},
        {24, 1, 15510},
        {24, 2, 15511},
        {25, 1, 15520},
        {25, 2, 15521},
        {26, 1, 15550},
        {26, 2, 15551},
        {26, 3, 15552},
        {27, 1, 15553},
        {27, 2, 15555},
        {28, 1, 15561},
        {28, 2, 15562},
        {29, 1, 15556},
        {29, 2, 15557},
        {30, 0, 15620},
        {alphaLassoLatch, 0},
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
        {50, 0, Symetrize<0>},
        {51, 0, Symetrize<1>},
        {52, 0, Symetrize<2>},
    };
    return buttons;
}

void SyncPaintingPanel(EditorProgram& program) {
    program.shares.Get<SpraySettings>().paintOnBumpMap = Item(program, paintedMapSwitch).value != 0;
    SyncAlphaLasso(program);
    SculptBrushState& brush = program.shares.Get<SculptBrushState>();
    SyncRadioRow(Item(program, symmetryRow), brush.symmetry);
    SyncRadioRow(Item(program, fadeRow), brush.fadeMode);
    SyncRadioRow(Item(program, slideFadeRow), brush.slideFadeMode);
    SyncLatches(program, brush);
    for (const BrushSlider& slider : brushSliders) {
        brush.*slider.value = Item(program, slider.id).value;
    }
}
