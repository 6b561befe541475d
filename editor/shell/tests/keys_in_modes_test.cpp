// Each key, alone and with Shift and Ctrl, in each mode: the project changes only where this table
// says so, by one step at most, and undo gives it back.

#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "editor/commands/tests/command_fixture.h"
#include "editor/shell/editor_frame.h"
#include "editor/shell/window_input.h"
#include "editor/state/impostor_modes.h"
#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/view_state.h"
#include "engine/scene/snapshots/scene_snapshot.h"

namespace {

struct NamedKey {
    std::string name;
    int key;
};

// Letters come last: some of them select. F3 plays the game and F12 writes a file: they have tests
// of their own.
std::vector<NamedKey> AllKeys() {
    std::vector<NamedKey> keys = {{"Backspace", Key::Backspace},
                                  {"Tab", Key::Tab},
                                  {"Enter", Key::Return},
                                  {"Escape", Key::Escape},
                                  {"Space", Key::Space},
                                  {"PageUp", Key::PageUp},
                                  {"PageDown", Key::PageDown},
                                  {"End", Key::End},
                                  {"Home", Key::Home},
                                  {"Left", Key::Left},
                                  {"Up", Key::Up},
                                  {"Right", Key::Right},
                                  {"Down", Key::Down},
                                  {"Insert", Key::Insert},
                                  {"Delete", Key::Delete},
                                  {"Pad+", Key::PadAdd},
                                  {"Pad-", Key::PadSubtract},
                                  {"Pad*", Key::PadMultiply},
                                  {"Pad/", Key::PadDivide}};
    for (char c = '0'; c <= '9'; c++) {
        keys.push_back({std::string(1, c), c});
    }
    for (char c = 'A'; c <= 'Z'; c++) {
        keys.push_back({std::string(1, c), c});
    }
    for (const int number : {1, 2, 4, 5, 6, 7, 8, 9, 10, 11}) {
        keys.push_back({"F" + std::to_string(number), Key::F1 + number - 1});
    }
    return keys;
}

struct Modifier {
    const char* prefix;
    int key; // 0: none
};
constexpr Modifier modifiers[] = {{"", 0}, {"Shift+", Key::LeftShift}, {"Ctrl+", Key::LeftCtrl}};

struct KeyMode {
    const char* name;
    void (*enter)(EditorProgram& program);
    bool hasObjectKeys = false;      // they change the project
    std::string_view otherKeys = {}; // that do so, too
};
constexpr std::string_view objectKeys =
    "Ctrl+0 Ctrl+1 Ctrl+2 Ctrl+3 Ctrl+4 Ctrl+5 Ctrl+6 Ctrl+7 "
    "Ctrl+8 Ctrl+9 Ctrl+V Delete Shift+Delete ";

void PrintTo(const KeyMode& mode, std::ostream* stream) {
    *stream << mode.name;
}

template <auto mode>
void SwitchOn(EditorProgram& program) {
    CurrentEditor(program).modes.*mode = true;
}

template <int command>
void Run(EditorProgram& program) {
    CommandExecutor(program, command, {});
}

constexpr KeyMode keyModes[] = {
    {"no tool", [](EditorProgram&) {}, true,
     "N PageDown PageUp Q Shift+N Shift+PageDown Shift+PageUp Shift+Q"},
    {"several objects",
     [](EditorProgram& program) {
         CurrentScene(program).multiSelectMode = true;
         StateOf(CurrentScene(program), Sample::ball).selected = true;
         StateOf(CurrentScene(program), Sample::block).selected = true;
     },
     false, "Ctrl+0 Ctrl+1 Ctrl+2 Ctrl+3 Ctrl+5 Ctrl+6 Ctrl+7 Ctrl+V Delete Shift+Delete"},
    {"faces", [](EditorProgram& program) { CurrentScene(program).faceSelectMode = true; }, true,
     "E"},
    {"vertices", [](EditorProgram& program) { CurrentScene(program).vertexSelectMode = true; },
     true, "E"},
    {"points of the shape", SwitchOn<&ToolModes::shapeSelectMode>, true},
    {"keys of paths", SwitchOn<&ToolModes::pathSelectMode>, true},
    {"lamps", [](EditorProgram& program) { CurrentScene(program).lightEditMode = true; }, true},
    {"new faces", SwitchOn<&ToolModes::faceCreationMode>, true},
    {"building", Run<CommandId::Sculpt>},
    {"bending", Run<CommandId::BendX>, true, "X Shift+X Ctrl+X"},
    {"copies", SwitchOn<&ToolModes::poseAddedMode>, true},
    {"leaning copies",
     [](EditorProgram& program) {
         CurrentEditor(program).modes.poseAddedMode = true;
         CurrentEditor(program).modes.placingMode = static_cast<int>(ImpostorMode::SillyImpostors);
     },
     true},
    {"spray", SwitchOn<&ToolModes::sprayMode>, true},
    {"map", SwitchOn<&ToolModes::mapperEditMode>, false,
     "1 2 3 4 5 6 A D M O P R "
     "Shift+1 Shift+2 Shift+3 Shift+4 Shift+5 Shift+6 "
     "Shift+A Shift+D Shift+M Shift+O Shift+P Shift+R"},
    {"brush", SwitchOn<&ToolModes::brushingMode>, true},
    {"weights",
     [](EditorProgram& program) {
         CurrentEditor(program).shares.Get<BoneTools>().paintWeightsMode = true;
     },
     true},
    {"gallery", SwitchOn<&EditorModes::textureGalleryShown>},
    {"replicates", SwitchOn<&EditorModes::replicatesBrowserOpen>},
};

class KeysInModes : public CommandTest, public testing::WithParamInterface<KeyMode> {
protected:
    void Frame() { ASSERT_TRUE(DrawEditorFrame(program, 160, 120)); }

