#include "editor/shell/shortcuts.h"

#include <algorithm>
#include <utility>

#include "editor/code/script_editor.h"
#include "editor/code/shader_editor.h"
#include "editor/dialogs/lighting_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/panels/mapping_window.h"
#include "editor/panels/public_parameters.h"
#include "editor/panels/texture_strip.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/scene_tab_bar.h"
#include "editor/shell/bone_posing_keys.h"
#include "editor/shell/key_stepping.h"
#include "editor/shell/map_key_tools.h"
#include "editor/shell/screenshots.h"
#include "editor/shell/selection_keys.h"
#include "editor/shell/tool_keys.h"
#include "editor/shell/view_keys.h"
#include "editor/shell/window_layout.h"
#include "editor/state/active_modes.h"
#include "editor/tools/clipboard_keys.h"
#include "editor/tools/command_line.h"
#include "editor/tools/object_list.h"
#include "engine/edit/objects/bank_objects.h"
#include "engine/edit/objects/duplication.h"
#include "engine/modeller/painting/spray_colours.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"
#include "engine/session/game_run.h"

namespace {

// Exactly these modifiers are held; for anyButCtrl, whatever others are.
enum Modifiers : unsigned { alone = 0, shift = 1, ctrl = 2, anyButCtrl = 4 };

enum class Fires { Once, Repeating, OnRelease };

struct Shortcut {
    int key;
    unsigned modifiers;
    unsigned unless; // modes
    void (*run)(EditorProgram&, int value);
    int value = 0;
    Fires fires = Fires::Once;
    bool (*applies)(EditorProgram&) = nullptr; // a further condition
};

constexpr int F(int number) {
    return Key::F1 + number - 1;
}

// ---- What they do

template <void (*action)(EditorProgram&)>
void Just(EditorProgram& program, int) {
    action(program);
}

void DuplicateInPlace(EditorProgram& program) {
    RunEdit(program, CommandId::Duplicate, [](Edit& edit) {
        const bool isBesideSmallObject = CloseUpScale(edit.scene) < 1;
        return DuplicateSelection(edit, !isBesideSmallObject);
    });
}

// The modifiers belong to the shortcut: they choose no variant of the command.
void Post(EditorProgram& program, int id) {
    PostCommand(program, id, {});
}

// The right Shift key makes an object of the bank, the left one fills the bank.
void UseBank(EditorProgram& program, int bank) {
    const bool creates = HeldKeysOf(Keys(program)).rightShift;
    RunEdit(program, CommandId::AddObjectStep, [creates, bank](Edit& edit) {
        return creates ? CreateFromBank(edit, bank) : StoreIntoBank(edit, bank);
    });
}

// The program's share.
struct UndoKey {
    int framesSinceUndo = 0; // that have begun
};

void UndoByKey(EditorProgram& program, int) {
    program.shares.Get<UndoKey>() = {};
    Post(program, CommandId::Undo);
}

// Repeats that gathered while the last edit was taken back, or before that was seen, are dropped:
// the frame after the one that shows it begins when all of them have been heard.
void RepeatUndo(EditorProgram& program, int) {
    if (program.shares.Get<UndoKey>().framesSinceUndo > 1) {
        UndoByKey(program, 0);
    }
}

void CountFramesSinceUndo(EditorProgram& program) {
    if (std::ranges::find(program.postedCommands, static_cast<int>(CommandId::Undo),
                          &PostedCommand::id) == program.postedCommands.end()) {
        program.shares.Get<UndoKey>().framesSinceUndo++;
    }
}

void DeleteWithTextures(EditorProgram& program, int id) {
    PostCommand(program, id, {.shift = true});
}

// A tab's share: the editor that the game covers, which comes back when the key ends the game.
struct EditorToReopen {
    void (*toggle)(EditorProgram&) = nullptr;
};

void PlayOrEdit(EditorProgram& program) {
    EditorToReopen& hidden = CurrentEditor(program).shares.Get<EditorToReopen>();
    if (!InAnyMode(program, Mode::Game)) {
        hidden = {};
        if (InAnyMode(program, Mode::CodeEditor)) {
            hidden.toggle = CurrentEditor(program).modes.shaderEditorShown ? ToggleShaderEditor
                                                                           : ToggleScriptEditor;
            hidden.toggle(program);
        }
    }
    DoPlayGame(program);
    if (!InAnyMode(program, Mode::Game)) {
        const auto toggle = std::exchange(hidden, {}).toggle;
        if (toggle != nullptr && !InAnyMode(program, Mode::CodeEditor)) {
            toggle(program);
        }
    }
}

void TunePublicValues(EditorProgram& program, int showsGeneral) {
    TogglePublicParameters(program, showsGeneral != 0);
}

template <JointEdit edit>
void Pose(EditorProgram& program, int) {
    PoseJoint(program, edit);
}

void Merge(EditorProgram& program) {
    constexpr int mergeAdded = 15669;
    Post(program, CurrentScene(program).editTargetAdded ? mergeAdded : int{CommandId::Merge});
}

// What has bones has its factor here, and its attributes in the context menu.
void OpenProperties(EditorProgram& program, int) {
    constexpr int attributesCommand = 40055;
    const SceneRecord& scene = CurrentScene(program);
    if (scene.lightEditMode && scene.selectedLightIndex >= 0) {
        Post(program, CommandId::LightParameters);
    } else if (const std::optional<ObjectRef> object = CurrentObject(scene)) {
        const bool isFigure = !object->added && scene.worldSkeletons[object->index] != nullptr;
        if (isFigure && program.workerDone) {
            EnvMappingFactorDialog(program, attributesCommand);
        } else {
            Post(program, attributesCommand);
        }
    }
}

void ChangeSpraySize(EditorProgram& program, int texels) {
    int& size = program.shares.Get<SpraySettings>().spraySize;
    size = std::clamp(size + texels, smallestSpray, largestSpray);
    RequestFrame(program);
}

void ChangeSprayOpacity(EditorProgram& program, int percent) {
    float& opacity = program.shares.Get<SpraySettings>().sprayOpacity;
    opacity = std::clamp(opacity + static_cast<float>(percent) / 100, 0.0f, 1.0f);
    RequestFrame(program);
}

// ---- When

template <unsigned modes>
bool In(EditorProgram& program) {
    return InAnyMode(program, modes);
}

template <int key>
bool With(EditorProgram& program) {
    return Keys(program).keyStates[key] != 0;
}

bool OverView(EditorProgram& program) {
    return program.input.cursorRegion == CursorRegion::Viewport;
}

bool OverObjects(EditorProgram& program) {
    return OverView(program) && !IsPointerOnMap(program);
}

// What a running game can ask for is its own while the pointer is over it.
bool BesideGame(EditorProgram& program) {
    return !InAnyMode(program, Mode::Game) || !OverView(program);
}

// The panels scroll by the Tab key.
bool BesidePanels(EditorProgram& program) {
    return program.input.cursorRegion != CursorRegion::PanelColumn;
}

// Space is also held for drags and for variants of commands, and then does nothing else.
struct SpaceKey {
    bool spaceReleaseArmed = false;
};

bool IsSpaceAlone(EditorProgram& program) {
    return program.shares.Get<SpaceKey>().spaceReleaseArmed && OverView(program);
}

// Objects that nobody sees stay as they are.
constexpr unsigned notEditing = Mode::Locked | Mode::Typing | Mode::Covering | Mode::Sculpt;
constexpr unsigned noUndo = Mode::Locked | Mode::CodeEditor | Mode::Sculpt;
constexpr unsigned noCtrlKeys = notEditing | Mode::Mapper;
constexpr unsigned noDeleting = notEditing | Mode::Rendered | Mode::GizmoDrag;
constexpr unsigned noBankKeys =
    notEditing | Mode::Mapper | Mode::Faces | Mode::FaceCreation | Mode::Pasting;
constexpr unsigned noPartKeys =
    notEditing | Mode::Spray | Mode::Mapper | Mode::FaceCreation | Mode::Deforming | Mode::Rendered;
constexpr unsigned noMarkingKeys = noPartKeys | Mode::Vertices | Mode::Multiple | Mode::Brush;
constexpr unsigned noCycling =
    notEditing | Mode::Mapper | Mode::FaceCreation | Mode::Multiple | Mode::Deforming | Mode::Brush;
constexpr unsigned noTurning = notEditing | Mode::Rendered | Mode::Faces | Mode::FaceCreation |
                               Mode::Lights | Mode::Deforming | Mode::Pasting | Mode::Spray |
                               Mode::Mapper | Mode::Brush;
constexpr unsigned noPlaying = Mode::Faces | Mode::Vertices | Mode::Mapper | Mode::Lights |
                               Mode::Sculpt | Mode::Module | Mode::Working;
constexpr unsigned noProperties = notEditing | Mode::Multiple | Mode::GizmoDrag | Mode::MeshParts |
                                  Mode::Deforming | Mode::Shape | Mode::Paths | Mode::Spray |
                                  Mode::Mapper | Mode::PasteAdded | Mode::Brush;
constexpr int wholeWay = 1 << 20;

// The first one that fits runs.
constexpr Shortcut shortcuts[] = {
    // The window and the view.
    {F(2), alone, Mode::None, Just<TogglePanelColumn>},
    {F(4), alone, Mode::Module | Mode::Working, Just<ToggleShaderEditor>},
    {F(5), alone, Mode::CodeEditor | Mode::Working, Just<CycleDisplayMode>},
    {F(6), alone, Mode::Module | Mode::Working, Just<ToggleScriptEditor>},
    {F(7), alone, Mode::CodeEditor | Mode::Working, StepShadingMethod, 1},
    {F(7), shift, Mode::CodeEditor | Mode::Working, StepShadingMethod, -1},
    {F(8), alone, Mode::CodeEditor | Mode::Game | Mode::Module, Just<ToggleCommandLine>},
    {'I', alone, Mode::Game | Mode::Module | Mode::Typing, Just<ToggleObjectList>},
    {F(9), alone, Mode::Game | Mode::CodeEditor, Post, CommandId::BankBrowser},
    {F(12), alone, Mode::None, Just<TakeWindowScreenshot>},
    {Key::PadMultiply, alone, notEditing | Mode::Rendered, Just<ToggleSceneInfo>},

    // Projects and their games.
    {'O', ctrl, Mode::Locked | Mode::Typing, Post, CommandId::Load},
    {'S', ctrl, Mode::Locked, Post, CommandId::Save},
    {'S', ctrl, Mode::Module | Mode::Working, Post, CommandId::Save, Fires::Once,
     In<Mode::CodeEditor>}, // also while a game runs
    {F(1), alone, Mode::Mapper | Mode::CodeEditor, Just<ToggleTextureStrip>, 0, Fires::Once,
     BesideGame},
    {F(1), shift, Mode::Working, SlideSceneTabs, 1},
    {F(2), shift, Mode::Working, SlideSceneTabs, -1},
    {F(3), alone, noPlaying, Just<PlayOrEdit>},
    {F(3), alone, Mode::Module | Mode::Working, Just<PlayOrEdit>, 0, Fires::Once,
     In<Mode::Game>}, // modes that hinder the start may have been switched on meanwhile
    {F(3), alone, Mode::Sculpt | Mode::Module | Mode::Working, Post, CommandId::Play}, // tells why
    {Key::Space, ctrl, Mode::CodeEditor, TunePublicValues, 0, Fires::Once, In<Mode::Game>},
    {Key::Space, ctrl | shift, Mode::CodeEditor, TunePublicValues, 1, Fires::Once, In<Mode::Game>},
    {Key::Tab, shift, Mode::CodeEditor, Just<RestartGameInEditor>, 0, Fires::Once, In<Mode::Game>},

    // Keys of bones, of the animation and of vertices.
    {Key::Backspace, alone, notEditing, StepBonesKey, -wholeWay, Fires::Once, With<'H'>},
    {Key::Left, alone, notEditing, StepBonesKey, -1, Fires::Repeating, With<'H'>},
    {Key::Right, alone, notEditing, StepBonesKey, 1, Fires::Repeating, With<'H'>},
    {Key::PageUp, alone, notEditing, StepAnimationKey, -1, Fires::Repeating, With<'J'>},
    {Key::PageDown, alone, notEditing, StepAnimationKey, 1, Fires::Repeating, With<'J'>},
    {Key::Left, alone, notEditing, StepVertexKey, -1, Fires::Repeating, With<'Q'>},
    {Key::Right, alone, notEditing, StepVertexKey, 1, Fires::Repeating, With<'Q'>},

    // The selected joint. X, Y and Z with the arrows also turn objects.
    {Key::Up, anyButCtrl, noTurning, TurnByKey, -1, Fires::Repeating, IsAxisHeld},
    {Key::Down, anyButCtrl, noTurning, TurnByKey, 1, Fires::Repeating, IsAxisHeld},
    {Key::PageUp, anyButCtrl, noTurning, Pose<JointEdit::Lengthen>, 0, Fires::Repeating,
     IsJointSelected},
    {Key::PageDown, anyButCtrl, noTurning, Pose<JointEdit::Shorten>, 0, Fires::Repeating,
     IsJointSelected},
    {'Q', anyButCtrl, noTurning, Pose<JointEdit::Store>, 0, Fires::Once, IsJointSelected},
    {'N', anyButCtrl, noTurning, Pose<JointEdit::ShowNext>, 0, Fires::Once, IsJointSelected},
    {Key::Return, anyButCtrl, noTurning, Post, 15686, Fires::Once, IsJointSelected}, // its name

    // The brush of the spray.
    {Key::Up, alone, notEditing, ChangeSpraySize, -1, Fires::Repeating, With<'B'>},
    {Key::Down, alone, notEditing, ChangeSpraySize, 1, Fires::Repeating, With<'B'>},
    {Key::Left, alone, notEditing, ChangeSprayOpacity, -1, Fires::Repeating, With<'B'>},
    {Key::Right, alone, notEditing, ChangeSprayOpacity, 1, Fires::Repeating, With<'B'>},

    // Edits.
    {'Z', ctrl, noUndo, UndoByKey},
    {'Z', ctrl, noUndo, RepeatUndo, 0, Fires::Repeating},
    {'C', ctrl, noCtrlKeys | Mode::Vegetals, Just<CopyObjectsToClipboard>},
    {'V', ctrl, noCtrlKeys | Mode::Vegetals | Mode::Rendered, Just<PasteClipboardObjects>},
    {'0', ctrl, noCtrlKeys, Just<Merge>},
    {'1', ctrl, noCtrlKeys, Post, 40089}, // Center
    {'2', ctrl, noCtrlKeys, Post, 486},   // Bound
    {'3', ctrl, noCtrlKeys, Post, CommandId::Duplicate},
    {'4', ctrl, noCtrlKeys, Post, 264},   // Detach
    {'5', ctrl, noCtrlKeys, Post, 40126}, // Invert Normals
    {'6', ctrl, noCtrlKeys, Post, 40085}, // Optimize
    {'7', ctrl, noCtrlKeys, Post, 40150}, // Apply
    {'8', ctrl, noCtrlKeys, Post, 40034}, // Add Boolean
    {'9', ctrl, noCtrlKeys, Post, 40035}, // Sub Boolean
    {'E', alone, notEditing, Post, 608, Fires::Once, In<Mode::Faces | Mode::Vertices>}, // Extrude
    {Key::Delete, alone, noDeleting, Post, CommandId::Delete, Fires::OnRelease, OverObjects},
    {Key::Delete, shift, noDeleting, DeleteWithTextures, CommandId::Delete, Fires::OnRelease,
     OverObjects},
    {Key::Space, alone, noProperties, OpenProperties, 0, Fires::OnRelease, IsSpaceAlone},
    {'1', shift, noBankKeys, UseBank, 0},
    {'2', shift, noBankKeys, UseBank, 1},
    {'3', shift, noBankKeys, UseBank, 2},
    {'4', shift, noBankKeys, UseBank, 3},
    {'R', alone, notEditing | Mode::Mapper, Just<StartMapRotation>, 0, Fires::Once,
     In<Mode::Faces>},
    {'S', alone, notEditing | Mode::Mapper, Just<StartMapScaling>, 0, Fires::Once, In<Mode::Faces>},
    {'T', alone, notEditing, Just<StartMapMove>, 0, Fires::Once, In<Mode::Faces>},

    // The selection.
    {'A', ctrl, noCtrlKeys | Mode::Deforming, Just<SelectEverything>},
    {'Q', ctrl, noCtrlKeys | Mode::Deforming, Just<UnmarkAllObjects>},
    {Key::Down, ctrl, noCtrlKeys | Mode::Deforming, StepCurrentObject, 1, Fires::Repeating,
     BesidePanels},
    {Key::Right, ctrl, noCtrlKeys | Mode::Deforming, StepCurrentObject, 1, Fires::Repeating,
     BesidePanels},
    {Key::Up, ctrl, noCtrlKeys | Mode::Deforming, StepCurrentObject, -1, Fires::Repeating,
     BesidePanels},
    {Key::Left, ctrl, noCtrlKeys | Mode::Deforming, StepCurrentObject, -1, Fires::Repeating,
     BesidePanels},
    {Key::Tab, alone, noCycling, CycleCurrentObject, 1, Fires::Repeating, BesidePanels},
    {Key::Tab, shift, noCycling, CycleCurrentObject, -1, Fires::Repeating, BesidePanels},
    {Key::Tab, ctrl, noCycling, Just<SwapSelectedObjects>},
    {'V', ctrl | shift, noPartKeys | Mode::Multiple | Mode::Lights, Post,
     CommandId::SelectVertices},
    {'F', ctrl | shift, noPartKeys | Mode::Multiple | Mode::Lights, Post, CommandId::SelectFaces},
    {'D', ctrl | shift, noPartKeys, Just<DuplicateInPlace>},
    {'M', alone, noMarkingKeys, Post, 15859}, // Set Tag Mapping Coord.
    {Key::PadSubtract, alone, noMarkingKeys, Post, 15859},
    {'R', ctrl | shift, noPartKeys, Just<UnmarkAllParts>, 0, Fires::Once,
     In<Mode::Faces | Mode::Vertices>},
};

bool AreHeld(unsigned modifiers, const HeldKeys& held) {
    if (modifiers == anyButCtrl) {
        return !held.ctrl;
    }
    return !held.alt && // opens menus, and AltGr types characters
           modifiers == ((held.shift ? shift : alone) | (held.ctrl ? ctrl : alone));
}

bool IsMoment(Fires fires, const KeyEvent& event) {
    if (fires == Fires::OnRelease) {
        return !event.down;
    }
    return event.down && (!event.repeated || fires == Fires::Repeating);
}

// Where its press does something else, its release does nothing.
void WatchSpace(EditorProgram& program, const KeyEvent& event, bool isOfTool) {
    if (event.down && !event.repeated) {
        program.shares.Get<SpaceKey>().spaceReleaseArmed =
            event.key == Key::Space && !isOfTool && !InAnyMode(program, noProperties);
    }
}

} // namespace

