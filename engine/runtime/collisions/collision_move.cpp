#include "engine/runtime/collisions/collision_move.h"

#include <algorithm>
#include <cmath>

#include "engine/animation/keyframe_track.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/collision_shapes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/surfacing/remeshed_surfaces.h"
#include "engine/physics/props.h"
#include "engine/physics/static_meshes.h"
#include "engine/runtime/collisions/mesh_probe.h"
#include "engine/scene/scene_record.h"

namespace {

// ---- The body

std::unique_ptr<CollisionMoveBody> MakeBody(const Object3D& source) {
    auto body = std::make_unique<CollisionMoveBody>();
    body->meshStamp = source.changed.Stamp();
    std::shared_ptr<Object3D> mesh = DuplicateObject3D(source);
    PutObject(*mesh, {});
    for (ObjectFace& face : mesh->faces) {
        face.tag = 0;
    }
    Prop& prop = body->prop;
    SetPropShapeFullMesh(prop);
    SetPropRadius(prop, ObjectRadius(*mesh));
    SetPropMass(prop, 1);
    SetPropRestitution(prop, 0);
    prop.boundingTree = BuildBoundingTree(*mesh, 0, 0);
    ComputePropInertia(prop);
    constexpr int mostExactFaces = 5000, coarseCells = 15;
    if (FaceCount(*mesh) > mostExactFaces) {
        if (std::shared_ptr<Object3D> coarse = RemodelizeDelaunay(*mesh, {.cells = coarseCells})) {
            mesh = std::move(coarse);
        }
    }
    ComputeFaceBoundingSpheres(*mesh);
    prop.reducedMesh = std::move(mesh);
    return body;
}

// ---- What is around it

using Triangle = std::array<Vec3, 3>;

struct Region {
    Vec3 min, max;
};

// The faces of a mesh that reach into the region. `inward`: their fronts are their backs.
void GatherFaces(const Object3D& mesh, const Mat4& placement, bool inward, const Region& region,
                 std::vector<Triangle>& found) {
    Mat4 toObject;
    Mat4Inverse(toObject, placement);
    const Vec3 middle = Transformed((region.min + region.max) * 0.5f, toObject);
    const float reach = 0.5f * Vec3Length(region.max - region.min);
    const Vec3 around = {reach, reach, reach};
    for (const int face :
         FindFacesInBox(mesh, middle - around, middle + around, FacePositions::Stored)) {
        Triangle corners = FaceCorners(mesh, mesh.faces[face]);
        for (Vec3& corner : corners) {
            corner = Transformed(corner, placement);
        }
        if (inward) {
            std::swap(corners[1], corners[2]);
        }
        found.push_back(corners);
    }
}

// Sleeping objects have no faces, and stay asleep.
Object3D GatherObstacles(const SceneRecord& scene, int addedObject, const Region& region) {
    std::vector<Triangle> triangles;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& mesh = ObjectOf(scene, {false, i});
        GatherFaces(mesh, StandingPlacement(mesh), IsStoredInsideOut(scene, {false, i}), region,
                    triangles);
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (i != addedObject && !scene.addedStates[i].noCollide) {
            GatherFaces(MeshOf(scene, {true, i}), StandingPlacement(*scene.addedObjects[i]), false,
                        region, triangles);
        }
    }
    Object3D obstacles;
    const int count = static_cast<int>(triangles.size());
    AllocateVerticesAndFaces(obstacles, 3 * count, count);
    for (int i = 0; i < count; i++) {
        for (int corner = 0; corner < 3; corner++) {
            SetPosition(obstacles.vertices[3 * i + corner], triangles[i][corner]);
        }
        SetFaceIndices(obstacles.faces[i], 3 * i, 3 * i + 1, 3 * i + 2);
    }
    return obstacles;
}

// ---- The move

struct Obstructed {
    PhysicsWorld world;
    const StaticMeshCollider* collider = nullptr;
    CollisionWorker worker;

    bool Touches(Prop& prop, CollisionMode mode) {
        RefreshPropWorldState(prop);
        worker.contactPoints.clear();
        return CollidePropWithStaticMesh(world, 0, *collider, mode, worker);
    }
    // A long move could jump over a thin wall.
    bool CrossesFace(const Vec3& from, const Vec3& to) const {
        constexpr float atEdges = -1e-4f;
        return std::ranges::any_of(collider->worldMesh.faces, [&](const WorldFace& face) {
            const float start = FaceDistance(face, from), end = FaceDistance(face, to);
            return start > 0 && end <= 0 &&
                   FaceHolds(face, from + (to - from) * (start / (start - end)), atEdges);
        });
    }
    // Contacts show only while the middle of the body is in front of the faces: so on the way, too.
    bool IsWayFree(Prop& prop, const Vec3& way) {
        constexpr float partsOfRadius = 4, mostParts = 64;
        const Vec3 start = prop.position;
        const float parts =
            std::clamp(std::ceil(partsOfRadius * Vec3Length(way) / prop.radius), 1.0f, mostParts);
        for (float part = 1; part <= parts; part++) {
            prop.position = start + way * (part / parts);
            if (Touches(prop, CollisionMode::Test)) {
                return false;
            }
        }
        return !CrossesFace(start, start + way);
    }
};

