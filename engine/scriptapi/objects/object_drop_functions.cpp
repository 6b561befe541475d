// Putting objects down on the ground and on each other, and what the last test has met.

#include "engine/game/thread_shares.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/clone_places.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/objects/shown_meshes.h"

namespace {

Mat4 PlacementOf(const Vec3& position, const Vec3& rotation) {
    Mat4 placement;
    Mat4RotateEulerDegreesVec(placement, rotation);
    Mat4TranslateVec(placement, position);
    return placement;
}

// Of the object when it has the position and rotation of the arguments 2 and 3.
std::optional<Vec3> LowestPoint(const ScriptCall& call, const Object3D& object) {
    const Mat4 placement = PlacementOf(call.Vector(2), call.Vector(3));
    std::optional<Vec3> lowest;
    for (const ObjectVertex& vertex : object.vertices) {
        const Vec3 point = Transformed(Position(vertex), placement);
        lowest = !lowest || point.y > lowest->y ? point : lowest;
    }
    return lowest;
}

struct Support {
    Object3D& mesh;
    int index = 0;
    std::optional<Mat4> placement; // none: a world object, where it was calculated last
};

// The faces on the segment, each with its distance from the start.
std::vector<FaceMeeting> FacesOnSegment(const Support& support, const Vec3& from, const Vec3& to) {
    if (!support.placement) {
        return FindFacesOnProbe(support.mesh, MakeFaceProbe(from, to));
    }
    Mat4 inverse;
    Mat4Inverse(inverse, *support.placement);
    return FindFacesOnSegment(support.mesh, Transformed(from, inverse), Transformed(to, inverse));
}

Vec3 NormalOf(const Support& support, int face) {
    const ObjectFace& met = support.mesh.faces[face];
    Mat4 rotation;
    return support.placement
               ? Transformed(met.normal, Mat4RotationPart(*support.placement, rotation))
               : met.calcNormal;
}

// Finds the highest floor above or below the object's lowest point.
int32_t TestPlacement(const ScriptCall& call, const Object3D& object, const Support& support) {
    constexpr float flatEnough = 0.3f;
    const std::optional<Vec3> lowest = LowestPoint(call, object);
    if (!lowest) {
        return 0;
    }
    const Vec3 reach = {0, CachedRadius(support.mesh), 0}, top = *lowest - reach;
    const bool isInsideOut =
        !support.placement && IsStoredInsideOut(CurrentScene(call), {false, support.index});
    const float up = isInsideOut ? 1 : -1;
    std::optional<FaceMeeting> highest;
    for (const FaceMeeting& meeting : FacesOnSegment(support, top, *lowest + reach)) {
        if (up * NormalOf(support, meeting.face).y > flatEnough &&
            (!highest || meeting.distance < highest->distance)) {
            highest = meeting;
        }
    }
    if (!highest) {
        return 0;
    }
    const Vec3 point = top + Vec3{0, highest->distance, 0};
    ThreadShare<CollisionResult>(call) = {point, NormalOf(support, highest->face), point - *lowest,
                                          highest->face};
    ThreadShare<LastHit>(call) = {.lastHitWorldIndex = support.index}; // whatever its table
    return 1;
}

int32_t TestOnWorld(ScriptCall& call) {
    UseCalculatedPlaces(*call.session, CurrentScene(call));
    const Object3D* object = FindAddedMesh(call, 0);
    Object3D* ground = FindWorldMesh(call, 1);
    return object != nullptr && ground != nullptr &&
           TestPlacement(call, *object, {*ground, call.Int(1)});
}

int32_t TestOnAdded(ScriptCall& call) {
    const Object3D* object = FindAddedMesh(call, 0);
    Object3D* ground = FindAddedMesh(call, 1);
    return object != nullptr && ground != nullptr &&
           TestPlacement(call, *object,
                         {*ground, call.Int(1), PlacementOf(call.Vector(4), call.Vector(5))});
}

int32_t TestOnClone(ScriptCall& call) {
    const Clone* clone = CloneAt(call, 1);
    const Object3D* object = clone != nullptr && clone->kind == CloneKind::AddedObject
                                 ? FindAddedMesh(call, 0)
                                 : nullptr;
    if (object == nullptr) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    if (!IsAddedObject(scene, clone->source)) {
        return call.Fail(noSuchAddedObject, 0);
    }
    const ObjectPlace place = PlaceOf(*clone);
    return TestPlacement(call, *object,
                         {MeshOf(scene, {true, clone->source}), clone->source,
                          PlacementOf(place.position, place.rotation)});
}

template <bool isAdded>
int32_t DropOnWorld(ScriptCall& call) {
    const Object3D* ground = FindMeshToRead(call, FindWorldMesh, true);
    const Object3D* mesh = (isAdded ? FindAddedMesh : FindWorldMesh)(call, 1);
    Object3D* object = (isAdded ? AddedObjectAt : WorldObjectAt)(call, 1);
    if (ground == nullptr || mesh == nullptr) {
        return 0;
    }
    const Vec3 place = StandingPosition(*object), reach = {0, call.Float(2), 0};
    const std::optional<RayHit> hit =
        RayHitsObject(*ground, place - reach, place + reach, place - reach);
    RememberHit(call, {false, call.Int(0)}, hit);
    if (hit) {
        object->y = hit->point.y - (mesh->vertices.empty() ? 0 : MaxVertexY(*mesh));
        if (object->placedByMatrix) {
            object->placementMatrix[13] = object->y;
        }
    }
    return hit.has_value();
}

template <Vec3 CollisionResult::*value>
int32_t GetHitVector(ScriptCall& call) {
    call.SetVector(0, ThreadShare<CollisionResult>(call).*value);
    return 0;
}

int32_t GetHitFace(ScriptCall& call) {
    return ThreadShare<CollisionResult>(call).lastHitFace;
}

constexpr ScriptHandler handlers[] = {
    {"addedOnWorldPlacementGround", TestOnWorld},
    {"addedOnAddedPlacementGround", TestOnAdded},
    {"addedOnClonePlacementGround", TestOnClone},
    {"placeAddedOn", DropOnWorld<true>},
    {"placeObjectOn", DropOnWorld<false>},
    {"pointI", GetHitVector<&CollisionResult::lastHitPoint>},
    {"normalI", GetHitVector<&CollisionResult::lastHitNormal>},
    {"resultI", GetHitVector<&CollisionResult::lastHitResult>},
    {"faceI", GetHitFace},
};

} // namespace

void BindObjectsObjectDropFunctions(Session& session) {
    BindHandlers(session, handlers);
}
