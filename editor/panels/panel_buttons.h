#pragma once

// What the buttons, switches and sliders of the item tables do. One appears in its panel when it
// has a row here and, if that names a command, when the command has one. A section or a panel in
// which none appears is left out.

#include <span>

struct EditorProgram;

struct PanelAction {
    // A latch or slider that is read in each frame.
    constexpr PanelAction() = default;
    constexpr PanelAction(int command) : command(command) {}
    constexpr PanelAction(void (*handler)(EditorProgram&, int level)) : handler(handler) {}

    int command = -1; // that is posted
    void (*handler)(EditorProgram&, int level) = nullptr;
};

constexpr int allParts = -1;

struct PanelButton {
    int id;
    int part; // as in PanelButtonCode, or allParts: then the handler's level is the clicked part
    PanelAction action = {};
    int level = 0; // buttons that differ in a number share their handler
};

std::span<const PanelButton> AnimationScriptOptionsButtons();
std::span<const PanelButton> OptionsViewerButtons();
std::span<const PanelButton> CreateObjectsButtons();
std::span<const PanelButton> ModesButtons();
std::span<const PanelButton> ObjectFunctionsButtons();
std::span<const PanelButton> MapperPaintingButtons();
std::span<const PanelButton> EventsAnimationsAttribsButtons();
std::span<const PanelButton> BonesEditButtons(); // with the next ones
std::span<const PanelButton> BoneKeysButtons();
std::span<const PanelButton> BonesAndPropsButtons();
std::span<const PanelButton> AnimationButtons();
std::span<const PanelButton> MetaballsButtons();

// ---- In each frame: items show the state of the editor, and latches and sliders set it.

void SyncModesPanel(EditorProgram& program);
void SyncPaintingPanel(EditorProgram& program);
void SyncVisibilityButtons(EditorProgram& program);
void SyncScriptSlotButtons(EditorProgram& program);
void DrawOptionsViewerPanel(EditorProgram& program);
void SyncAttributesPanel(EditorProgram& program);
void SyncBonesPanels(EditorProgram& program);
void SyncAnimationPanel(EditorProgram& program);
void SyncMetaballsPanel(EditorProgram& program);

// After a bank object was chosen: clicks begin or cease to place the replicate. Tells the user
// when the selection or the panel "Modes" stands in the way.
void TogglePoseReplicates(EditorProgram& program);
