#include "engine/physics/static_meshes.h"

#include <algorithm>
#include <cassert>

#include "engine/geometry/box_tree.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/physics/box_corners.h"
#include "engine/physics/ground_rims.h"
#include "engine/physics/props.h"

namespace {

constexpr float insideTolerance = -1e-5f;

// ---- The tree over the faces

std::shared_ptr<BoxTree> BuildTree(const Object3D& object) {
    WorldMesh inObject;
    PlaceWorldMesh(inObject, object, Mat4{}, true);
    std::vector<PositionBox> boxes;
    boxes.reserve(inObject.faces.size());
    for (const WorldFace& face : inObject.faces) {
        boxes.push_back({face.boxMin, face.boxMax});
    }
    return std::make_shared<BoxTree>(BuildBoxTree(boxes));
}

std::array<float, 3> KeysOf(const Object3D& object) {
    return {static_cast<float>(object.physicsKey1), static_cast<float>(object.physicsKey2),
            object.physicsKeyBlend};
}

// ---- Faces near a prop

// Around a sphere, in the mesh's space.
PositionBox BoxAround(const StaticMeshCollider& collider, const Vec3& centre, float radius) {
    const Mat4& m = collider.toObject;
    const Vec3 middle = Transformed(centre, m);
    const Vec3 reach = {radius * Vec3Length({m[0], m[4], m[8]}),
                        radius * Vec3Length({m[1], m[5], m[9]}),
                        radius * Vec3Length({m[2], m[6], m[10]})};
    return {middle - reach, middle + reach};
}

bool Holds(const PositionBox& outer, const PositionBox& inner) {
    return outer.min.x <= inner.min.x && outer.min.y <= inner.min.y && outer.min.z <= inner.min.z &&
           outer.max.x >= inner.max.x && outer.max.y >= inner.max.y && outer.max.z >= inner.max.z;
}

void CollectFacesNearProp(const PhysicsWorld& world, int prop, const StaticMeshCollider& collider,
                          float radius, std::vector<int>& faces) {
    const PositionBox box = BoxAround(collider, world.props[prop]->position, radius);
    const size_t number = prop * world.staticMeshes.size() + collider.index;
    faces.clear();
    if (number < world.nearFaces.size() && world.nearFaces[number].found &&
        Holds(world.nearFaces[number].room, box)) {
        for (const NearFaces::Face& face : world.nearFaces[number].faces) {
            if (BoxesOverlap(face.box.min, face.box.max, box.min, box.max)) {
                faces.push_back(face.number);
            }
        }
        return;
    }
    ForEachFaceInBounds(*collider.tree, box, [&](int face) { faces.push_back(face); });
}

// ---- One prop against one mesh

struct MeshTest {
    Prop& prop;
    const StaticMeshCollider& collider;
    CollisionMode mode;
    CollisionWorker& worker;
    Vec3 middle;  // of the body
    int face = 0; // the number of the one that is tested