constexpr int pushSteps = 50;

// Takes what leads into the contacts off the step's way, and turns their push into forces for the
// next step.
void AnswerContacts(Prop& prop, const std::vector<ContactPoint>& contacts, Vec3& way) {
    constexpr float bounce = 1.5f;
    const auto stepsPerContact = pushSteps / static_cast<float>(contacts.size());
    for (const ContactPoint& contact : contacts) {
        const Vec3& normal = contact.normal;
        way -= normal * std::min(Vec3Dot(normal, way), 0.0f);
        const Vec3 arm = contact.point - prop.position;
        const float speed = Vec3Dot(prop.velocity + Cross(prop.angularVelocity, arm), normal);
        if (speed < 0) {
            const Vec3 turn = Transformed(Cross(arm, normal), prop.worldInverseInertia);
            const float yielding = prop.inverseMass + Vec3Dot(Cross(turn, arm), normal);
            const Vec3 force = normal * (-bounce * speed / yielding * stepsPerContact);
            prop.forceAccumulator += force;
            prop.torqueAccumulator += Cross(arm, force);
        }
    }
}

void PushStep(Obstructed& obstructed, Prop& prop, const Vec3& push) {
    constexpr float stepTime = 1.0f / pushSteps;
    const Vec3 before = prop.position;
    const Quat orientationBefore = prop.orientation;
    prop.position += prop.velocity * stepTime;
    prop.velocity += prop.forceAccumulator * (stepTime * prop.inverseMass);
    TurnOrientation(prop.orientation, prop.angularVelocity, stepTime);
    prop.angularVelocity +=
        Transformed(prop.torqueAccumulator, prop.worldInverseInertia) * stepTime;
    prop.forceAccumulator = push;
    prop.torqueAccumulator = {};

    prop.stepStartPosition = before;
    prop.stepEndPosition = prop.position;
    prop.swept = false;
    if (!obstructed.Touches(prop, CollisionMode::Contacts)) {
        return;
    }
    Vec3 way = prop.position - before;
    const float length = Vec3Length(way);
    AnswerContacts(prop, obstructed.worker.contactPoints, way);
    // The more of the way is left, the more of the turn.
    constexpr float shortest = 0.00001f, leastShare = 4.0f / 7;
    const float left = length >= shortest ? std::min(Vec3Length(way) / length, 1.0f) : 1;
    const float share = leastShare + (1 - leastShare) * left;
    prop.position = before + way * share;
    const Quat turned = prop.orientation;
    QuatSlerp(prop.orientation, orientationBefore, turned, share);
}

} // namespace

void MovePhysicCollision(SceneRecord& scene, int addedObject, const Vec3& displacement,
                         std::unique_ptr<CollisionMoveBody>& body) {
    Object3D& object = *scene.addedObjects[addedObject];
    const Object3D& mesh = MeshOf(scene, {true, addedObject});
    if (!body || body->meshStamp != mesh.changed.Stamp()) {
        body = MakeBody(mesh);
    }
    Prop& prop = body->prop;
    const ObjectPlace place = PlaceOf(object);
    prop.position = place.position;
    QuatFromEulerDegrees(prop.orientation, place.rotation.x, place.rotation.y, place.rotation.z);
    ResetPropMotion(prop);

    constexpr float roomAround = 1.5f; // radii
    const Vec3 start = prop.position, end = start + displacement;
    const float reach = roomAround * prop.radius;
    const Region region = {{std::min(start.x, end.x) - reach, std::min(start.y, end.y) - reach,
                            std::min(start.z, end.z) - reach},
                           {std::max(start.x, end.x) + reach, std::max(start.y, end.y) + reach,
                            std::max(start.z, end.z) + reach}};
    Object3D obstacles = GatherObstacles(scene, addedObject, region);
    Obstructed obstructed;
    obstructed.collider = AddStaticMeshToWorld(obstructed.world, obstacles, 0.5f, 0.1f);
    obstructed.world.props = {&prop};

    if (obstructed.IsWayFree(prop, displacement)) {
        PutObject(object, {end, place.rotation});
        return;
    }
    prop.position = start;
    prop.forceAccumulator = displacement;
    for (int step = 0; step < pushSteps; step++) {
        PushStep(obstructed, prop, displacement);
    }
    Mat4 turn;
    Vec3 rotation;
    Mat4ToEulerDegrees(GetPropOrientationMatrix(prop, turn), rotation.x, rotation.y, rotation.z);
    PutObject(object, {prop.position, rotation});
}
