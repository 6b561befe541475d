#include "engine/edit/meshes/replicate_edits.h"

#include <algorithm>

#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/duplication.h"
#include "engine/geometry/surface.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/modeller/modelling/border_flattening.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

// The matrix only stretches, mirrors or turns, so the keys' normals can be made anew.
void Transform(Object3D& mesh, const Mat4& matrix) {
    for (ObjectVertex& vertex : mesh.vertices) {
        SetPosition(vertex, Transformed(Position(vertex), matrix));
    }
    for (VertexKey& key : mesh.keys) {
        for (KeyVertex& vertex : key.vertices) {
            vertex.position = Transformed(vertex.position, matrix);
        }
    }
}

void Change(Object3D& mesh, const ReplicateOptions& options) {
    constexpr int scaleX = 0, scaleY = 5, scaleZ = 10, moveY = 13;
    Mat4 matrix;
    switch (options.change) {
        case ReplicateChange::Flatten:
            FlattenEdges(mesh, {});
            break;
        case ReplicateChange::ShortFlatten:
            FlattenEdges(mesh, {.zone = shortFlattenZone});
            break;
        case ReplicateChange::Lower:
            matrix[scaleY] = 0.75f;
            break;
        case ReplicateChange::Raise:
            matrix[scaleY] = 4.0f / 3;
            break;
        case ReplicateChange::Negate:
            matrix[scaleY] = -1;
            matrix[moveY] = VertexBounds(mesh).max.y;
            if (MakeSurface(mesh).isClosed) { // open reliefs still face upwards
                InvertFaceOrientationAndNormals(mesh);
            }
            break;
        case ReplicateChange::Turn:
            Mat4RotateEulerDegreesVec(matrix, options.turnDegrees);
            break;
        case ReplicateChange::FlipX:
        case ReplicateChange::FlipZ:
            matrix[options.change == ReplicateChange::FlipX ? scaleX : scaleZ] = -1;
            InvertFaceOrientationAndNormals(mesh);
            break;
    }
    Transform(mesh, matrix);
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
}

} // namespace

Outcome ChangeReplicate(Edit& edit, const ReplicateOptions& options) {
    ObjectBanks& banks = *edit.bench.banks;
    if (banks.replicateObject == nullptr) {
        return NothingToDo();
    }
    std::unique_ptr<Object3D> changed = DuplicateObject3D(*banks.replicateObject);
    Change(*changed, options);
    if (options.keepsHistory) {
        RememberReplicate(banks, std::move(changed));
    } else {
        banks.replicateObject = std::move(changed);
        banks.replicateSources.front() = 0;
    }
    return Done();
}

Outcome ChangeReplicateToImpostor(Edit& edit) {
    ObjectBanks& banks = *edit.bench.banks;
    if (banks.replicateObject == nullptr) {
        return NothingToDo();
    }
    for (const ObjectRef object : AllObjects(edit.scene, true)) {
        if (SameTopology(MeshOf(edit.scene, object), *banks.replicateObject)) {
            const ObjectRef source = ShownObject(edit.scene, object);
            banks.replicateSources.front() = StateOf(edit.scene, source).id;
            return Done("ADDED POSE TO IMPOSTOR FOUND !");
        }
    }
    return Done();
}

bool SameTopology(const Object3D& first, const Object3D& second) {
    return first.envMapped == second.envMapped && VertexCount(first) == VertexCount(second) &&
           std::ranges::equal(
               first.faces, second.faces, [](const ObjectFace& a, const ObjectFace& b) {
                   return a.n0 == b.n0 && a.n1 == b.n1 && a.n2 == b.n2 && a.nt == b.nt;
               });
}
