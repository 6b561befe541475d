#include "editor/shell/picture_run.h"

#include "editor/shell/editor_state.h"
#include "engine/image/png.h"

bool DrawViewToFile(EditorProgram& program, const PictureRun& run, std::string& error) {
    RenderDevice& device = program.device;
    device.options = {.programFolder = program.folders.program,
                      .cacheFolder = program.folders.cache,
                      .gpu = {.softwareDriver = run.softwareDriver}};
    if (!CreateOrResizeDevice(device, run.width, run.height)) {
        error = device.error;
        return false;
    }
    const std::unique_ptr<ObjectDrawing> object =
        PrepareObjectDrawing(device, MakeSampleObject(), MakeSampleTexture(), error);
    if (object == nullptr) {
        return false;
    }
    BeginFrame(device);
    DrawObjectView(device, *object, CurrentSession(program).editor->view);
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
