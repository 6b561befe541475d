#pragma once

#include <algorithm>
#include <cstdlib>

#include "editor/commands/command.h"
#include "editor/commands/command_executor.h"
#include "editor/dialog_kit/dialog_check.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/tests/editor_fixture.h"
#include "platform/ui/dialog.h"

// They put another project in the place of the open one, or leave the program. Their own tests say
// what they do.
inline constexpr int commandsNotRunHere[] = {
    CommandId::New,
    CommandId::Load,
    CommandId::Exit,
    CommandId::Play,
    635,   // Tutorials
    340,   // the documentation
    57004, // the web site
    380,   // Donate
};

inline bool IsAmong(std::span<const int> ids, int id) {
    return std::ranges::find(ids, id) != ids.end();
}

inline void PrintTo(const CommandFile& file, std::ostream* stream) {
    *stream << file.name;
}

// By the tests that run all rows: one row alone when BRACKFEN_COMMAND names it.
inline bool IsChosen(const Command& command) {
    const char* chosen = std::getenv("BRACKFEN_COMMAND");
    return chosen != nullptr ? std::atoi(chosen) == command.id
                             : !IsAmong(commandsNotRunHere, command.id);
}

// Where the two files part; -1: they are equal.
inline int64_t FirstDifference(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b) {
    // The seal in the header differs whenever anything does.
    constexpr size_t headerSize = sizeof(SceneRecord::header);
    if (a == b) {
        return -1;
    }
    const size_t start = std::min({headerSize, a.size(), b.size()});
    return std::mismatch(a.begin() + start, a.end(), b.begin() + start, b.end()).first - a.begin();
}

// For tests of what single commands do. That they can be undone and replayed is tested for all of
// them in command_table_test.cpp.
class CommandTest : public EditorTest {
protected:
    // To its end, but for a dialog that it opens: that is the TopDialog afterwards.
    void RunCommand(int id, HeldKeys keys = {}) {
        CommandExecutor(program, id, keys);
        FinishCommands();
    }

    // Long work, and the commands that were posted.
    void FinishCommands() {
        do {
            WaitForLongEdit(program);
            RunPostedCommands(program);
        } while (!program.workerDone || !program.postedCommands.empty());
    }

    // Returns whether it opened a dialog.
    bool RunToItsEnd(const Command& command, LeaveBy button) {
        RunCommand(command.id);
        const bool hasDialog = TopDialog() != nullptr;
        while (TopDialog() != nullptr) {
            EXPECT_EQ(LeaveDialogs(button), "");
            FinishCommands();
        }
        StopGame(program);
        EXPECT_FALSE(hasDialog && IsUndoStepOpen(program)) << "A dialog left its step open.";
        CloseUndoStep(program);
        EXPECT_EQ(FindSceneFaults(Scene()), "");
        return hasDialog;
    }
};
