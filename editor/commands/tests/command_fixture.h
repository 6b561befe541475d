#pragma once

#include "editor/commands/command_executor.h"
#include "editor/history/run_edit.h"
#include "editor/projects/tests/editor_fixture.h"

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
};