    void Append(float depth, const Vec3& normal, const Vec3& point, int corner = -1) const {
        if (mode == CollisionMode::Contacts) {
            worker.contactPoints.push_back(
                {depth, normal, point, ContactKind::StaticMesh, collider.index, {}, corner});
        }
    }
};

bool SphereTouchesFace(const MeshTest& test, const WorldFace& face, float distance) {
    const Vec3 foot = test.prop.position - face.normal * distance;
    if (!(distance < test.prop.radius + test.worker.envelope) ||
        !FaceHolds(face, foot, insideTolerance)) {
        return false;
    }
    test.Append(test.prop.radius + test.worker.envelope - distance, face.normal, foot);
    return true;
}

// A corner of the body, and how far it is before the face.
struct EdgeEnd {
    int corner;
    const Vec3& point;
    float distance;
};

// Of a way through the face's plane, what is straight before or behind the face.
WayPart PartOverFace(const WorldFace& face, const Vec3& start, const Vec3& way) {
    WayPart part;
    for (int i = 0; i < 3; i++) {
        const Vec3& corner = face.corners[i];
        const Vec3 inward = Cross(face.corners[(i + 1) % 3] - corner, face.normal);
        const float atStart = Vec3Dot(inward, start - corner) - insideTolerance;
        const float gained = Vec3Dot(inward, way);
        if (atStart < 0 && !(atStart + gained >= 0)) {
            return {1, 0};
        }
        if (atStart < 0) {
            part.from = std::max(part.from, -atStart / gained);
        } else if (atStart + gained < 0) {
            part.to = std::min(part.to, -atStart / gained);
        }
    }
    return part;
}

// The contact is where the edge reaches deepest behind the face: at its corner, unless that is
// beside the face.
bool EdgeTouchesFace(const MeshTest& test, const WorldFace& face, const EdgeEnd& a,
                     const EdgeEnd& b) {
    if (!(a.distance * b.distance < 0)) {
        return false;
    }
    const EdgeEnd &before = a.distance < 0 ? b : a, &behind = a.distance < 0 ? a : b;
    const Vec3 way =
        (behind.point - before.point) * (behind.distance / (behind.distance - before.distance));
    const Vec3 crossing = behind.point - way;
    const WayPart part = PartOverFace(face, crossing, way);
    // An edge that lies nearly flat may cross the plane of the ground over one face, and have its
    // corner over the next.
    const float firstDepth = -behind.distance * part.from;
    if (part.IsEmpty() || firstDepth > 2 * test.worker.envelope ||
        GrazesRim(test.collider, test.face, test.prop, test.middle, crossing + way * part.from)) {
        return false;
    }
    test.Append(-behind.distance * part.to, face.normal, crossing + way * part.to, behind.corner);
    return true;
}

bool BoxTouchesFace(const MeshTest& test, const WorldFace& face,
                    const std::array<Vec3, 8>& corners) {
    std::array<float, 8> distances;
    for (int i = 0; i < 8; i++) {
        distances[i] = FaceDistance(face, corners[i]);
    }
    if (!(*std::min_element(distances.begin(), distances.end()) < 0)) {
        return false;
    }
    bool touches = false;
    for (const BoxEdge& edge : boxEdges) {
        touches |=
            EdgeTouchesFace(test, face, {edge.from, corners[edge.from], distances[edge.from]},
                            {edge.to, corners[edge.to], distances[edge.to]});
    }
    return touches;
}

std::array<Vec3, 8> CornersOf(const MeshTest& test, const BoundingTreeNode& node) {
    return BoxCorners(node, test.worker.envelope, test.prop.collisionMatrix);
}

bool TreeTouchesFace(const MeshTest& test, const WorldFace& face, const BoundingTreeNode& node,
                     const std::array<Vec3, 8>& corners) {
    if (!node.front && !node.back) {
        return BoxTouchesFace(test, face, corners);
    }
    MeshTest quick = test;
    quick.mode = CollisionMode::Test;
    if (!BoxTouchesFace(quick, face, corners)) {
        return false;
    }
    const bool front =
        node.front && TreeTouchesFace(test, face, *node.front, CornersOf(test, *node.front));
    const bool back =
        node.back && TreeTouchesFace(test, face, *node.back, CornersOf(test, *node.back));
    return front || back;
}

bool MeshTouchesFace(const MeshTest& test, const WorldFace& face) {
    const WorldMesh& mesh = test.prop.worldMesh;
    const float margin = test.worker.envelope;
    const Vec3 around = {margin, margin, margin};
    if (!BoxesOverlap(mesh.boxMin - around, mesh.boxMax + around, face.boxMin, face.boxMax)) {
        return false;
    }
    std::vector<float>& distances = test.worker.distances;
    distances.clear();
    for (const Vec3& vertex : mesh.vertices) {
        distances.push_back(FaceDistance(face, vertex) - margin);
    }
    const auto isBefore = [](float distance) { return distance >= 0; };
    if (test.prop.boundingTree && std::ranges::none_of(distances, isBefore)) {
        // It is thin and lies flat: its box has edges that go through the face.
        return BoxTouchesFace(test, face, CornersOf(test, *test.prop.boundingTree));
    }
    bool touches = false;
    for (const ObjectEdge& edge : test.prop.reducedMesh->edgeList) {
        const float from = distances[edge.a], to = distances[edge.b];
        if ((from < 0) != (to < 0)) {
            touches |= EdgeTouchesFace(test, face, {edge.a, mesh.vertices[edge.a], from},
                                       {edge.b, mesh.vertices[edge.b], to});
        }
    }
    return touches;
}

// A fast ball would go through the face with its middle now or in the next sub-step, which it still
// falls on. It comes back just far enough: all the way, it would bounce higher each time.
bool BallFellThroughFace(const MeshTest& test, const WorldFace& face, float distance) {
    Prop& prop = test.prop;
    const float way = Vec3Dot(prop.position - prop.stepStartPosition, face.normal);
    const float little = 0.1f * prop.radius;
    const float safe = std::min(little - way, prop.radius);
    const Vec3 foot = prop.position - face.normal * distance;
    if (test.mode != CollisionMode::Contacts || prop.swept || !(distance - way > 0) ||
        !(way < -little) || !(distance < safe) || !FaceHolds(face, foot, insideTolerance)) {
        return false;
    }
    prop.swept = true;
    prop.sweptPosition = foot + face.normal * safe;
    test.Append(test.worker.envelope, face.normal, foot);
    return true;
}

// A thin body that falls flat is before a face at the start of a sub-step, and all behind it at the
// end. It comes back to where its corners, with their margin, reach through the face.
bool FellThroughFace(const MeshTest& test, const WorldFace& face, float distance) {
    Prop& prop = test.prop;
    const Vec3 way = prop.position - prop.stepStartPosition;
    const float start = distance - Vec3Dot(way, face.normal);
    if (test.mode != CollisionMode::Contacts || prop.swept || !(start > 0 && distance <= 0) ||
        !FaceHolds(face, test.middle - way * (distance / (distance - start)), insideTolerance)) {
        return false;
    }
    const float back = 0.5f * test.worker.envelope - distance;
    std::array<Vec3, 8> corners =
        BoxCorners(*prop.boundingTree, test.worker.envelope, prop.collisionMatrix);
    for (Vec3& corner : corners) {
        corner += face.normal * back;
    }
    if (!BoxTouchesFace(test, face, corners)) {
        return false;
    }
    prop.swept = true;
    prop.sweptPosition = prop.position + face.normal * back;
    return true;
}

// The first face that a fast body went through, if any. The line begins behind the body: beyond a
// thin shelf that it bounces off. So its middle has to come from before the face, too.
bool SweptThroughFace(const MeshTest& test, float sunk) {
    Prop& prop = test.prop;
    const Vec3 middle = test.middle - (prop.position - prop.stepStartPosition);
    Vec3 way = prop.stepEndPosition - prop.stepStartPosition;
    if (Vec3Normalize(way) == 0) {
        return false;
    }
    const Vec3 from = prop.stepStartPosition - way * prop.radius;
    const Vec3 to = prop.stepEndPosition + way * prop.radius;
    CollectFacesNearLine(test.collider, from, to, test.worker.nearFaces);
    const WorldFace* first = nullptr;
    float firstShare = 2;
    for (const int number : test.worker.nearFaces) {
        const WorldFace& face = test.collider.worldMesh.faces[number];
        const float start = FaceDistance(face, from), end = FaceDistance(face, to);
        if (!(start > 0 && end < 0 && FaceDistance(face, middle) > -sunk)) {
            continue;
        }
        const float share = start / (start - end);
        if (share < firstShare && FaceHolds(face, from + (to - from) * share, 0)) {
            first = &face;
            firstShare = share;
        }
    }
    if (first == nullptr) {
        return false;
    }
    if (test.mode == CollisionMode::Contacts) {
        const Vec3 point = from + (to - from) * firstShare;
        prop.swept = true;
        prop.sweptPosition = point + first->normal * prop.radius;
        test.Append(-FaceDistance(*first, to), first->normal, point);
    }
    return true;
}

} // namespace

