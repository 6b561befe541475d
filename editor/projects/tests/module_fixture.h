#pragma once

// An editor without a window, whose modules lie in a folder of the test's own.

#include <cstdlib>

#include "editor/projects/modules.h"
#include "editor/projects/project_commands.h"
#include "editor/projects/scene_tabs.h"
#include "editor/state/editor_program.h"
#include "engine/render/tests/device_test.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/secondary_scene.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"
#include "platform/ui/application.h"
#include "platform/ui/dialog.h"

class ModuleTest : public DeviceTest {
protected:
    ModuleTest() : application((setenv("QT_QPA_PLATFORM", "offscreen", 1), "test")) {}
    void SetUp() override {
        DeviceTest::SetUp();
        program.device.options = {.programFolder = FindProgramFolders().program,
                                  .cacheFolder = folder.Path(),
                                  .gpu = {.softwareDriver = true}};
        ASSERT_TRUE(CreateOrResizeDevice(program.device, 64, 64)) << program.device.error;
        ASSERT_TRUE(CreateScene(program));
        Scene().orbitAngles.distance = 77;
    }
    void Save(const std::string& name, std::string description, std::string script) {
        Project project;
        project.scene->description = std::move(description);
        project.scene->scripts[0] = std::move(script);
        std::string error;
        ASSERT_TRUE(SaveProjectFile(project, folder.Path() + "/" + name, {}, error)) << error;
    }
    void Load(int index) {
        program.modules->entries = ReadModules(folder.Path());
        LoadModuleByIndex(program, index);
    }
    SceneRecord& Scene() { return *CurrentSession(program).scenes->mainScene; }
    bool Runs() { return program.modules->running != nullptr; }
    // Of the message that is open, which then closes.
    static std::string TakeMessage() {
        const std::shared_ptr<Dialog> dialog = TopDialog();
        if (dialog == nullptr) {
            return {};
        }
        dialog->PressEscape();
        return dialog->Title();
    }

    Application application;
    TemporaryFolder folder{testing::TempDir()};
    EditorProgram program;
};
