#include "engine/edit/shaping/navigation_meshes.h"

#include <algorithm>
#include <cmath>

#include "engine/edit/shaping/part_boxes.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/runtime/volumes/metaball_field.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

constexpr int navigationStatus2 = 10; // lit, and throws no shadow

// ---- Markers

std::string MarkerName(ObjectRef object) {
    return (object.added ? "NAVADD" : "NAV") + std::to_string(object.index);
}

void PlaceMarker(SceneRecord& scene, Mesh mesh) {
    mesh->status = exteriorStatus;
    mesh->status2 = navigationStatus2;
    ResetFaceMarks(*mesh);
    ComputeVertexNormals(*mesh);
    mesh->sceneId = scene.currentGroup;
    mesh->changed = true;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        Object3D& old = ObjectOf(scene, {true, i});
        if (old.name == mesh->name) {
            PutObject(old, PlaceOf(*mesh));
            ReplaceAddedObject(scene, i, std::move(mesh));
            return;
        }
    }
    AddAddedObject(scene, std::move(mesh));
}

// All of them, or none.
Outcome PlaceMarkers(SceneRecord& scene, std::vector<Mesh> markers) {
    const auto isNew = [&](const Mesh& marker) {
        return std::ranges::find(scene.addedObjects, marker->name, &Object3D::name) ==
               scene.addedObjects.end();
    };
    if (AddedObjectCount(scene) + std::ranges::count_if(markers, isNew) > maximumSceneObjects) {
        return TooManyObjects(true);
    }
    for (Mesh& marker : markers) {
        PlaceMarker(scene, std::move(marker));
    }
    return markers.empty() ? NothingToDo() : Done();
}

// Markers are for all the selected objects, and never for each other.
std::vector<ObjectRef> ObjectsToMark(const SceneRecord& scene) {
    std::vector<ObjectRef> objects = Targets(scene);
    std::erase_if(objects, [&](ObjectRef object) {
        return object.added && ObjectOf(scene, object).name.starts_with("NAV");
    });
    return objects;
}

// ---- Upright boxes

// The angle around the vertical of the longest side that lies more or less flat.
float YawOfFaces(const Object3D& mesh) {
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(mesh, 1);
    float longest = 0, yaw = 0;
    for (int axis = 0; axis < 3; axis++) {
        const Vec3& direction = box->axes[axis];
        const float flat =
            std::hypot(direction.x, direction.z) * (box->maxExtent[axis] - box->minExtent[axis]);
        if (flat > longest) {
            longest = flat;
            yaw = std::atan2(direction.z, direction.x);
        }
    }
    return yaw;
}

// Around the vertices that the chosen faces use, in the frame that is turned by the yaw.
Mesh BuildUprightBox(const std::vector<Vec3>& points, float yaw, float shrink) {
    const Vec3 along = {std::cos(yaw), 0, std::sin(yaw)}, across = {-along.z, 0, along.x};
    Vec3 min = {1e30f, 1e30f, 1e30f}, max = min * -1;
    for (const Vec3& p : points) {
        const Vec3 q = {Vec3Dot(p, along), p.y, Vec3Dot(p, across)};
        min = {std::min(min.x, q.x), std::min(min.y, q.y), std::min(min.z, q.z)};
        max = {std::max(max.x, q.x), std::max(max.y, q.y), std::max(max.z, q.z)};
    }
    const Vec3 border = (max - min) * shrink;
    min += border;
    max -= border;
    auto box = std::make_unique<Object3D>();
    CreateBoxMeshFromCorners(*box, min.x, min.y, min.z, max.x, max.y, max.z);
    for (ObjectVertex& vertex : box->vertices) {
        const Vec3 p = Position(vertex);
        SetPosition(vertex, along * p.x + across * p.z + Vec3{0, p.y, 0});
    }
    return box;
}

Mesh BuildNavigationBox(const Object3D& shown, const Object3D& source,
                        const NavigationBoxOptions& options) {
    constexpr float borderShare = 0.1f;
    Mesh mesh = DuplicateObject3D(shown);
    PutObject(*mesh, {{}, StandingRotation(source)});
    // In the world, but turned back by what the marker keeps of the source's rotation.
    Mat4 placement = StandingPlacement(*mesh), uprightTurn, back;
    Mat4RotateEulerDegrees(uprightTurn, 0, StandingRotation(source).y, 0);
    Mat4Inverse(back, uprightTurn);
    Mat4PostMultiply(placement, back);
    BakeMatricesIntoObject(*mesh, placement, placement);
    PutObject(*mesh, {});

    const bool takesMarked =
        options.kind == NavigationBox::SelectedFaces && HasSelectedFaces(*mesh);
    std::vector<Vec3> points;
    for (ObjectFace& face : mesh->faces) {
        const bool isTaken = options.kind == NavigationBox::OtherTextures
                                 ? face.nt != options.texture
                                 : !takesMarked || face.mark != 0;
        face.tag = isTaken ? 1 : 0;
        if (isTaken) {
            for (const Vec3& corner : FaceCorners(*mesh, face)) {
                points.push_back(corner);
            }
        }
    }
    if (points.empty()) {
        return nullptr;
    }
    const bool isTight = options.kind != NavigationBox::Bounds;
    Mesh box = BuildUprightBox(points, isTight ? YawOfFaces(*mesh) : 0, isTight ? borderShare : 0);
    SetAllFaceTextures(*box, noTexture);
    PutObject(*box, {PlaceOf(source).position, {0, StandingRotation(source).y, 0}});
    return box;
}

