#include "engine/edit/meshes/mesh_cuts.h"

#include <array>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/posed_copies.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/cutting/local_cuts.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

Mesh CopyTurnedOut(SceneRecord& scene, ObjectRef object) {
    Mesh shown = CopyOfShown(scene, object);
    return IsTurnedInward(scene, object) ? DuplicateObjectFlipped(*shown) : std::move(shown);
}

struct LocalCut {
    std::array<ObjectRef, 2> objects;
    std::array<Mesh, 2> meshes, cutters, results;
    bool twice = false;
};

} // namespace

Outcome CutLocally(Edit& edit, bool twice) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene), second = SecondObject(scene);
    if (scene.multiSelectMode || !current || !second || current == second) {
        return NothingToDo();
    }
    LocalCut cut = {.objects = {*current, *second}, .twice = twice};
    for (int i = 0; i < 2; i++) {
        if (Outcome checked = CheckOwnMeshes(scene, {cut.objects[i]});
            !IsDone(checked) && (i == 0 || twice)) {
            return checked;
        }
        cut.meshes[i] = DuplicateObject3D(ObjectOf(scene, cut.objects[i]));
        cut.cutters[i] = CopyTurnedOut(scene, cut.objects[i]);
        EnterPoseOf(scene, cut.objects[i], *cut.meshes[i]);
        TakePoseOf(scene, cut.objects[i], *cut.cutters[i]);
    }
    const auto compute = [](LocalCut& work, JobControl& control) {
        for (int i = 0; i < (work.twice ? 2 : 1); i++) {
            work.results[i] = CutObjectLocally(*work.meshes[i], *work.cutters[1 - i], &control);
        }
    };
    const auto place = [](Edit& later, LocalCut& work) {
        const int count = work.twice ? 2 : 1;
        for (int i = 0; i < count; i++) {
            if (work.results[i] == nullptr) {
                return Refused("The cut would leave nothing of the object.");
            }
        }
        for (int i = 0; i < count; i++) {
            LeavePoseOf(later.scene, work.objects[i], *work.results[i]);
            ReplaceMesh(later.scene, work.objects[i], std::move(work.results[i]), ShapeIs::Other);
        }
        JournalLine(later, work.twice ? "CUT LOCAL TWICE" : "CUT LOCAL");
        return Done("CUT LOCAL");
    };
    return Later("CUT LOCAL", std::move(cut), compute, place);
}

Outcome RemoveRedundantFaces(Edit& edit) {
    const Outcome outcome = RebuildMeshes(
        edit, SingleTarget(edit.scene), ShapeIs::Other,
        [](Object3D& copy) { return RemoveCrossedFaces(copy); }, "REDONDANT");
    if (IsDone(outcome)) {
        JournalLine(edit, "REDONDANT");
    }
    return outcome;
}

Outcome CutIntoTiles(Edit& edit, const GridCutSizes& sizes) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> target = SingleTarget(scene);
    if (target.empty() || target.front().added || ObjectOf(scene, target.front()).faces.empty()) {
        return NothingToDo();
    }
    const Mesh shape = DuplicateObject3D(ObjectOf(scene, target.front()));
    TakePoseOf(scene, target.front(), *shape);
    const Object3D& mesh = *shape;
    const float drop = 2 * MinVertexY(mesh) - MaxVertexY(mesh);
    const Vec3 place = StandingPosition(mesh) - Vec3{0, drop, 0};
    const bool isInward = IsTurnedInward(scene, target.front());
    std::array<Mesh, 9> pieces = CutObject3x3(mesh, sizes);
    const auto isPiece = [](const Mesh& piece) { return piece != nullptr; };
    if (AddedObjectCount(scene) + std::ranges::count_if(pieces, isPiece) > maximumSceneObjects) {
        return TooManyObjects(true);
    }
    for (Mesh& piece : pieces) {
        if (piece == nullptr) {
            continue;
        }
        if (isInward) {
            InvertFaceOrientationAndNormals(*piece);
        }
        ComputeVertexNormals(*piece);
        ResetFaceMarks(*piece);
        PutObject(*piece, {place, {}});
        piece->status = piece->status2 = exteriorStatus;
        piece->sceneId = scene.currentGroup;
        piece->changed = true;
        AddAddedObject(scene, std::move(piece));
    }
    return Done("CUTTING");
}
