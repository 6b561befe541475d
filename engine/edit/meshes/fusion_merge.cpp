#include "engine/edit/meshes/fusion_merge.h"

#include <array>

#include "engine/edit/core/posed_copies.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/joining/fusion.h"
#include "engine/modeller/selecting/selection_queries.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

struct FusionWork {
    std::array<ObjectRef, 2> objects;
    std::array<Mesh, 2> shapes;         // turned inward, as solids are stored
    Vec3 point;                         // from which the places of the shapes count
    std::array<bool, 2> isOutward = {}; // how they were
    bool refines = false;
    Fusion fusion;
};

std::string_view MessageOf(FusionFailure failure) {
    switch (failure) {
        case FusionFailure::Insufficient:
            return "The association is insufficient. Maybe you must tesselate relative meshes.";
        case FusionFailure::TooNear:
            return "The objects are too near. Fusion Merge is not managed as this.";
        default:
            return "Junction function failed. Object can not fit this way.";
    }
}

Mesh Finished(Mesh mesh, bool isOutward) {
    if (isOutward) {
        InvertFaceOrientationAndNormals(*mesh);
    }
    ClearObjectSelection(*mesh);
    return mesh;
}

Outcome PlaceFusion(Edit& edit, FusionWork& work) {
    SceneRecord& scene = edit.scene;
    Fusion& fusion = work.fusion;
    if (fusion.failure != FusionFailure::None) {
        return Refused(MessageOf(fusion.failure));
    }
    Mesh junction = Finished(std::move(fusion.junction), work.isOutward[0]);
    PutBack(*junction, work.point, CenterObjectOnBounds);
    junction->status = ObjectOf(scene, work.objects[0]).status;
    junction->sceneId = scene.currentGroup;
    if (AddWorldObject(scene, std::move(junction)) < 0) {
        return TooManyObjects(false);
    }
    LeavePoseOf(scene, work.objects[0], *fusion.first);
    LeavePoseOf(scene, work.objects[1], *fusion.second);
    ReplaceMesh(scene, work.objects[0], Finished(std::move(fusion.first), work.isOutward[0]),
                ShapeIs::Other);
    ReplaceMesh(scene, work.objects[1], Finished(std::move(fusion.second), work.isOutward[1]),
                ShapeIs::Other);
    return Done("FUSION MERGE");
}

} // namespace

Outcome FusionMerge(Edit& edit, bool refines) {
    SceneRecord& scene = edit.scene;
    const std::optional<VolumePair> pair = SelectedVolumes(scene);
    if (!pair) {
        return Refused(badBooleanMessage);
    }
    FusionWork work = {.objects = {pair->current, pair->second},
                       .point = PointNear(ObjectOf(scene, pair->current)),
                       .refines = refines};
    for (int i = 0; i < 2; i++) {
        const Object3D& mesh = ObjectOf(scene, work.objects[i]);
        work.isOutward[i] = !IsTurnedInward(scene, work.objects[i]);
        work.shapes[i] = work.isOutward[i] ? DuplicateObjectFlipped(mesh) : DuplicateObject3D(mesh);
        EnterPoseOf(scene, work.objects[i], *work.shapes[i]);
        StandAbout(*work.shapes[i], work.point);
        work.shapes[i]->status = exteriorStatus; // borders run the same way round on both
    }
    const auto compute = [](FusionWork& data, JobControl& control) {
        data.fusion = FuseObjects(*data.shapes[0], *data.shapes[1], data.refines, &control);
    };
    return Later("FUSION MERGE", std::move(work), compute, PlaceFusion);
}
