#include "engine/edit/clouds/point_editing.h"

#include <algorithm>

#include "engine/edit/core/fixed_messages.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/clouds/cloud_cells.h"
#include "engine/modeller/clouds/point_normals.h"
#include "engine/modeller/remeshing/cloud_volume.h"
#include "engine/modeller/surfacing/remeshed_surfaces.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr std::string_view workCaption = "POINT CLOUD...";

// The current world object, outside a multiple selection.
std::optional<ObjectRef> CurrentCloud(const SceneRecord& scene) {
    const std::vector<ObjectRef> target = SingleTarget(scene);
    const bool isCloud = !target.empty() && !target.front().added &&
                         !ObjectOf(scene, target.front()).vertices.empty();
    return isCloud ? std::optional(target.front()) : std::nullopt;
}

struct CloudWork {
    std::vector<Vec3> points, normals;
    std::vector<uint8_t> chosen; // empty: it could not be found out
};

using ComputeCloud = std::function<void(CloudWork&, JobControl&)>;
using ApplyToCloud = std::function<Outcome(Edit&, Object3D&, const CloudWork&)>;

Outcome ChangeCloudLater(Edit& edit, const ComputeCloud& compute, const ApplyToCloud& apply) {
    const std::optional<ObjectRef> cloud = CurrentCloud(edit.scene);
    if (!cloud) {
        return NothingToDo();
    }
    CloudWork work;
    for (const ObjectVertex& vertex : ObjectOf(edit.scene, *cloud).vertices) {
        work.points.push_back(Position(vertex));
        work.normals.push_back(vertex.normal);
    }
    return Later(workCaption, std::move(work), compute,
                 [cloud = *cloud, apply](Edit& later, const CloudWork& done) {
                     return apply(later, ObjectOf(later.scene, cloud), done);
                 });
}

void SelectVerticesFromNowOn(SceneRecord& scene) {
    scene.vertexSelectMode = true;
    scene.faceSelectMode = false;
}

Outcome SelectChosen(Edit& edit, Object3D& mesh, const std::vector<uint8_t>& chosen,
                     std::string_view tip) {
    for (size_t i = 0; i < chosen.size(); i++) {
        mesh.vertices[i].keyFlag = chosen[i] != 0 ? 1 : mesh.vertices[i].keyFlag;
    }
    SelectVerticesFromNowOn(edit.scene);
    return Done(tip);
}

Outcome SelectOpposed(Edit& edit, Object3D& mesh, const CloudWork& work) {
    return work.chosen.empty() ? Refused(cannotApplyMessage)
                               : SelectChosen(edit, mesh, work.chosen, "FALSE NORMALS POINT CLOUD");
}

// Empty: no surface comes of the cloud, or the operation was cancelled.
std::vector<uint8_t> FindAgainstMeshing(const CloudWork& work, const CloudMeshing& meshing,
                                        int cellsOfShortestSide, float limit, JobControl& control) {
    // The faces look the way of the normals, so these have to agree with each other.
    const std::vector<uint8_t> opposed = FindOpposedNormals(work.points, work.normals, &control);
    if (opposed.empty()) {
        return {};
    }
    Object3D cloud;
    cloud.vertices.resize(work.points.size());
    for (size_t i = 0; i < work.points.size(); i++) {
        SetPosition(cloud.vertices[i], work.points[i]);
        cloud.vertices[i].normal = opposed[i] != 0 ? -work.normals[i] : work.normals[i];
    }
    constexpr int cells = 30, finerCells = 45;
    const std::unique_ptr<Object3D> surface =
        meshing.fromPoints
            ? ReconstructPointCloudSurface(
                  cloud, {.cells = meshing.quality > 1 ? finerCells : cells, .control = &control})
            : RemeshByVolume(cloud, meshing.quality, &control);
    if (surface == nullptr || control.cancelled) {
        return {};
    }
    ComputeVertexNormals(*surface);
    return FindNormalsAgainstSurface(work.points, work.normals, *surface, cellsOfShortestSide,
                                     limit);
}

void FindOpposed(CloudWork& work, JobControl& control) {
    work.chosen = FindOpposedNormals(work.points, work.normals, &control);
}

} // namespace

Outcome ResetCloudNormals(Edit& edit) {
    const std::optional<ObjectRef> cloud = CurrentCloud(edit.scene);
    if (!cloud) {
        return NothingToDo();
    }
    for (ObjectVertex& vertex : ObjectOf(edit.scene, *cloud).vertices) {
        vertex.normal = {};
    }
    ObjectOf(edit.scene, *cloud).changed = true;
    return Done("RESET NORMALS POINT CLOUD");
}

