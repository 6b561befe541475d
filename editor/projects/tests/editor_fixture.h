#pragma once

// An editor without a main window, for tests of commands, tools, panels and dialogs. It shows the
// sample scene (edit_fixture.h) on the software driver; the user's folders are temporary ones.
// Dialogs open in memory, messages gather in program.unseenMessages, and questions of operations
// get their first button.

#include "editor/state/editor_program.h"
#include "engine/edit/core/tests/edit_fixture.h"
#include "platform/files/files.h"
#include "platform/ui/tests/window_test.h"

class EditorTest : public WindowTest {
protected:
    void SetUp() override;
    void TearDown() override;

    // A new tab takes the place of all others.
    void StartEmpty();
    void StartWithSample();

    SceneRecord& Scene() { return CurrentScene(program); }
    Object3D& Mesh(ObjectRef object) { return ObjectOf(Scene(), object); }
    OperationJournal& Journal() { return CurrentEditor(program).operationJournal; }
    // Those since the last call, a line for each.
    std::string TakeMessages();
    // The project's file, as it would be saved now but for the camera.
    std::vector<uint8_t> SavedBytes();

    // In memory where that is possible: saving waits for the disk.
    const TemporaryFolder folder{FolderExists("/dev/shm") ? "/dev/shm" : testing::TempDir()};
    std::string deviceMessages; // must stay empty
    EditorProgram program;
};
