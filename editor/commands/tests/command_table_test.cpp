// Runs every row on the sample scene with each selection, and on an empty one. The rows of one
// file: --gtest_filter='*/AlignCommands'. One row: BRACKFEN_COMMAND=40225 in the environment.

#include <algorithm>
#include <map>

#include "editor/commands/command.h"
#include "editor/commands/tests/command_fixture.h"
#include "editor/history/undo_history.h"
#include "editor/state/chosen_texture.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/scene/snapshots/scene_snapshot.h"

namespace {

// When one of these changes the project, it has to write into the journal, and so has every command
// from firstNewCommand on. Others may.
constexpr int firstNewCommand = 70000;
constexpr int journaledCommands[] = {
    230,   246,   247,   248,   266,   268,   324,   325,   342,   347,   348,   349,   557,
    558,   559,   592,   593,   626,   661,   704,   15110, 15115, 15560, 40020, 40022, 40024,
    40034, 40035, 40038, 40045, 40047, 40048, 40049, 40050, 40051, 40062, 40063, 40064, 40065,
    40066, 40067, 40069, 40070, 40071, 40072, 40073, 40074, 40075, 40076, 40077, 40078, 40079,
    40080, 40085, 40088, 40089, 40092, 40093, 40100, 40101, 40102, 40103, 40110, 40112, 40119,
    40120, 40124, 40125, 40126, 40150, 40151, 40152, 40153, 40156, 40157, 40165, 40168, 40170,
    40195, 40196, 40197, 40198, 40199, 40200, 40203, 40208, 40212, 40216, 40217, 40220, 40221,
    40225, 40226, 40227, 46004, 46005, 46006, 46007, 46008, 46009, 46020, 46021, 46103, 57000,
    57001, 57011, 57013, 57019, 57216};

// They edit parts and then select none; but as the dialog stands, on the flat ground here, or by
// chance there is nothing to edit.
constexpr int editsThatSelect[] = {15683, 15720, 15837, 15843, 15844, 16009, 16081,
                                   16082, 16377, 16378, 16379, 16380, 16431, 16432,
                                   16433, 16444, 16445, 16467, 16485, 16486};

// The modes, and the marks of the current object's faces and vertices.
std::vector<int> SelectedParts(const SceneRecord& scene) {
    std::vector<int> numbers = {scene.faceSelectMode, scene.vertexSelectMode};
    if (const std::optional<ObjectRef> current = CurrentObject(scene)) {
        for (const ObjectFace& face : ObjectOf(scene, *current).faces) {
            numbers.push_back(face.mark != 0 ? 1 : 0);
        }
        for (const ObjectVertex& vertex : ObjectOf(scene, *current).vertices) {
            numbers.push_back(vertex.keyFlag != 0 ? 1 : 0);
        }
    }
    return numbers;
}

class CommandTable : public CommandTest, public testing::WithParamInterface<CommandFile> {
protected:
    // Null: the empty scene.
    void Start(const SampleSelection* selection) {
        if (selection == nullptr) {
            StartEmpty();
        } else {
            StartWithSample();
            selection->select(Scene());
        }
        ChosenTexture(program) = selection == nullptr ? -1 : 0;
    }

    bool DiffersFrom(const SceneSnapshot& before) {
        return ChangesProject(CompareSnapshots(before, TakeSnapshot(Scene(), before)));
    }

    // None if the first line, which names the selected lamp, stands alone.
    OperationJournal LinesOfCommand() {
        OperationJournal lines = Journal();
        if (lines == OperationJournal{"SELECTION LIGHT 0"}) {
            lines.clear();
        }
        return lines;
    }

    void CheckForget(const Command& command, const SampleSelection* selection) {
        Start(selection);
        const SceneSnapshot before = TakeSnapshot(Scene(), {});
        RunToItsEnd(command, LeaveBy::Forget);
        EXPECT_FALSE(DiffersFrom(before)) << "\"Forget\" changed the project.";
        EXPECT_THAT(UndoStepIds(program), testing::IsEmpty());
        EXPECT_THAT(LinesOfCommand(), testing::IsEmpty());
    }