Outcome EstimateCloudNormals(Edit& edit) {
    const auto estimate = [](CloudWork& work, JobControl& control) {
        work.normals = EstimateOutwardNormals(work.points, &control);
    };
    const auto apply = [](Edit&, Object3D& mesh, const CloudWork& work) {
        // Those of bare clouds point out; in a mesh they look where its faces do.
        ComputeVertexNormalsNoKeys(mesh);
        for (size_t i = 0; i < work.normals.size(); i++) {
            Vec3& normal = mesh.vertices[i].normal;
            normal = work.normals[i] * (Vec3Dot(work.normals[i], normal) < 0 ? -1.0f : 1.0f);
        }
        mesh.changed = true;
        return Done("NORMALS POINT CLOUD");
    };
    return ChangeCloudLater(edit, estimate, apply);
}

Outcome InvertCloudNormals(Edit& edit) {
    const std::optional<ObjectRef> cloud = CurrentCloud(edit.scene);
    if (!cloud) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, *cloud);
    const bool takesAll = !HasSelectedVertices(mesh);
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.normal = takesAll || vertex.keyFlag != 0 ? -vertex.normal : vertex.normal;
    }
    mesh.changed = true;
    return Done("INVERT POINT CLOUD NORMALS");
}

Outcome CorrectCloudNormals(Edit& edit) {
    return ChangeCloudLater(edit, FindOpposed, [](Edit&, Object3D& mesh, const CloudWork& work) {
        for (size_t i = 0; i < work.chosen.size(); i++) {
            Vec3& normal = mesh.vertices[i].normal;
            normal = work.chosen[i] != 0 ? -normal : normal;
        }
        mesh.changed = true;
        return Done("VOXEL NORMALS CORRECTION");
    });
}

Outcome CorrectNormalsByMeshing(Edit& edit, const CloudMeshing& meshing) {
    const auto correct = [meshing](CloudWork& work, JobControl& control) {
        constexpr int rounds = 4, cells = 128;
        constexpr float limit = -0.1f;
        for (int round = 0; round < rounds && !control.cancelled; round++) {
            work.chosen = FindAgainstMeshing(work, meshing, cells, limit, control);
            for (size_t i = 0; i < work.chosen.size(); i++) {
                work.normals[i] = work.chosen[i] != 0 ? -work.normals[i] : work.normals[i];
            }
            control.progress = static_cast<float>(round + 1) / rounds;
            if (std::ranges::count(work.chosen, 1) == 0) {
                break; // so the next rounds would find none either
            }
        }
    };
    return ChangeCloudLater(edit, correct, [](Edit&, Object3D& mesh, const CloudWork& work) {
        if (work.chosen.empty()) {
            return Refused(cannotApplyMessage);
        }
        for (size_t i = 0; i < work.normals.size(); i++) {
            mesh.vertices[i].normal = work.normals[i];
        }
        mesh.changed = true;
        return Done("MESH NORMALS CORRECTION");
    });
}

Outcome SelectSparsePoints(Edit& edit, int limit) {
    const auto find = [limit](CloudWork& work, JobControl&) {
        work.chosen = FindSparsePoints(work.points, limit);
    };
    return ChangeCloudLater(edit, find, [](Edit& later, Object3D& mesh, const CloudWork& work) {
        return SelectChosen(later, mesh, work.chosen, "DENSITY POINT CLOUD");
    });
}

Outcome SelectOpposedNormals(Edit& edit) {
    return ChangeCloudLater(edit, FindOpposed, SelectOpposed);
}

Outcome SelectOpposedNormalsByMeshing(Edit& edit, const CloudMeshing& meshing) {
    const auto find = [meshing](CloudWork& work, JobControl& control) {
        constexpr int cells = 100;
        constexpr float limit = -0.42f;
        work.chosen = FindAgainstMeshing(work, meshing, cells, limit, control);
    };
    return ChangeCloudLater(edit, find, SelectOpposed);
}

Outcome DeleteSelectedPoints(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty() || !edit.scene.vertexSelectMode) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    std::vector<int> kept;
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (mesh.vertices[i].keyFlag == 0) {
            kept.push_back(i);
        }
    }
    if (kept.empty() || kept.size() == mesh.vertices.size()) {
        return NothingToDo();
    }
    KeepVertices(mesh, kept);
    return Done("DELETE VERTICES");
}

Outcome AddPointZero(Edit& edit, const Vec3& place) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    Mat4 toObject;
    Mat4Inverse(toObject, StandingPlacement(mesh));
    const Vec3 position = Transformed(place, toObject);

    ObjectVertex vertex;
    SetPosition(vertex, position);
    mesh.vertices.insert(mesh.vertices.begin(), vertex);
    for (VertexKey& key : mesh.keys) {
        key.vertices.insert(key.vertices.begin(), {position, {}});
    }
    for (ObjectFace& face : mesh.faces) {
        SetFaceIndices(face, face.n0 + 1, face.n1 + 1, face.n2 + 1);
    }
    mesh.edgeList.clear();
    mesh.sortWindow = -1;
    mesh.changed = true;
    return Done("POINT ZERO");
}
