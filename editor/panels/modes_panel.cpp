// The panel "Modes".

#include <utility>

#include "editor/history/run_edit.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "editor/state/impostor_modes.h"
#include "engine/edit/banks/replicate_patches.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/flattening.h"
#include "engine/edit/meshes/replicate_edits.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/math/axes.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int visibilityRow = 1, continuousSwitch = 2, textureModeRow = 4, textureSlider = 5,
              replicateModeRow = 6, cutRow = 7, formRow = 8, patchRow = 9, pigneRow = 12,
              segmentLatch = 26;

struct ModeLatch {
    ImpostorMode mode;
    int row, part;
};
// They exclude each other.
constexpr ModeLatch modeLatches[] = {
    {ImpostorMode::SpongeTexture, textureModeRow, 1},
    {ImpostorMode::FlatTexture, textureModeRow, 2},
    {ImpostorMode::Inflate, textureModeRow, 3},
    {ImpostorMode::Replicates, replicateModeRow, 1},
    {ImpostorMode::SillyImpostors, replicateModeRow, 3},
    {ImpostorMode::NoAddedWarp, replicateModeRow, 2},
};

PanelItem& Item(EditorProgram& program, int id) {
    return ItemOf(program, modesTitle, id);
}

// Moving the slider chooses a texture as a click in the strip does.
void SyncImpostorTexture(EditorProgram& program, ImpostorModes& modes) {
    const int slot = Item(program, textureSlider).value;
    if (std::exchange(modes.impostorTextureSlot, slot) != slot) {
        const bool isUsed = CurrentScene(program).textureSlots[slot].used;
        CurrentEditor(program).modes.currentTexture = isUsed ? slot : -1;
    }
}

// The program's share. A mode that needs a replicate waits here until there is one.
struct WantedMode {
    ImpostorMode mode = ImpostorMode::Replicates;
};

void SyncImpostorMode(EditorProgram& program, ImpostorMode& mode) {
    ImpostorMode& wanted = program.shares.Get<WantedMode>().mode;
    for (const ModeLatch& latch : modeLatches) {
        if (latch.mode != mode && IsLatched(Item(program, latch.row), latch.part)) {
            wanted = latch.mode;
        }
    }
    const bool waits =
        (wanted == ImpostorMode::Replicates || wanted == ImpostorMode::SillyImpostors) &&
        CurrentSession(program).workbench->banks->replicateObject == nullptr;
    mode = waits ? ImpostorMode::SpongeTexture : wanted;
    CurrentEditor(program).modes.placingMode = static_cast<int>(mode);
    for (const ModeLatch& latch : modeLatches) {
        SetButtonPressed(Item(program, latch.row), latch.part, latch.mode == mode);
    }
}

void SyncPatchRow(EditorProgram& program, ImpostorModes& modes) {
    PanelItem& row = Item(program, patchRow);
    const int before = modes.patchMode;
    SyncRadioRow(row, modes.patchMode);
    if (modes.impostorTextureMode != ImpostorMode::SillyImpostors) {
        if (modes.patchMode != 0 && before == 0) {
            ShowStatusText(program, "NEEDS SILLY IMPOSTORS");
        }
        LatchOnly(row, modes.patchMode = 0);
    }
}

// ---- Buttons

void SwitchContinuousFaces(EditorProgram& program, int) {
    CurrentEditor(program).modes.continuousFaceSelection =
        Item(program, continuousSwitch).value != 0;
}

void RunReplicateChange(EditorProgram& program, ReplicateChange change, const Vec3& turn = {}) {
    const ReplicateOptions options = {change, turn, !HeldKeysOf(Keys(program)).shift};
    RunEdit(program, CommandId::PanelStep,
            [options](Edit& edit) { return ChangeReplicate(edit, options); });
}

template <ReplicateChange change>
void Change(EditorProgram& program, int) {
    RunReplicateChange(program, change);
}

template <int degrees>
void Turn(EditorProgram& program, int part) {
    Vec3 turn;
    AxisValue(turn, part - 1) = degrees;
    RunReplicateChange(program, ReplicateChange::Turn, turn);
}

void ChangeToImpostor(EditorProgram& program, int) {
    RunEdit(program, CommandId::PanelStep, ChangeReplicateToImpostor);
}

void PatchRegions(EditorProgram& program, PatchOptions options) {
    options.onPoint = HeldKeysOf(Keys(program)).shift;
    options.cutMode = program.shares.Get<ImpostorModes>().cutMode;
    RunEdit(program, CommandId::PanelStep,
            [options](Edit& edit) { return PatchFaceRegions(edit, options); });
}

