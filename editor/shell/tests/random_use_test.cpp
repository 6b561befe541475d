// Somebody who does anything in any order: commands, clicks, drags, keys, undo, tabs and games.
// What is left must be a sound project that saves and reopens as it is. Somebody else does whatever
// stands in the journal: a replay must build the same scene, and undo lead back to the empty one.
// By default short runs with a fixed seed; another one, here with the seed 17 and 5,000 steps,
// prints each step before it does it. The second one takes models from a folder, if it is given:
//
//     BRACKFEN_RANDOM_USE=17,5000 editor_shell_tests --gtest_filter='RandomUse.*'
//     BRACKFEN_MODELS=/usr/share/assimp/models/OBJ BRACKFEN_RANDOM_USE=17,5000 \
//         editor_shell_tests --gtest_filter='RandomReplay.*'

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <random>

#include "editor/commands/command.h"
#include "editor/commands/tests/command_fixture.h"
#include "editor/dialog_kit/dialog_check.h"
#include "editor/history/selection_lines.h"
#include "editor/history/typed_lines.h"
#include "editor/history/undo_history.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/scene_tabs.h"
#include "editor/shell/editor_frame.h"
#include "editor/shell/window_input.h"
#include "editor/state/active_modes.h"
#include "editor/tools/group_tabs.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/files/model_placing.h"
#include "engine/edit/lines/keyword.h"
#include "engine/scene/projects/project_loading.h"
#include "engine/scene/snapshots/scene_snapshot.h"
#include "engine/scene/updating/scene_update.h"
#include "platform/ui/dialog.h"

namespace {

// They leave the program, or open a browser.
constexpr int commandsNotUsed[] = {CommandId::Exit, 635, 340, 57004, 380};

constexpr int width = 320, height = 240;
constexpr int mostFaces = 20'000; // of a scene: more only make the run slower

int CountFaces(const SceneRecord& scene) {
    int count = 0;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            count += FaceCount(ObjectOf(scene, object));
        }
    }
    return count;
}