bool RunShortcut(EditorProgram& program, const KeyEvent& event) {
    const bool isOfTool = IsKeyOfTool(program, event.key);
    WatchSpace(program, event, isOfTool);
    if (isOfTool) {
        return false;
    }
    const HeldKeys held = HeldKeysOf(Keys(program));
    const auto find = [&](unsigned modes) {
        const Shortcut* found = std::ranges::find_if(shortcuts, [&](const Shortcut& shortcut) {
            return shortcut.key == event.key && AreHeld(shortcut.modifiers, held) &&
                   (shortcut.unless & modes) == 0 && IsMoment(shortcut.fires, event) &&
                   (shortcut.applies == nullptr || shortcut.applies(program));
        });
        return found != std::end(shortcuts) ? found : nullptr;
    };
    const unsigned modes = ActiveModes(program);
    if (const Shortcut* found = find(modes)) {
        found->run(program, found->value);
        return true;
    }
    if (find(modes & ~Mode::Rendered) != nullptr) {
        ShowStatusText(program, "Not in the finished light: click the half moon first.");
    }
    return false;
}

void RunHeldKeys(EditorProgram& program) {
    const EditorInput& input = program.input;
    if (input.pressed != std::array<bool, 3>{} || input.mouseButtons != std::array<bool, 3>{} ||
        input.wheelStep != 0) {
        SpendSpace(program);
    }
    CountFramesSinceUndo(program);
    PanCameraByKeys(program);
    CountCloneFacesByKeys(program);
}

void SpendSpace(EditorProgram& program) {
    program.shares.Get<SpaceKey>().spaceReleaseArmed = false;
}