StaticMeshCollider* AddStaticMeshToWorld(PhysicsWorld& world, Object3D& object, float restitution,
                                         float friction) {
    assert(IsSoundMesh(object));
    WaitPhysicsStep(world);
    constexpr int tagsPerMesh = 16384;
    const int index = static_cast<int>(world.staticMeshes.size());
    StaticMeshCollider& collider = world.staticMeshes.emplace_back();
    collider.object = &object;
    collider.restitution = restitution;
    collider.friction = friction;
    collider.active = true;
    collider.index = index;
    collider.position = collider.previousPosition = {object.x, object.y, object.z};
    collider.rotation = collider.previousRotation = {object.rx, object.ry, object.rz};
    for (ObjectFace& face : object.faces) {
        face.tag = index * tagsPerMesh;
    }
    RefreshStaticMeshCollider(collider);
    if (!object.vertices.empty()) {
        world.floorLevel = std::max(world.floorLevel, collider.worldMesh.boxMax.y + 10);
    }
    return &collider;
}

bool StaticMeshChangesShape(const StaticMeshCollider& collider) {
    return KeyCount(*collider.object) > 0 && collider.treeKeys != KeysOf(*collider.object);
}

void RefreshStaticMeshCollider(StaticMeshCollider& collider) {
    collider.matrix = StandingPlacement(*collider.object);
    const bool isNew = !collider.tree;
    if (isNew || StaticMeshChangesShape(collider)) {
        collider.tree = BuildTree(*collider.object);
        collider.treeKeys = KeysOf(*collider.object);
    }
    Mat4Inverse(collider.toObject, collider.matrix);
    PlaceWorldMesh(collider.worldMesh, *collider.object, collider.matrix, true);
    if (isNew && collider.restitution >= 0) {
        collider.rims = FindRims(*collider.object, collider.worldMesh);
    }
    collider.refreshed = true;
}