class RandomUse : public CommandTest {
protected:
    int Pick(int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); }

    template <typename Range>
    auto PickOf(const Range& range) {
        return range[static_cast<size_t>(Pick(static_cast<int>(std::size(range))))];
    }

    void Say(const std::string& text) {
        lastSteps = text;
        if (isLoud) {
            std::fprintf(stderr, "%d: %s\n", step, text.c_str());
        }
    }

    void Frame() { EXPECT_TRUE(DrawEditorFrame(program, width, height)); }

    // ---- What somebody does

    void UseCommand() {
        const Command& command = PickOf(AllCommands());
        if (IsAmong(commandsNotUsed, command.id) || IsAmong(unusedHere, command.id)) {
            return;
        }
        const HeldKeys keys = {.shift = Pick(8) == 0, .ctrl = Pick(8) == 0};
        Say("command " + std::to_string(command.id) + " " + std::string(command.text) +
            (keys.ctrl ? " with Ctrl" : "") + (keys.shift ? " with Shift" : ""));
        CommandExecutor(program, command.id, keys);
        RunPostedCommands(program);
    }

    void AnswerDialogs() {
        while (TopDialog() != nullptr) {
            Say("leaves \"" + TopDialog()->Title() + "\"");
            LeaveDialogs(Pick(3) == 0 ? LeaveBy::Forget : LeaveBy::Ok);
            RunPostedCommands(program);
        }
    }

    // Most long work comes to its end; some is given up.
    void AwaitWork() {
        if (program.workerDone) {
            return;
        }
        if (Pick(3) == 0) {
            Frame();
            Say("Esc");
            CancelLongEdit(program);
        }
        FinishCommands();
    }

    void Point(int x, int y) { TakeMouseEvent(program, {.x = x, .y = y}); }

    void Drag() {
        const auto button =
            PickOf(std::array{MouseButton::Left, MouseButton::Left, MouseButton::Left,
                              MouseButton::Right, MouseButton::Middle});
        const int key = PickOf(std::array<int, 6>{0, 0, 0, Key::LeftShift, Key::LeftCtrl, 'D'});
        const int moves = Pick(2) == 0 ? 0 : 1 + Pick(5);
        int x = Pick(width), y = Pick(height);
        Say("drag from " + std::to_string(x) + " " + std::to_string(y) + ", " +
            std::to_string(moves) + " moves, button " + std::to_string(static_cast<int>(button)) +
            ", key " + std::to_string(key));
        SendKey(key, true);
        Point(x, y);
        Frame();
        TakeMouseEvent(program, {.action = MouseAction::Press, .button = button, .x = x, .y = y});
        Frame();
        for (int i = 0; i < moves; i++) {
            x = std::clamp(x + Pick(81) - 40, 0, width - 1);
            y = std::clamp(y + Pick(81) - 40, 0, height - 1);
            Point(x, y);
            Frame();
        }
        TakeMouseEvent(program, {.action = MouseAction::Release, .button = button, .x = x, .y = y});
        Frame();
        SendKey(key, false);
    }

    void SendKey(int key, bool down) {
        if (key != 0) {
            TakeKeyEvent(program, {.key = key, .down = down});
        }
    }

    void PressKeys() {
        constexpr std::array<int, 26> others = {
            Key::Delete, Key::Space,  Key::Up,     Key::Down,   Key::Left,     Key::Right, Key::F1,
            Key::F1 + 1, Key::F1 + 3, Key::F1 + 4, Key::F1 + 5, Key::F1 + 7,   '0',        '1',
            '2',         '3',         '4',         '5',         '6',           '7',        '8',
            '9',         Key::Escape, Key::Tab,    Key::Return, Key::Backspace};
        const int key = Pick(2) == 0 ? 'A' + Pick(26) : PickOf(others);
        const int held = PickOf(std::array<int, 4>{0, 0, Key::LeftCtrl, Key::LeftShift});
        Say("key " + std::to_string(key) + " with " + std::to_string(held));
        SendKey(held, true);
        SendKey(key, true);
        Frame();
        SendKey(key, false);
        SendKey(held, false);
        Frame();
    }

    void StepThroughHistory() {
        const int steps = 1 + Pick(4);
        Say("undo " + std::to_string(steps));
        for (int i = 0; i < steps; i++) {
            CommandExecutor(program, CommandId::Undo, {});
            FinishCommands();
        }
    }

    void ChangeTabs() {
        const int count = static_cast<int>(program.tabs.tabs.size());
        switch (Pick(count < 3 ? 3 : 2)) {
            case 0:
                Say("shows a tab");
                ShowSceneTab(program, Pick(count));
                break;
            case 1:
                Say("closes a tab");
                CloseSceneTab(program, Pick(count));
                break;
            default:
                Say("new tab");
                EXPECT_TRUE(CreateScene(program));
                CurrentSession(program).project.startFolder = folder.Path();
                FillScene();
                break;
        }
    }

    void PlayGame() {
        Say("plays");
        CommandExecutor(program, CommandId::Play, {});
        FinishCommands();
        for (int i = Pick(10); i > 0; i--) {
            Frame();
        }
    }

    void FillScene() {
        FillSampleScene(Scene());
        UpdateScene(Scene());
        ResetUndoHistory(program);
    }

    void DoAnything() {
        if (InAnyMode(program, Mode::Game) && Pick(4) == 0) {
            Say("stops the game");
            StopGame(program);
        }
        const int choice = Pick(100);
        if (choice < 55) {
            UseCommand();
        } else if (choice < 75) {
            Drag();
        } else if (choice < 86) {
            PressKeys();
        } else if (choice < 94) {
            StepThroughHistory();
        } else if (choice < 97) {
            ChangeTabs();
        } else {
            PlayGame();
        }
        AnswerDialogs();
        AwaitWork();
        AnswerDialogs();
    }

    // ---- What must be true afterwards

    void CheckSaving() {
        Say("saves");
        StopGame(program);
        CloseUndoStep(program);
        UpdateScene(Scene());
        const std::vector<uint8_t> saved = SavedBytes();
        SceneRecord reopened;
        const ProjectLoadResult result =
            LoadProjectFile(reopened, JoinPath(folder.Path(), "compared.ovq"), {});
        EXPECT_EQ(result.error, "");
        EXPECT_EQ(WorldObjectCount(reopened), WorldObjectCount(Scene()));
        EXPECT_EQ(AddedObjectCount(reopened), AddedObjectCount(Scene()));
        EXPECT_EQ(CountFaces(reopened), CountFaces(Scene()));
    }

    void Run(unsigned seed, int steps) {
        random.seed(seed);
        for (step = 0; step < steps && !HasFailure(); step++) {
            DoAnything();
            EXPECT_EQ(FindSceneFaults(Scene()), "");
            if (step % 50 == 49) {
                CheckSaving();
                if (CountFaces(Scene()) > mostFaces || AllObjects(Scene(), false).size() < 2) {
                    Say("begins anew");
                    StartWithSample();
                }
            }
            if (HasFailure()) {
                ADD_FAILURE() << "in step " << step << " of seed " << seed << ": " << lastSteps;
            }
        }
    }

    // The default, unless the environment wants another run.
    void ChooseRun(unsigned& seed, int& steps) {
        if (const char* wanted = std::getenv("BRACKFEN_RANDOM_USE")) {
            isLoud = std::sscanf(wanted, "%u,%d", &seed, &steps) == 2;
        }
    }

    std::span<const int> unusedHere;
    std::minstd_rand random;
    std::string lastSteps;
    int step = 0;
    bool isLoud = false;
};