    void CheckReplay(const OperationJournal& lines, const std::vector<uint8_t>& wanted,
                     const SampleSelection* selection) {
        Start(selection);
        RunEdit(program, CommandId::TypedLineStep, [&](Edit& edit) {
            EXPECT_THAT(RunOperationLines(edit, lines), testing::IsEmpty());
            return Done();
        });
        EXPECT_EQ(FirstDifference(SavedBytes(), wanted), -1)
            << "Another scene comes of " << testing::PrintToString(lines);
    }

    void Check(const Command& command, const SampleSelection* selection) {
        std::vector<uint8_t>& savedBefore = savedAtStart[selection];
        if (savedBefore.empty()) {
            Start(selection);
            savedBefore = SavedBytes();
        }
        Start(selection);
        const SceneSnapshot before = TakeSnapshot(Scene(), {});
        const std::vector<int> selectedBefore = SelectedParts(Scene());
        const bool hasDialog = RunToItsEnd(command, LeaveBy::Ok);
        const std::vector<int> selected = SelectedParts(Scene());

        const OperationJournal lines = LinesOfCommand();
        const bool madeStep = !UndoStepIds(program).empty();
        SceneChanges changes = CompareSnapshots(before, TakeSnapshot(Scene(), before));
        changes.scripts = false; // their editor has an undo of its own
        EXPECT_TRUE(madeStep || !ChangesProject(changes))
            << "It changed the project without an undo step.";
        const bool changesSelection =
            selected != selectedBefore && selected.size() == selectedBefore.size();
        const std::vector<uint8_t> savedAfter =
            lines.empty() && !madeStep ? std::vector<uint8_t>() : SavedBytes();
        const bool isEdited = !savedAfter.empty() && FirstDifference(savedAfter, savedBefore) != -1;
        const bool onlySelects = changesSelection && !isEdited;
        everEdits |= isEdited;
        everSelectsInSilence |= onlySelects && lines.empty();
        if (madeStep) {
            EXPECT_FALSE(lines.empty() &&
                         (command.id >= firstNewCommand || IsAmong(journaledCommands, command.id)))
                << "It wrote no line.";
            while (UndoLastStep(program)) {
            }
            EXPECT_EQ(FirstDifference(SavedBytes(), savedBefore), -1) << "Undo left a change.";
        }

        if (!lines.empty()) {
            CheckReplay(lines, savedAfter, selection);
            EXPECT_TRUE(!onlySelects || SelectedParts(Scene()) == selected)
                << "Another selection comes of " << testing::PrintToString(lines);
        }
        if (hasDialog) {
            CheckForget(command, selection);
        }
    }

    std::map<const SampleSelection*, std::vector<uint8_t>> savedAtStart;
    bool everEdits = false, everSelectsInSilence = false; // the command, with any selection
};

} // namespace

TEST_P(CommandTable, UndoesAndReplays) {
    for (const Command& command : GetParam().rows) {
        if (!IsChosen(command)) {
            continue;
        }
        SCOPED_TRACE(std::to_string(command.id) + " " + std::string(command.text));
        everEdits = everSelectsInSilence = false;
        for (const SampleSelection& selection : SampleSelections()) {
            SCOPED_TRACE(std::string("with ") + selection.name);
            Check(command, &selection);
        }
        SCOPED_TRACE("in an empty scene");
        Check(command, nullptr);
        EXPECT_TRUE(!everSelectsInSilence || everEdits || IsAmong(editsThatSelect, command.id))
            << "It selects without a line, so a replay of the next edit finds another selection.";
    }
}

INSTANTIATE_TEST_SUITE_P(Rows, CommandTable, testing::ValuesIn(CommandFiles()),
                         [](const auto& file) { return std::string(file.param.name); });

TEST(CommandRows, NoIdHasTwo) {
    const auto twin = std::ranges::adjacent_find(AllCommands(), {}, &Command::id);
    EXPECT_EQ(twin, AllCommands().end()) << twin->id;
}
