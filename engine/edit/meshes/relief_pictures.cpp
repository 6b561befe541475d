#include "engine/edit/meshes/relief_pictures.h"

#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/image/png.h"
#include "engine/modeller/mapping/relief_difference.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "platform/files/files.h"

namespace {

struct ReliefWork {
    std::unique_ptr<Object3D> detailed, simple;
    float outward = 1; // of the simple one's normals
    std::string path;
    bool isSaved = false;
};

} // namespace

Outcome BakeReliefDifference(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::optional<VolumePair> pair = SelectedVolumes(scene);
    if (!pair) {
        return NothingToDo();
    }
    ReliefWork work = {.detailed = DuplicateObject3D(ObjectOf(scene, pair->current)),
                       .simple = DuplicateObject3D(ObjectOf(scene, pair->second)),
                       .outward = IsTurnedInward(scene, pair->second) ? -1.0f : 1.0f,
                       .path = ResolvePath("relief.png", edit.bench.projectFolder)};
    const auto compute = [](ReliefWork& relief, JobControl& control) {
        const ImageBuffer picture =
            RenderReliefDifference(*relief.detailed, *relief.simple, relief.outward, &control);
        relief.isSaved = !control.cancelled && SavePngRgba(relief.path, picture, 0);
    };
    const auto place = [](Edit&, ReliefWork& relief) {
        return relief.isSaved ? DoneWithMessage("The heights are saved as " + relief.path + ".")
                              : Refused("The picture " + relief.path + " can't be written.");
    };
    return Later("SUBSTRACT DIFF", std::move(work), compute, place);
}
