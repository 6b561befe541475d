#include "editor/shell/picture_run.h"

#include "editor/dialogs/model_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/projects/editor_start.h"
#include "editor/projects/new_scene.h"
#include "editor/projects/project_opening.h"
#include "editor/shell/editor_frame.h"
#include "editor/state/editor_program.h"
#include "engine/formats/all/model_import.h"
#include "engine/image/png.h"

bool DrawViewToFile(EditorProgram& program, const PictureRun& run, std::string& error) {
    RenderDevice& device = program.device;
    device.options = {.programFolder = program.folders.program,
                      .cacheFolder = program.folders.cache,
                      .gpu = {.softwareDriver = run.softwareDriver}};
    if (!InitEditor(program, run.width, run.height)) {
        error = device.error;
        return false;
    }
    AddEditorPanels(program);
    ResetEditorForNewScene(program);
    if (IsModelFile(run.file)) {
        ImportDroppedModels(program, {run.file});
        WaitForLongEdit(program);
        const SceneRecord& scene = CurrentScene(program);
        if (scene.worldObjects.empty() && scene.addedObjects.empty()) {
            error = program.unseenMessages.empty() ? run.file : program.unseenMessages.back();
            return false;
        }
    } else if (!run.file.empty() && !OpenProjectNow(program, run.file, error)) {
        return false;
    }
    // What one frame finds out, such as where the camera stands, the next one shows.
    constexpr int settlingFrames = 3;
    for (int i = 0; i < settlingFrames; i++) {
        if (!DrawEditorFrame(program, run.width, run.height)) {
            error = device.error;
            return false;
        }
    }
    ImageBuffer picture;
    if (!ReadBackBuffer(device, picture)) {
        error = "The picture could not be read back from the graphics driver.";
        return false;
    }
    if (!SavePngRgb(run.path, picture, 1)) {
        error = "The picture could not be saved: " + run.path;
        return false;
    }
    return true;
}
