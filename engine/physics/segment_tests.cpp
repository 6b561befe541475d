#include "engine/physics/segment_tests.h"

#include <cmath>
#include <optional>

#include "engine/mesh/packed_mesh.h"
#include "engine/physics/box_corners.h"
#include "engine/physics/static_meshes.h"

namespace {

// The share of the way at which the segment enters the sphere; none: it misses it, or begins or
// ends too early.
std::optional<float> ShareAtSphere(const Vec3& from, const Vec3& to, const Vec3& centre,
                                   float radius) {
    const Vec3 way = to - from, offset = from - centre;
    const float a = Vec3LengthSquared(way), half = Vec3Dot(way, offset);
    const float root = half * half - a * (Vec3LengthSquared(offset) - radius * radius);
    if (!(root >= 0) || !(a > 0)) {
        return std::nullopt;
    }
    const float share = (-half - std::sqrt(root)) / a;
    return share >= 0 && share <= 1 ? std::optional(share) : std::nullopt;
}

// Through the face from its front, or standing closely in front of it.
std::optional<Vec3> MeetFace(const WorldFace& face, const Vec3& from, const Vec3& to) {
    constexpr float closely = 0.05f;
    const float start = FaceDistance(face, from);
    if (!(start > 0)) {
        return std::nullopt;
    }
    const float end = FaceDistance(face, to);
    if (end < 0) {
        const Vec3 point = from + (to - from) * (start / (start - end));
        if (FaceHolds(face, point, 0)) {
            return point;
        }
    }
    const Vec3 foot = from - face.normal * start;
    if (start < closely && FaceHolds(face, foot, 0)) {
        return foot;
    }
    return std::nullopt;
}

struct SegmentTest {
    const Vec3 &from, &to;
    CollisionMode mode;
    CollisionWorker& worker;
    ContactKind kind;
    int other = 0;

    bool Append(const Vec3& normal, const Vec3& point) const {
        if (mode == CollisionMode::Contacts) {
            worker.contactPoints.push_back({0, normal, point, kind, other});
        }
        return true;
    }
};

bool SphereContact(const SegmentTest& test, const Prop& prop) {
    const std::optional<float> share =
        ShareAtSphere(test.from, test.to, prop.position, prop.radius);
    if (!share) {
        return false;
    }
    const Vec3 point = test.from + (test.to - test.from) * *share;
    Vec3 normal = point - prop.position;
    return Vec3Normalize(normal) > 0 && test.Append(normal, point);
}

// Through the side of the box that the segment enters.
bool BoxContact(const SegmentTest& test, const Prop& prop) {
    const BoundingTreeNode& box = *prop.boundingTree;
    const Vec3 centre = Transformed(box.centre, prop.collisionMatrix);
    for (int axis = 0; axis < 3; axis++) {
        for (const float sign : {1.0f, -1.0f}) {
            const Vec3 normal = Transformed(box.axes[axis], prop.rotationMatrix) * sign;
            const float start = Vec3Dot(normal, test.from - centre) - box.maxExtent[axis];
            const float end = Vec3Dot(normal, test.to - centre) - box.maxExtent[axis];
            if (!(start > 0 && end < 0)) {
                continue;
            }
            const Vec3 point = test.from + (test.to - test.from) * (start / (start - end));
            bool inside = true;
            for (const int side : {(axis + 1) % 3, (axis + 2) % 3}) {
                const Vec3 across = Transformed(box.axes[side], prop.rotationMatrix);
                inside &= std::abs(Vec3Dot(across, point - centre)) <= box.maxExtent[side];
            }
            if (inside) {
                return test.Append(normal, point);
            }
        }
    }
    return false;
}

bool MeshContact(const SegmentTest& test, const Prop& prop) {
    if (!SegmentSphereTest(test.from, test.to, prop.position, prop.radius)) {
        return false;
    }
    const PositionBox way = FindPositionBox(std::array{test.from, test.to});
    const Vec3 near = {0.05f, 0.05f, 0.05f};
    for (const WorldFace& face : prop.worldMesh.faces) {
        if (BoxesOverlap(face.boxMin, face.boxMax, way.min - near, way.max + near)) {
            if (const std::optional<Vec3> point = MeetFace(face, test.from, test.to)) {
                return test.Append(face.normal, *point);
            }
        }
    }
    return false;
}

} // namespace

bool SegmentPlaneContact(const PhysicsWorld& world, const Vec3& from, const Vec3& to, int plane,
                         CollisionMode mode, CollisionWorker& worker) {
    const Vec4& equation = world.planes[plane].equation;
    const float start = PlaneDistance(equation, from), end = PlaneDistance(equation, to);
    const SegmentTest test = {from, to, mode, worker, ContactKind::Plane, plane};
    return start * end < 0 && test.Append({equation.x, equation.y, equation.z},
                                          from + (to - from) * (start / (start - end)));
}

bool SegmentStaticMeshContact(const Vec3& from, const Vec3& to, const StaticMeshCollider& collider,
                              CollisionMode mode, CollisionWorker& worker) {
    constexpr float margin = 0.1f;
    CollectFacesNearSphere(collider, (from + to) * 0.5f, Vec3Length(to - from) * 0.5f + margin,
                           worker.nearFaces);
    const SegmentTest test = {from, to, mode, worker, ContactKind::StaticMesh, collider.index};
    bool touches = false;
    for (const int number : worker.nearFaces) {
        const WorldFace& face = collider.worldMesh.faces[number];
        if (const std::optional<Vec3> point = MeetFace(face, from, to)) {
            touches = test.Append(face.normal, *point);
        }
    }
    return touches;
}

bool SegmentPropContact(const PhysicsWorld& world, const Vec3& from, const Vec3& to, int prop,
                        CollisionMode mode, CollisionWorker& worker) {
    const Prop& body = *world.props[prop];
    const SegmentTest test = {from, to, mode, worker, ContactKind::Prop, prop};
    switch (body.shapeKind) {
        case PropShape::Sphere:
            return SphereContact(test, body);
        case PropShape::TreeBox:
            return body.boundingTree && BoxContact(test, body);
        case PropShape::Mesh:
            return MeshContact(test, body);
        default:
            return false;
    }
}

bool SegmentSphereTest(const Vec3& from, const Vec3& to, const Vec3& centre, float radius) {
    const float reach = radius * radius;
    return Vec3LengthSquared(from - centre) < reach || Vec3LengthSquared(to - centre) < reach ||
           ShareAtSphere(from, to, centre, radius).has_value();
}
