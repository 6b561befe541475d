#include "editor/shell/picture_run.h"

#include "editor/projects/editor_start.h"
#include "editor/projects/project_opening.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/object_view.h"
#include "engine/game/scene_render.h"
#include "engine/image/png.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/secondary_scene.h"

bool DrawViewToFile(EditorProgram& program, const PictureRun& run, std::string& error) {
    RenderDevice& device = program.device;
    device.options = {.programFolder = program.folders.program,
                      .cacheFolder = program.folders.cache,
                      .gpu = {.softwareDriver = run.softwareDriver}};
    if (!InitEditor(program, run.width, run.height)) {
        error = device.error;
        return false;
    }
    std::unique_ptr<ObjectDrawing> object;
    if (run.project.empty()) {
        object = PrepareObjectDrawing(device, MakeSampleObject(), MakeSampleTexture(), error);
        if (object == nullptr) {
            return false;
        }
    } else if (!OpenProjectNow(program, run.project, error)) {
        return false;
    }
    Session& session = CurrentSession(program);
    BeginFrame(device);
    if (object != nullptr) {
        DrawObjectView(device, *object, *session.editor->view);
    } else {
        DrawSceneView(session, run.width, run.height);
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
