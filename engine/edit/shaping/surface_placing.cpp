#include "engine/edit/shaping/surface_placing.h"

#include <algorithm>

#include "engine/animation/bone_pose.h"
#include "engine/animation/posed_vertices.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/outer_meshes.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/cutting/object_cutters.h"
#include "engine/modeller/deforming/draping.h"
#include "engine/modeller/modelling/border_flattening.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// What goes into the vertices of a copy.
Mat4 OwnShape(const Edit& edit) {
    const SurfacePlacing& settings = edit.bench.shares.Get<SurfacePlacing>();
    Mat4 matrix;
    if (IsReplicateInstance(edit)) {
        return matrix; // it has its source's size
    }
    Mat4Scale(matrix, settings.toolScale, settings.toolScale, settings.toolScale);
    Mat4Translate(matrix, settings.toolOffsetX, 0, settings.toolOffsetZ);
    return matrix;
}

// How the copy stands: its own +y points into the surface.
Mat4 Stand(Edit& edit, const SurfaceSpot& spot, bool sinks) {
    const SurfacePlacing& settings = edit.bench.shares.Get<SurfacePlacing>();
    const float scale = IsReplicateInstance(edit) ? 1 : settings.toolScale;
    const float height = sinks ? 0 : HighestVertexY(*ShapeOfReplicate(edit)) * scale;
    Mat4 turn, stand;
    Mat4RotateEulerDegrees(turn, settings.toolAngleX, settings.toolAngleY, 0);
    Mat4OrientYAlong(stand, spot.point + spot.normal * height, -spot.normal);
    return Chained(turn, stand);
}

// The faces in the plane of this one that are near the copy, as one flat region. Null: none.
Mesh FindRegion(const Object3D& surface, const SurfaceSpot& spot, float reach, bool wholePart,
                bool& isSimplified) {
    constexpr int mostFaces = 12; // before the region is simplified
    Mesh copy = DuplicateObject3D(surface);
    ComputeVertexNormals(*copy);
    TransformObjectVertices(*copy);
    for (ObjectFace& face : copy->faces) {
        face.tag = 0;
    }
    if (wholePart) {
        BuildFaceNeighbours(*copy);
        TagFacesRecursive(*copy, spot.face, spot.face, 1);
    } else {
        const ObjectFace& hit = copy->faces[spot.face];
        const Vec3 normal = hit.normal, corner = Position(copy->vertices[hit.n0]);
        for (ObjectFace& face : copy->faces) {
            const std::array<Vec3, 3> corners = FaceCalcCorners(*copy, face);
            const bool isNear = std::ranges::any_of(corners, [&](const Vec3& each) {
                return Vec3Length(each - spot.point) < 2 * reach;
            });
            const Vec3 way = Position(copy->vertices[face.n0]) - corner;
            const bool isInPlane = Vec3Dot(face.normal, normal) > 1 - SMALL_EPSILON &&
                                   std::abs(Vec3Dot(way, normal)) < SMALL_EPSILON;
            face.tag = isNear && isInPlane ? 1 : 0;
        }
        copy->faces[spot.face].tag = 1;
    }
    Mesh region = ExtractTaggedFaces(*copy, 1);
    isSimplified = FaceCount(*region) > mostFaces;
    if (isSimplified) {
        for (ObjectFace& face : region->faces) {
            face.tag = 0;
        }
        ComputeVertexNormals(*region);
        if (Mesh simple = MergeCoplanarFaces(*region); simple && !simple->faces.empty()) {
            region = std::move(simple);
        }
        for (ObjectFace& face : region->faces) {
            face.tag = 1;
        }
    }
    return region;
}

// It takes the copy's place in the world, with the origin in the middle of its box.
Mesh CutToRegion(const Object3D& copy, const Object3D& region, ReplicateCut kind) {
    constexpr float weldMapDistance = 0.001f;
    Mesh cut = CutObjectByTaggedRegion(copy, region);
    if (cut == nullptr || cut->faces.empty()) {
        return nullptr;
    }
    Vec3 centre;
    CenterObjectOnBounds(*cut, centre);
    PutObject(*cut, {centre, {}});
    if (kind == ReplicateCut::Flatten) {
        FlattenEdges(*cut, {});
    } else if (kind == ReplicateCut::ShortFlatten) {
        FlattenEdges(*cut, {.zone = shortFlattenZone});
    }
    Mesh welded = MergeCloseVerticesWith(*cut, TINY_EPSILON, weldMapDistance);
    if (welded != nullptr) {
        PutObject(*welded, PlaceOf(*cut));
    }
    return welded;
}