class RandomReplay : public RandomUse {
protected:
    // ---- What somebody does

    void TypeLine(const std::string& line) {
        Say("types " + line);
        ExecuteCommandLine(program, line);
        FinishCommands();
    }

    void AddModel() {
        if (models.empty()) {
            TypeLine("ADD SPHERE 3 12");
            return;
        }
        const std::string path = PickOf(models);
        Say("adds " + path);
        RunEdit(program, CommandId::Import, [path](Edit& edit) {
            return ImportWholeModels(edit, {path},
                                     {.style = ImportStyle::Dropped, .importTextures = false});
        });
        FinishCommands();
    }

    void TypeAnything() {
        const Keyword& keyword = PickOf(AllKeywords());
        const auto begins = [&](std::string_view start) {
            return keyword.phrase.starts_with(start);
        };
        if (std::ranges::any_of(besideTheScene, begins)) {
            return;
        }
        std::string line(keyword.phrase);
        for (const char c : keyword.arguments) {
            if (c == ' ' || line.size() == keyword.phrase.size()) {
                const std::string number = std::to_string(Pick(2) == 0 ? Pick(3) : 1 + Pick(8));
                line += " " + number + (Pick(3) == 0 ? ".5" : "");
            }
        }
        TypeLine(line);
    }

    void ClickObject() {
        const std::vector<ObjectRef> objects = AllObjects(Scene(), Pick(2) == 0);
        if (objects.empty()) {
            return;
        }
        Frame();
        const Object3D& mesh = Mesh(PickOf(objects));
        const ScreenPoint seen = FindScreenPoint(program.device, {mesh.x, mesh.y, mesh.z}, {});
        const int x = static_cast<int>(std::clamp(seen.x, 0.0f, width - 1.0f));
        const int y = static_cast<int>(std::clamp(seen.y, 0.0f, height - 1.0f));
        const int held = PickOf(std::array<int, 4>{0, 0, 0, Key::LeftShift});
        Say("clicks at " + std::to_string(x) + " " + std::to_string(y));
        SendKey(held, true);
        for (const MouseAction action : {MouseAction::Press, MouseAction::Release}) {
            TakeMouseEvent(program, {.action = action, .x = x, .y = y});
            Frame();
        }
        Frame();
        SendKey(held, false);
    }

    void SelectRegion() {
        Say("selects a region");
        const int held = PickOf(std::array<int, 3>{0, 0, Key::LeftShift});
        SendKey(held, true);
        SendKey(Key::Space, true);
        const int x = Pick(width / 2), y = Pick(height / 2);
        Point(x, y);
        Frame();
        TakeMouseEvent(program, {.action = MouseAction::Press, .x = x, .y = y});
        Frame();
        Point(width - 1, y);
        Frame();
        Point(width - 1, height - 1);
        Frame();
        TakeMouseEvent(program, {.action = MouseAction::Release, .x = width - 1, .y = height - 1});
        Frame();
        SendKey(Key::Space, false);
        SendKey(held, false);
    }

    void SelectByKeys() {
        constexpr std::array<std::array<int, 2>, 9> keys = {{{Key::LeftCtrl, 'A'},
                                                             {Key::LeftCtrl, 'Q'},
                                                             {Key::LeftCtrl, Key::Tab},
                                                             {Key::LeftCtrl, Key::Up},
                                                             {Key::LeftCtrl, Key::Down},
                                                             {0, Key::Tab},
                                                             {Key::LeftShift, Key::Tab},
                                                             {0, Key::Left},
                                                             {0, Key::Up}}};
        const auto [held, key] = PickOf(keys);
        Say("presses " + std::to_string(held) + " " + std::to_string(key));
        SendKey(held, true);
        SendKey(key, true);
        SendKey(key, false);
        SendKey(held, false);
        Frame();
        FinishCommands();
    }

    void DoWhatIsWritten() {
        const int choice = Pick(100);
        if (choice < 40) {
            TypeAnything();
        } else if (choice < 60) {
            UseCommand();
        } else if (choice < 72) {
            ClickObject();
        } else if (choice < 77) {
            SelectRegion();
        } else if (choice < 87) {
            SelectByKeys();
        } else if (choice < 90) {
            const int group = Pick(groupCount);
            Say("shows group " + std::to_string(group));
            ShowGroup(Scene(), group);
        } else if (choice < 95) {
            AddModel();
        } else {
            TypeLine("UNDO");
        }
        AnswerDialogs();
        FinishCommands();
        StopGame(program);
        Frame();
    }