    // The figure also has a selected joint and selected faces, and there is a selected lamp.
    void Enter(ObjectRef object) {
        StartWithSample();
        MakeCurrent(Scene(), Sample::block);
        MakeCurrent(Scene(), object);
        if (object == Sample::figure) {
            ViewOf(program).selectedBoneId = 1;
            Scene().selectedLightIndex = 0;
        }
        GetParam().enter(program);
        Finish();
        TakeMouseEvent(program, {.x = 60, .y = 70});
        Frame();
        Frame();
        ResetUndoHistory(program);
    }

    void Finish() {
        FinishCommands();
        while (TopDialog() != nullptr) {
            EXPECT_EQ(LeaveDialogs(LeaveBy::Ok), "");
            FinishCommands();
        }
    }

    void Press(const NamedKey& key, const Modifier& modifier) {
        if (modifier.key != 0) {
            TakeKeyEvent(program, {.key = modifier.key, .down = true});
        }
        TakeKeyEvent(program, {.key = key.key, .down = true});
        Frame();
        Finish();
        TakeKeyEvent(program, {.key = key.key, .down = false});
        Finish();
        if (modifier.key != 0) {
            TakeKeyEvent(program, {.key = modifier.key, .down = false});
        }
    }
};

TEST_P(KeysInModes, ChangeOnlyWhatTheyAreFor) {
    std::set<std::string> changing;
    for (const ObjectRef object : {Sample::ball, Sample::figure}) {
        SCOPED_TRACE(object == Sample::ball ? "the ball" : "the figure");
        Enter(object);
        const EditorModes modes = CurrentEditor(program).modes;
        const EditorLayout layout = program.layout;
        const SceneSelection selection = Scene();
        const SceneSnapshot before = TakeSnapshot(Scene(), {});
        const auto isChanged = [&] {
            return ChangesProject(CompareSnapshots(before, TakeSnapshot(Scene(), before)));
        };
        for (const NamedKey& key : AllKeys()) {
            for (const Modifier& modifier : modifiers) {
                const std::string name = modifier.prefix + key.name;
                Press(key, modifier);
                if (const size_t steps = UndoStepIds(program).size(); steps > 0) {
                    changing.insert(name);
                    EXPECT_EQ(steps, 1u) << name;
                    EXPECT_TRUE(UndoLastStep(program));
                    EXPECT_FALSE(isChanged()) << name;
                    ResetUndoHistory(program);
                }
                CurrentEditor(program).modes = modes;
                program.layout = layout;
                static_cast<SceneSelection&>(Scene()) = selection;
                TakeMessages();
            }
        }
        EXPECT_FALSE(isChanged()) << "A key did so without a step.";
    }
    std::istringstream words{std::string(GetParam().hasObjectKeys ? objectKeys : "") +
                             std::string(GetParam().otherKeys)};
    const std::set<std::string> named{std::istream_iterator<std::string>(words), {}};
    EXPECT_EQ(changing, named);
}

INSTANTIATE_TEST_SUITE_P(Modes, KeysInModes, testing::ValuesIn(keyModes));

} // namespace
