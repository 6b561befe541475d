#include "engine/edit/meshes/border_joins.h"

#include <algorithm>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/vertex_motion.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/joining/border_bands.h"
#include "engine/modeller/selecting/selection_queries.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

Mesh CopyOfSource(SceneRecord& scene, const ObjectBanks& banks, JunctionSource source) {
    if (source == JunctionSource::SecondObject) {
        return CopyOfShown(scene, *SecondObject(scene));
    }
    const Mesh& stored = source == JunctionSource::Replicate
                             ? banks.replicateObject
                             : banks.bankObjects[static_cast<int>(source)];
    return stored != nullptr ? DuplicateObject3D(*stored) : nullptr;
}

// The region's middle and the way out of the object there, in the world.
struct HolePlace {
    Vec3 middle, outward;
};
HolePlace FindHolePlace(Object3D& region, bool isInward) {
    TransformObjectVertices(region);
    HolePlace hole;
    for (const ObjectFace& face : region.faces) {
        const auto [a, b, c] = FaceCalcCorners(region, face);
        hole.middle += (a + b + c) * (1 / (3 * static_cast<float>(region.faces.size())));
        hole.outward += Cross(c - a, b - a);
    }
    Vec3Normalize(hole.outward);
    hole.outward = isInward ? -hole.outward : hole.outward;
    return hole;
}

void SelectOpenEdges(Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 1;
    }
    const BorderLoops loops = FindSelectedBorders(mesh);
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 0;
    }
    for (const std::vector<int>& loop : loops) {
        for (const int vertex : loop) {
            mesh.vertices[vertex].keyFlag = 1;
        }
    }
}

// Its top looks out of the hole, and its border stands a little before it. False: it has none.
bool PlaceBeforeHole(Object3D& source, const HolePlace& hole) {
    constexpr float overhang = 1.2f;
    SelectOpenEdges(source);
    const std::optional<Vec3> border = SelectedVerticesCentroid(source);
    if (!border) {
        return false;
    }
    Mat4 turn;
    Mat4OrientYAlong(turn, {}, -hole.outward); // up is -y
    SetObjectRotationFromMatrix(source, turn);
    const Vec3 rotation = PlaceOf(source).rotation;
    PutObject(source,
              {hole.middle - Transformed(*border * overhang, TurnMatrix(rotation)), rotation});
    return true;
}

// The source takes in the band. All of it is selected but the rim of the hole.
void TakeInBand(Object3D& source, Object3D& band) {
    TransformObjectVertices(band);
    SelectCoincidentVertices(band, source);
    const Mat4 intoSource = Inverted(StandingPlacement(source));
    BakeMatricesIntoObject(band, intoSource, intoSource);
    for (ObjectVertex& vertex : source.vertices) {
        vertex.keyFlag = 1;
    }
    for (ObjectFace& face : source.faces) {
        face.mark = 0;
    }
    MergeObjectInto(source, &band);
    ComputeVertexNormals(source);
}

} // namespace

Outcome CloseSelectedTopology(Edit& edit, bool staysFlat) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> target = SingleTarget(scene);
    if (target.empty()) {
        return NothingToDo();
    }
    switch (CloseSelectedHole(ObjectOf(scene, target.front()), staysFlat)) {
        case HoleResult::Closed:
            scene.faceSelectMode = true;
            scene.vertexSelectMode = false;
            return Done("CLOSE BASIC HOLE");
        case HoleResult::NotClosed:
            return Refused("Can not found a closed edges.");
        default:
            return Refused("Triangulation failed, try to 'flatten', or 'remove artefacts'.");
    }
}

Outcome JunctionFaces(Edit& edit, JunctionSource sourceKind) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene), second = SecondObject(scene);
    const bool toSecond = sourceKind == JunctionSource::SecondObject;
    if (scene.multiSelectMode || !current || (toSecond && (!second || second == current))) {
        return NothingToDo();
    }
    if (!scene.faceSelectMode) {
        return Refused("You must select Faces to replace.");
    }
    const Mesh copy = DuplicateObject3D(ObjectOf(scene, *current));
    if (CopyFaceMarksToTags(*copy) == 0) {
        return Refused("You must Select Faces to replace.");
    }
    for (ObjectFace& face : copy->faces) {
        face.tag = face.tag != 0 ? 1 : 0;
    }
    Mesh source = CopyOfSource(scene, *edit.bench.banks, sourceKind);
    if (source == nullptr || source->faces.empty()) {
        return Refused("Object to Add undefined.");
    }

    // All is built before anything is replaced.
    constexpr std::string_view failed = "No object can be added.";
    const Vec3 point = PointNear(*copy);
    StandAbout(*copy, point);
    StandAbout(*source, point);
    const Mesh region = ExtractTaggedFaces(*copy, 1);
    Mesh rest = ExtractTaggedFaces(*copy, 0);
    const bool isInward = IsTurnedInward(scene, *current);
    if (rest == nullptr ||
        (!toSecond && !PlaceBeforeHole(*source, FindHolePlace(*region, isInward)))) {
        return Refused(failed);
    }
    StandAbout(*source, -point); // where the world has room for it, before the band is fitted
    StandAbout(*source, point);
    if (!toSecond && isInward) {
        InvertFaceOrientationAndNormals(*source); // banks hold them with their normals outward
    }
    Mesh band = BuildJunctionMesh(*region, *source);
    if (band == nullptr) {
        return Refused(failed);
    }
    const SceneSelection selection = scene;
    const int status = ObjectOf(scene, *current).status;
    if (!toSecond) {
        TakeInBand(*source, *band);
        band = std::move(source);
    }
    StandAbout(*band, -point);
    band->status = status;
    if (!AddNewObject(scene, current->added, std::move(band))) {
        return TooManyObjects(current->added);
    }
    ReplaceMesh(scene, *current, std::move(rest), ShapeIs::Other);
    if (toSecond) {
        static_cast<SceneSelection&>(scene) = selection;
    } else {
        scene.faceSelectMode = false;
        scene.vertexSelectMode = true;
    }
    return Done("JUNCTION TO OBJECT");
}