void CollectFacesNearSphere(const StaticMeshCollider& collider, const Vec3& centre, float radius,
                            std::vector<int>& faces) {
    assert(collider.refreshed);
    faces.clear();
    ForEachFaceInBounds(*collider.tree, BoxAround(collider, centre, radius),
                        [&](int face) { faces.push_back(face); });
}

void CollectFacesNearLine(const StaticMeshCollider& collider, const Vec3& from, const Vec3& to,
                          std::vector<int>& faces) {
    assert(collider.refreshed);
    faces.clear();
    const std::array line = {Transformed(from, collider.toObject),
                             Transformed(to, collider.toObject)};
    ForEachFaceInBounds(*collider.tree, FindPositionBox(line),
                        [&](int face) { faces.push_back(face); });
}

void FindNearFaces(PhysicsWorld& world) {
    const size_t meshes = world.staticMeshes.size();
    world.nearFaces.resize(world.props.size() * meshes);
    constexpr int propsInRange = 32;
    ParallelFor(static_cast<int>(world.props.size()), propsInRange, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const Prop& prop = *world.props[i];
            const Vec3 way = prop.velocity * world.timeStep;
            const float radius = 1.1f * PropReach(prop);
            if (!(Vec3Length(way) < 2 * radius)) {
                continue; // along a long way lie too many
            }
            const Vec3 around = {radius, radius, radius};
            const PositionBox passed =
                FindPositionBox(std::array{prop.position, prop.position + way});
            for (const StaticMeshCollider& collider : world.staticMeshes) {
                if ((prop.resting && !collider.moving) ||
                    !BoxesOverlap(passed.min - around, passed.max + around,
                                  collider.worldMesh.boxMin, collider.worldMesh.boxMax)) {
                    continue;
                }
                NearFaces& near = world.nearFaces[i * meshes + collider.index];
                near.found = true;
                near.room = WidenBox(BoxAround(collider, prop.position, radius),
                                     BoxAround(collider, prop.position + way, radius));
                near.faces.clear();
                ForEachBoxInBounds(*collider.tree, near.room,
                                   [&](int face, const PositionBox& box) {
                                       near.faces.push_back({face, box});
                                   });
            }
        }
    });
}

void ForgetNearFaces(PhysicsWorld& world) {
    for (NearFaces& near : world.nearFaces) {
        near.found = false;
    }
}

bool CollidePropWithStaticMesh(const PhysicsWorld& world, int prop,
                               const StaticMeshCollider& collider, CollisionMode mode,
                               CollisionWorker& worker) {
    assert(collider.refreshed && !(worker.envelope < 0));
    MeshTest test = {*world.props[prop], collider, mode, worker, {}};
    const Prop& body = test.prop;
    const float radius = PropReach(body) + worker.envelope;
    const Vec3 reach = {radius, radius, radius};
    const bool fast = Vec3Length(body.velocity) * world.timeStep > body.radius;
    if (!fast && !BoxesOverlap(body.position - reach, body.position + reach,
                               collider.worldMesh.boxMin, collider.worldMesh.boxMax)) {
        return false;
    }

    CollectFacesNearProp(world, prop, collider, radius, worker.nearFaces);
    const bool isBox = body.shapeKind == PropShape::TreeBox && body.boundingTree;
    const auto corners = isBox ? CornersOf(test, *body.boundingTree) : std::array<Vec3, 8>{};
    // The position may lie at the feet of a body, and so behind the floor that it stands on.
    test.middle = body.shapeKind != PropShape::Sphere && body.boundingTree
                      ? Transformed(body.boundingTree->centre, body.collisionMatrix)
                      : body.position;
    // Figures have their lowest joint, and so the middle of a body, on the floor.
    const float sunk = 0.1f * body.radius;
    bool touches = false;
    for (const int number : worker.nearFaces) {
        const WorldFace& face = collider.worldMesh.faces[number];
        const float distance = FaceDistance(face, test.middle);
        test.face = number;
        if (body.shapeKind == PropShape::Sphere
                ? BallFellThroughFace(test, face, distance)
                : body.boundingTree && FellThroughFace(test, face, distance)) {
            touches = true;
            continue;
        }
        if (!(distance > -sunk)) {
            continue;
        }
        if (body.shapeKind == PropShape::Sphere) {
            touches |= SphereTouchesFace(test, face, distance);
        } else if (isBox) {
            touches |= TreeTouchesFace(test, face, *body.boundingTree, corners);
        } else if (body.shapeKind == PropShape::Mesh && body.reducedMesh) {
            touches |= MeshTouchesFace(test, face);
        }
        if (!collider.rims.empty() && collider.rims[number] != 0) {
            touches |= RimsTouchProp(collider, number, body, mode, worker);
        }
    }
    return touches || (fast && SweptThroughFace(test, sunk));
}