// Along the longest sides of each box, of equal ones along all. The tubes are thin, as their fields
// add up.
Mesh BuildTubes(const std::vector<PartBox>& boxes, float radius, const JobControl& control) {
    constexpr float potentialShare = 36, strengthShare = 0.6f, cellShare = 1 / 7.0f;
    constexpr float mapDistance = 100, asLong = 1 - 1e-3f;
    MetaballField field = {.potential = potentialShare / radius,
                           .cellSize = radius * cellShare,
                           .centreOnMean = false,
                           .envmap = false};
    for (const PartBox& box : boxes) {
        std::array<float, 3> lengths;
        std::ranges::transform(box.halves, lengths.begin(), Vec3Length);
        for (int axis = 0; axis < 3; axis++) {
            if (lengths[axis] >= asLong * std::ranges::max(lengths)) {
                const float strength = strengthShare * lengths[axis];
                MetaballAddTube(field, box.centre - box.halves[axis], box.centre + box.halves[axis],
                                strength, strength);
            }
        }
    }
    CalculateMetaballs(field, [&] { return !control.cancelled; });
    return field.object.faces.empty()
               ? nullptr
               : MergeCloseVertices(field.object, TINY_EPSILON, mapDistance, true);
}

struct ShellWork {
    OrientedBoxes detail;
    std::vector<Mesh> meshes; // copies, with the names of their markers
    std::vector<Mesh> markers;
    bool hasTooManyFaces = false;
};

void BuildShells(ShellWork& work, JobControl& control) {
    constexpr int64_t maximumFaces = 4'000'000; // of all markers
    int64_t faceCount = 0;
    for (size_t i = 0; i < work.meshes.size() && !control.cancelled; i++) {
        const Object3D& mesh = *work.meshes[i];
        const std::vector<PartBox> boxes = FindPartBoxes(mesh, work.detail != OrientedBoxes::Low);
        Mesh shell = work.detail == OrientedBoxes::Meta
                         ? BuildTubes(boxes, ObjectRadius(mesh), control)
                         : BuildPartBoxes(boxes, 1);
        ReportProgress(&control,
                       static_cast<float>(i + 1) / static_cast<float>(work.meshes.size()));
        if (shell == nullptr) {
            continue;
        }
        faceCount += FaceCount(*shell);
        if (faceCount > maximumFaces) {
            work.hasTooManyFaces = true;
            return;
        }
        PutObject(*shell, PlaceOf(mesh));
        shell->name = mesh.name;
        work.markers.push_back(std::move(shell));
    }
}

} // namespace

Outcome CreateNavMeshes(Edit& edit, const NavigationBoxOptions& options) {
    std::vector<Mesh> markers;
    for (const ObjectRef object : ObjectsToMark(edit.scene)) {
        const Object3D& shown = MeshOf(edit.scene, object);
        if (Mesh box = BuildNavigationBox(shown, ObjectOf(edit.scene, object), options)) {
            box->name = MarkerName(object);
            markers.push_back(std::move(box));
        }
    }
    return PlaceMarkers(edit.scene, std::move(markers));
}

Outcome CreateOrientedBoxesNavMesh(Edit& edit, OrientedBoxes detail) {
    SceneRecord& scene = edit.scene;
    if (scene.vertexSelectMode) {
        return NothingToDo();
    }
    ShellWork work = {.detail = detail};
    for (const ObjectRef object :
         scene.faceSelectMode ? CurrentTarget(scene) : ObjectsToMark(scene)) {
        Object3D& mesh = ObjectOf(scene, object);
        EnsureObjectLoaded(mesh);
        if (mesh.impostorIndex < 0 && !mesh.faces.empty()) {
            work.meshes.push_back(DuplicateObject3D(mesh));
            work.meshes.back()->name = MarkerName(object);
        }
    }
    return Later("Nav Meshes...", std::move(work), BuildShells, [](Edit& later, ShellWork& done) {
        return done.hasTooManyFaces ? TooManyFaces()
                                    : PlaceMarkers(later.scene, std::move(done.markers));
    });
}