void PatchSelected(EditorProgram& program, int part) {
    PatchRegions(program, {.mirrors = part == 2});
}

void PatchTurned(EditorProgram& program, int part) {
    constexpr int spreads[] = {10, 25, 40};
    PatchRegions(program, {.mirrors = true, .spreadDegrees = spreads[part - 1]});
}

void FlattenCurrentObject(EditorProgram& program, int) {
    RunEdit(program, CommandId::PanelStep, [](Edit& edit) {
        return ChangeMeshes(edit, CurrentTarget(edit.scene), FlattenVertical);
    });
}

} // namespace

std::span<const PanelButton> ModesButtons() {
    static constexpr PanelButton buttons[] = {
        {visibilityRow, 1, CommandId::DrawEmptyObjects},
        {visibilityRow, 2, CommandId::DrawPlainObjects},
        {visibilityRow, 3, CommandId::DrawCullFaces},
        {continuousSwitch, 0, SwitchContinuousFaces},
        {textureModeRow, allParts},
        {textureSlider, 0},
        {replicateModeRow, allParts},
        {cutRow, allParts},
        {formRow, allParts},
        {patchRow, allParts},
        {pigneRow, allParts},
        {segmentLatch, 0},
        {10, 0, ChangeToImpostor},
        {14, 1, Change<ReplicateChange::Flatten>},
        {14, 2, Change<ReplicateChange::ShortFlatten>},
        {16, 1, Change<ReplicateChange::Lower>},
        {16, 2, Change<ReplicateChange::Raise>},
        {16, 3, Change<ReplicateChange::Negate>},
        {18, allParts, Turn<90>},
        {19, allParts, Turn<-90>},
        {21, 1, Change<ReplicateChange::FlipX>},
        {21, 2, Change<ReplicateChange::FlipZ>},
        {23, allParts, PatchSelected},
        {24, allParts, PatchTurned},
        {28, 0, FlattenCurrentObject},
    };
    return buttons;
}

void SyncVisibilityButtons(EditorProgram& program) {
    const ViewOptions& options = CurrentEditor(program).viewOptions;
    if (PanelItem* row =
            FindPanelItem(*FindPanelByTitle(Panels(program), modesTitle), visibilityRow)) {
        SetButtonPressed(*row, 1, options.drawEmptyObjects);
        SetButtonPressed(*row, 2, options.drawPlainObjects);
        SetButtonPressed(*row, 3, options.drawCullFaces);
    }
}

void SyncModesPanel(EditorProgram& program) {
    ImpostorModes& modes = program.shares.Get<ImpostorModes>();
    Item(program, continuousSwitch).value =
        CurrentEditor(program).modes.continuousFaceSelection ? 1 : 0;
    SyncImpostorTexture(program, modes);
    PanelItem& segment = Item(program, segmentLatch);
    if (IsLatched(segment, 0) && !CurrentEditor(program).modes.poseAddedMode) {
        SetButtonPressed(segment, 0, false);
    }
    if (IsLatched(segment, 0)) {
        modes.segmentPoseMode = 1;
    } else if (modes.segmentPoseMode == 1) {
        modes.segmentPoseMode = 0;
    }
    if (std::exchange(modes.pigneBosseUsed, false)) {
        LatchOnly(Item(program, pigneRow), modes.pigneBosseMode = 0);
    }
    SyncRadioRow(Item(program, pigneRow), modes.pigneBosseMode);
    SyncRadioRow(Item(program, cutRow), modes.cutMode);
    modes.spouzeFormMode = IsLatched(Item(program, formRow), 1);
    CurrentSession(program).workbench->shares.Get<PlacingSettings>().groupToSingle =
        IsLatched(Item(program, formRow), 2);
    SyncImpostorMode(program, modes.impostorTextureMode);
    SyncPatchRow(program, modes);
}

void TogglePoseReplicates(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    // The replicate may have come since the last frame, so the wanted mode counts.
    const ImpostorMode mode = program.shares.Get<WantedMode>().mode;
    if (scene.editTargetAdded || !CurrentObject(scene)) {
        ShowMessageText(program, "You must select a World Objects in order to *Pose* replicates.");
    } else if (mode == ImpostorMode::SpongeTexture || mode == ImpostorMode::FlatTexture) {
        ShowMessageText(program, "Actual settings *Pose* Texture Patches.");
    } else {
        bool& isOn = CurrentEditor(program).modes.poseAddedMode;
        isOn = !isOn;
    }
}