    // ---- What must be true

    // Whatever isn't in the journal, or lies where a replay leaves it, is taken back.
    void KeepOnlyWhatReplays(const SceneSnapshot& before, size_t lines) {
        CloseUndoStep(program);
        const SceneChanges changes = CompareSnapshots(before, TakeSnapshot(Scene(), before));
        const bool isWritten = Journal().size() > lines;
        const bool staysInReplays = !changes.textures.empty() || changes.settings ||
                                    changes.keyframes || changes.packedFiles || changes.scripts ||
                                    changes.thumbnail;
        if (ChangesProject(changes) &&
            (!isWritten || staysInReplays || CountFaces(Scene()) > mostFaces)) {
            Say("takes it back");
            UndoLastStep(program);
        }
    }

    // A replay ends with whole objects selected, and the texts of scripts have an undo of their
    // own.
    std::vector<uint8_t> SavedObjects() {
        Frame(); // names those that have none
        SceneSelection& selection = Scene();
        const SceneSelection kept = std::exchange(selection, {});
        const auto scripts = std::exchange(Scene().scripts, {});
        std::vector<uint8_t> bytes = SavedBytes();
        selection = kept;
        Scene().scripts = scripts;
        return bytes;
    }

    void CheckReplay(const std::vector<uint8_t>& empty) {
        const std::vector<uint8_t> wanted = SavedObjects();
        program.unseenMessages.clear();
        if (!Journal().empty()) {
            Say("replays");
            RunCommand(CommandId::ReplayJournal);
            EXPECT_EQ(TakeMessages(), "");
            EXPECT_EQ(FirstDifference(SavedObjects(), wanted), -1)
                << "Another scene comes of " << testing::PrintToString(Journal());
            EXPECT_TRUE(UndoLastStep(program));
            EXPECT_EQ(FirstDifference(SavedObjects(), wanted), -1) << "The replay left something.";
        }
        while (UndoLastStep(program)) {
        }
        EXPECT_EQ(FirstDifference(SavedObjects(), empty), -1) << "Undo left something.";
    }

    void Run(unsigned seed, int steps) {
        constexpr int stepsOfScene = 40; // fewer than the history keeps
        for (step = 0; step < steps && !HasFailure(); seed++) {
            random.seed(seed);
            Say("begins with the seed " + std::to_string(seed));
            StartEmpty();
            Frame();
            const std::vector<uint8_t> empty = SavedObjects();
            AddModel();
            for (int i = 0; i < stepsOfScene && !HasFailure(); i++, step++) {
                WriteObjectSelection(program);
                const SceneSnapshot before = TakeSnapshot(Scene(), {});
                const size_t lines = Journal().size();
                DoWhatIsWritten();
                KeepOnlyWhatReplays(before, lines);
                EXPECT_EQ(FindSceneFaults(Scene()), "");
            }
            CheckReplay(empty);
            if (HasFailure()) {
                ADD_FAILURE() << "with the seed " << seed << ", last: " << lastSteps;
            }
        }
    }

    // What they change is not in the scene, so the next replay finds it changed. And without
    // textures there are no environment maps.
    static constexpr std::string_view besideTheScene[] = {
        "LOADBANK",   "IMPORT",     "SET POS",      "STYLE", "GHOST",  "FULLBOOL",   "SHAPE",
        "LIGHTCOLOR", "RESETSHAPE", "RESTORESHAPE", "ENV",   "SETENV", "BACKUPSHAPE"};
    std::vector<std::string> models;
};

} // namespace

TEST_F(RandomUse, LeavesAProjectThatSavesAndReopens) {
    unsigned seed = 1;
    int steps = 150;
    ChooseRun(seed, steps);
    Run(seed, steps);
}

TEST_F(RandomReplay, BuildsTheSameSceneAndUndoEmptiesIt) {
    unusedHere = commandsNotRunHere;
    unsigned seed = 1;
    int steps = 80;
    ChooseRun(seed, steps);
    if (const char* modelsFolder = std::getenv("BRACKFEN_MODELS")) {
        for (const auto& entry : std::filesystem::directory_iterator(modelsFolder)) {
            if (entry.is_regular_file() && entry.path().extension() != ".png") {
                models.push_back(entry.path().string());
            }
        }
        std::ranges::sort(models);
    }
    Run(seed, steps);
}