Outcome JoinFigure(Edit& edit, ObjectRef figure, const SurfaceSpot& spot, Object3D& copy) {
    Object3D& mesh = ObjectOf(edit.scene, figure);
    const ObjectVertex& corner = mesh.vertices[mesh.faces[spot.face].n0];
    Mat4 toFigure = PlacementIn(mesh, copy);
    if (Skeleton* skeleton = BendingSkeleton(edit.scene, figure)) {
        ComputeRestPose(*skeleton); // others leave the matrices of theirs
        toFigure = Chained(toFigure, Inverted(FirstBoneMatrix(*skeleton, corner)));
    }
    BakeMatricesIntoObject(copy, toFigure, toFigure);
    if (IsStoredInsideOut(edit.scene, figure)) {
        InvertFaceOrientationAndNormals(copy);
    }
    const uint16_t bone = corner.bones[0];
    for (ObjectVertex& vertex : copy.vertices) {
        vertex.bones = {bone, 0, 0, 0};
        vertex.weights = {1, 0, 0, 0};
    }
    MergeObjectInto(mesh, &copy);
    mesh.changed = true;
    return Done("POSE ADDED");
}

} // namespace

Mat4 SurfacePlacement(Edit& edit, const SurfaceSpot& spot, bool sinks) {
    return Chained(OwnShape(edit), Stand(edit, spot, sinks));
}

Outcome PlaceOnSurface(Edit& edit, const SurfaceSpot& spot, const SurfaceCopy& options) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    Mesh copy = CopyOfReplicate(edit);
    if (!current || copy == nullptr) {
        return NothingToDo();
    }
    if (spot.face < 0 || spot.face >= FaceCount(MeshOf(edit.scene, *current))) {
        return NothingToDo();
    }
    const Mat4 stand = Stand(edit, spot, options.sinks);
    PutObject(*copy, {TranslationOf(stand), {}});
    SetObjectRotationFromMatrix(*copy, stand);
    if (!copy->objectText.empty()) {
        return AddPlacedCopy(edit, std::move(copy)); // an instance
    }
    BakeMatricesIntoObject(*copy, OwnShape(edit), {});
    if (options.isFlat) {
        FlattenEdges(*copy, {});
    }

    if (IsFigure(edit.scene, *current)) {
        return JoinFigure(edit, *current, spot, *copy);
    }
    const Mesh surface = CopyOfShown(edit.scene, *current);
    bool isSimplified = false;
    if (options.cut != ReplicateCut::None) {
        const Mesh region =
            FindRegion(*surface, spot, 2 * ObjectRadius(*copy), options.wholePart, isSimplified);
        copy = CutToRegion(*copy, *region, options.cut);
        if (copy == nullptr) {
            return Refused("Nothing of the replicate lies over this part.");
        }
        copy->name = "SINGLE";
    } else if (options.follows) {
        const DrapeSurface ground = {.object = *surface,
                                     .side = IsStoredInsideOut(edit.scene, *current) ? -1.0f : 1.0f,
                                     .whole = options.reachesFar};
        const std::optional<ObjectRef> group =
            options.mindsGroup ? PlacedGroup(edit) : std::nullopt;
        const Mat4 placement = StandingPlacement(*copy);
        if (!(group ? DrapeIntoSingleGroup(*copy, placement, spot.normal, ground,
                                           ObjectOf(edit.scene, *group))
                    : DrapeVerticesOnSurface(*copy, placement, spot.normal, ground))) {
            return Refused("Nothing of the replicate lies over the surface.");
        }
        ComputeVertexNormals(*copy);
    }
    copy->changed = true;
    Outcome outcome = AddPlacedCopy(edit, std::move(copy));
    const ObjectId target = StateOf(edit.scene, *current).id;
    if (isSimplified && IsDone(outcome) &&
        std::exchange(edit.bench.shares.Get<SurfacePlacing>().optimizedObject, target) != target) {
        outcome.message =
            "The reference object to apply contains more than 6 quads, it's optimized.";
    }
    return outcome;
}
