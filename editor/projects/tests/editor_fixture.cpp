#include "editor/projects/tests/editor_fixture.h"

#include <utility>

#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/projects/scene_tabs.h"
#include "engine/edit/textures/stock_textures.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/updating/scene_update.h"
#include "platform/files/path_names.h"

void EditorTest::SetUp() {
    // Compiled effects are kept from one test to the next.
    program.folders = FindProgramFolders();
    program.device.options = {
        .programFolder = program.folders.program,
        .cacheFolder = program.folders.cache,
        .gpu = {.softwareDriver = true},
        .onMessage = [this](std::string_view text) { deviceMessages += text; }};
    ProgramFolders& folders = program.folders;
    folders.settings = folders.data = folders.captures = folders.cache = folder.Path();
    folders.backups = JoinPath(folder.Path(), "backups");
    ASSERT_TRUE(CreateOrResizeDevice(program.device, 320, 240)) << program.device.error;
    program.layout = {
        .screenWidth = 320, .screenHeight = 240, .viewportWidth = 320, .viewportHeight = 240};
    EnsureBuiltInTextures(program.device);
    ASSERT_TRUE(CreateScene(program));
    StartWithSample();
}

void EditorTest::TearDown() {
    CancelLongEdit(program);
    EXPECT_EQ(deviceMessages, "");
}

void EditorTest::StartEmpty() {
    const auto closeAllButLast = [this] {
        while (program.tabs.tabs.size() > 1) {
            CloseSceneTab(program, 0);
        }
    };
    CancelLongEdit(program);
    closeAllButLast();
    ASSERT_TRUE(CreateScene(program));
    closeAllButLast();
    CurrentSession(program).workbench.Reset();
    FindStockTextures(Scene(), *CurrentSession(program).workbench); // as the first tab does
    CurrentSession(program).project.startFolder = folder.Path();
    program.postedCommands.clear();
    program.unseenMessages.clear();
    program.statusTip = {};
}

void EditorTest::StartWithSample() {
    StartEmpty();
    FillSampleScene(Scene());
    FillSampleWorkbench(*CurrentSession(program).workbench);
    UpdateScene(Scene());
    ResetUndoHistory(program);
    CurrentEditor(program).camera.cameraEye = {6, -5, -9};
}

std::string EditorTest::TakeMessages() {
    std::string lines;
    for (const std::string& message : std::exchange(program.unseenMessages, {})) {
        lines += (lines.empty() ? "" : "\n") + message;
    }
    return lines;
}

std::vector<uint8_t> EditorTest::SavedBytes() {
    const std::string path = JoinPath(folder.Path(), "compared.ovq");
    const OrbitAngles orbit = std::exchange(Scene().orbitAngles, {});
    const Vec3 focus = std::exchange(Scene().cameraFocusOffset, {});
    std::string error;
    EXPECT_TRUE(SaveProjectFile(Scene(), path, {.unpackedBlocks = true}, error)) << error;
    Scene().orbitAngles = orbit;
    Scene().cameraFocusOffset = focus;
    return ReadWholeFile(path).value_or(std::vector<uint8_t>());
}
