#include "editor/shell/picture_run.h"

#include "editor/shell/editor_state.h"
#include "engine/image/png.h"

bool DrawViewToFile(Session& session, const PictureRun& run, std::string& error) {
    const std::unique_ptr<GpuDevice> gpu =
        CreateGpuDevice({.softwareDriver = run.softwareDriver}, error);
    if (!gpu) {
        return false;
    }
    const std::unique_ptr<ObjectDrawing> object = PrepareObjectDrawing(
        *gpu, MakeSampleObject(), MakeSampleTexture(), session.folders.cache, error);
    if (!object) {
        return false;
    }
    const std::unique_ptr<GpuTarget> target = gpu->CreateTarget(run.width, run.height);
    if (!target) {
        error = "The graphics driver can't draw a picture of this size.";
        return false;
    }
    DrawObjectView(*gpu, *target, *object, session.editor->view);
    std::optional<std::vector<uint8_t>> pixels = gpu->ReadTexture(*target->color);
    if (!pixels) {
        error = "The picture could not be read back from the graphics driver.";
        return false;
    }
    const ImageBuffer picture = {
        .pixels = std::move(*pixels), .width = run.width, .height = run.height};
    if (!SavePngRgb(run.path, picture, 1)) {
        error = "The picture could not be saved: " + run.path;
        return false;
    }
    return true;
}
