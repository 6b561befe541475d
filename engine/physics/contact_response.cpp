#include "engine/physics/contact_response.h"

#include <algorithm>
#include <cmath>

#include "engine/physics/pair_contacts.h"
#include "engine/physics/planes.h"
#include "engine/physics/static_meshes.h"

namespace {

constexpr float restingSpeed = 1e-5f; // below it bodies don't bounce

// ---- Answering one contact

// Of a body or the ground, as the other one meets it.
struct Surface {
    float restitution = 0, friction = 0;
};

// How easily a push at the arm moves the body along the normal.
float Mobility(const Prop& prop, const Vec3& arm, const Vec3& normal, const Vec3& along) {
    const Vec3 turn = Transformed(Cross(arm, normal), prop.worldInverseInertia);
    return Vec3Dot(along, Cross(turn, arm));
}

// The push leans against the way that the body slides.
Vec3 PushDirection(const Vec3& speed, const Vec3& normal, float friction) {
    Vec3 slide = speed - normal * Vec3Dot(speed, normal);
    if (Vec3LengthSquared(slide) > 1) {
        Vec3Normalize(slide);
    }
    Vec3 direction = normal - slide * friction;
    Vec3Normalize(direction);
    return direction;
}

struct Answer {
    const PhysicsWorld& world;
    Prop& prop;
    int index = 0;
    Vec3 position; // of the prop, after a sweep
    CollisionWorker& worker;

    Vec3 SpeedAt(const Vec3& arm) const { return prop.velocity + Cross(prop.angularVelocity, arm); }

    // Adds the push to the forces of the next sub-step.
    void Push(const Vec3& arm, const Vec3& direction, float strength, int contacts) const {
        const Vec3 force =
            direction * (strength / (static_cast<float>(contacts) * world.subStepTime));
        if (std::isfinite(Vec3LengthSquared(force))) {
            prop.forceAccumulator += force;
            prop.torqueAccumulator += Cross(arm, force);
        }
    }
    void Rest() const { prop.forceAccumulator = prop.torqueAccumulator = {}; }

    void Record(const ContactPoint& contact, PhysicsContact::Kind kind, float normalSpeed,
                bool soft = false) const {
        if (world.recordContacts) {
            const int flags = PhysicsContact::Always |
                              (soft || std::abs(normalSpeed) < 0.1f ? PhysicsContact::Soft : 0);
            worker.contacts.push_back({kind, static_cast<uint8_t>(flags), contact.point, index,
                                       contact.other, normalSpeed});
        }
    }
};

// Against something that stands still.
void AnswerFixed(const Answer& answer, const ContactPoint& contact, const Surface& surface,
                 int contacts, float& normalSpeed) {
    const Vec3 arm = contact.point - answer.position;
    const Vec3 speed = answer.SpeedAt(arm);
    normalSpeed = Vec3Dot(speed, contact.normal);
    if (normalSpeed >= 0) {
        return;
    }
    if (normalSpeed > -restingSpeed) {
        answer.Rest();
        return;
    }
    const Vec3 direction = PushDirection(speed, contact.normal, surface.friction);
    const float mobility = Mobility(answer.prop, arm, contact.normal, contact.normal) +
                           answer.prop.inverseMass * Vec3Dot(direction, contact.normal);
    if (mobility > 0) {
        answer.Push(arm, direction, -(surface.restitution + 1) * normalSpeed / mobility, contacts);
    }
}

void AnswerProp(const Answer& answer, const ContactPoint& contact, int contacts) {
    const Prop& prop = answer.prop;
    const Prop& other = *answer.world.props[contact.other];
    if (prop.position.y < other.position.y) {
        answer.prop.support = contact.other;
    }
    const Surface surface = {other.restitution, other.friction};
    float normalSpeed = 0;
    if (!other.moving) {
        AnswerFixed(answer, contact, surface, contacts, normalSpeed);
        if (normalSpeed <= -restingSpeed) {
            answer.Record(contact, PhysicsContact::Kind::Prop, normalSpeed);
        }
        return;
    }

    const Vec3 arm = contact.point - answer.position;
    const Vec3 otherArm = contact.point - other.position;
    const Vec3 speed =
        answer.SpeedAt(arm) - (answer.world.propVelocitySnapshot[contact.other] +
                               Cross(answer.world.propAngularSnapshot[contact.other], otherArm));
    normalSpeed = Vec3Dot(speed, contact.normal);
    if (normalSpeed > -restingSpeed) {
        return;
    }
    const Vec3 direction = PushDirection(speed, contact.normal, surface.friction);
    const float mobility =
        Mobility(other, otherArm, contact.normal, direction) +
        Mobility(prop, arm, contact.normal, contact.normal) +
        (other.inverseMass + prop.inverseMass) * Vec3Dot(direction, contact.normal);
    if (mobility > 0) {
        answer.Push(arm, direction, -(surface.restitution + 1) * normalSpeed / mobility, contacts);
    }
    answer.Record(contact, PhysicsContact::Kind::Prop, normalSpeed, true);
}

void AnswerGround(const Answer& answer, const ContactPoint& contact, int contacts) {
    const bool onPlane = contact.kind == ContactKind::Plane;
    const PhysicsWorld& world = answer.world;
    const Surface surface = onPlane ? Surface{world.planes[contact.other].response,
                                              world.planes[contact.other].friction}
                                    : Surface{world.staticMeshes[contact.other].restitution,
                                              world.staticMeshes[contact.other].friction};
    float normalSpeed = 0;
    AnswerFixed(answer, contact, surface, contacts, normalSpeed);
    if (normalSpeed < 0) {
        answer.Record(contact,
                      onPlane ? PhysicsContact::Kind::Plane : PhysicsContact::Kind::StaticMesh,
                      normalSpeed);
    }
}

// ---- Finding all contacts

void FindPropContacts(const PhysicsWorld& world, int index, CollisionWorker& worker) {
    Prop& prop = *world.props[index];
    for (const PairCandidate& candidate : world.pairCandidates[index]) {
        const Prop& other = *world.props[candidate.prop];
        const bool sameGroup =
            other.linked && other.linkGroup == prop.linkGroup && !prop.collidesWithGroup;
        if (!candidate.linked && !sameGroup &&
            DispatchCollisionPair(world, index, candidate.prop, CollisionMode::Contacts, worker)) {
            prop.touchesProp = true;
        }
    }
}

void FindGroundContacts(const PhysicsWorld& world, int index, CollisionWorker& worker) {
    Prop& prop = *world.props[index];
    for (int plane = 0; plane < static_cast<int>(world.planes.size()); plane++) {
        if (world.planes[plane].response >= 0 &&
            CollidePropWithPlane(world, index, plane, CollisionMode::Contacts, worker)) {
            prop.touchesGround = true;
        }
    }
    for (const StaticMeshCollider& collider : world.staticMeshes) {
        if (collider.restitution >= 0 &&
            CollidePropWithStaticMesh(world, index, collider, CollisionMode::Contacts, worker)) {
            prop.touchesGround = true;
        }
    }
}

// ---- Fluids and water

void PullFluid(const PhysicsWorld& world, Prop& prop) {
    const float perTime = 1 / world.subStepTime;
    for (const int index : world.propOrder) {
        const Prop& other = *world.props[index];
        if (!other.fluid || &other == &prop) {
            continue;
        }
        const Vec3 way = other.position - prop.position;
        const float distance = Vec3Length(way);
        if (distance > prop.radius + other.radius && distance < prop.radius * world.fluidDistance) {
            prop.forceAccumulator +=
                way * (0.035f * prop.fluidViscosity * perTime / (distance * distance));
        }
    }
    prop.forceAccumulator -= prop.velocity * (world.fluidViscosity * perTime);
    prop.forceAccumulator.y += 0.1f * (world.fluidTemperature - prop.fluidTemperature) * perTime;
}

// What of a body the water sees from below, and the arm at which it turns the body.
struct CrossSection {
    float area = 0;
    Vec3 arm;
};

CrossSection FindCrossSection(const Prop& prop) {
    if (prop.boundingTree) {
        const BoundingTreeNode& box = *prop.boundingTree;
        std::array<Vec3, 3> axes;
        std::array<float, 3> steepness;
        for (int i = 0; i < 3; i++) {
            axes[i] = Transformed(box.axes[i], prop.rotationMatrix);
            steepness[i] = std::abs(axes[i].y);
        }
        for (int i = 0; i < 3; i++) {
            const int u = (i + 1) % 3, v = (i + 2) % 3;
            if (steepness[i] > steepness[u] && steepness[i] > steepness[v]) {
                Vec3 arm = axes[u] + axes[v];
                Vec3Normalize(arm);
                return {box.maxExtent[u] * box.maxExtent[v], arm};
            }
        }
    }
    return {prop.radius * prop.radius, {}};
}

// Lifts a body whose middle is this deep in the water.
void Float(const PhysicsWorld& world, Prop& prop, const CrossSection& section, float depth,
           const Vec3& lift, float viscosity) {
    const float sunk = std::min(depth, prop.radius);
    const Vec3 force = lift * (section.area * sunk / world.subStepTime);
    prop.forceAccumulator += force;
    const float speed = Vec3Length(prop.velocity);
    const float arm = prop.radius > 0 ? std::min(0.1f, speed * 0.05f) * sunk / prop.radius : 0;
    prop.torqueAccumulator += Cross(section.arm * arm, force);
    const float keep = 0.999f - std::min(viscosity * 0.1f, 1.0f) * 0.0075f;
    prop.velocity *= keep;
    prop.angularVelocity *= keep;
}

// The face of lowest number above or below the point, and its height there.
struct Surfacing {
    const WorldFace* face = nullptr;
    float y = 0;
};

Surfacing FindWaterSurface(const StaticMeshCollider& water, const Vec3& position,
                           std::vector<int>& nearFaces) {
    constexpr float reach = 100;
    Surfacing found;
    const WorldMesh& mesh = water.worldMesh;
    if (position.x < mesh.boxMin.x || position.x > mesh.boxMax.x || position.z < mesh.boxMin.z ||
        position.z > mesh.boxMax.z) {
        return found;
    }
    CollectFacesNearSphere(water, position, reach, nearFaces);
    int lowest = std::numeric_limits<int>::max();
    for (const int number : nearFaces) {
        const WorldFace& face = mesh.faces[number];
        if (number > lowest || face.normal.y == 0 || position.x < face.boxMin.x ||
            position.x > face.boxMax.x || position.z < face.boxMin.z ||
            position.z > face.boxMax.z) {
            continue;
        }
        const float y = position.y - FaceDistance(face, position) / face.normal.y;
        if (std::abs(y - position.y) < reach &&
            FaceHolds(face, {position.x, y, position.z}, -1e-5f)) {
            found = {&face, y};
            lowest = number;
        }
    }
    return found;
}

void FloatInWater(const PhysicsWorld& world, Prop& prop, CollisionWorker& worker) {
    const CrossSection section = FindCrossSection(prop);
    for (const PhysicsPlane& plane : world.planes) {
        const float depth = plane.response < 0 ? PlaneDistance(plane.equation, prop.position) : 0;
        if (depth > 0) {
            Float(world, prop, section, depth, {0, -4, 0}, -plane.response);
        }
    }
    for (const StaticMeshCollider& water : world.staticMeshes) {
        if (water.restitution >= 0) {
            continue;
        }
        const Surfacing surface = FindWaterSurface(water, prop.position, worker.nearFaces);
        const float depth = surface.face != nullptr ? prop.position.y - surface.y : 0;
        if (depth > 0) {
            const Vec3& normal = surface.face->normal;
            Float(world, prop, section, depth * std::abs(normal.y), normal, -water.restitution);
        }
    }
}

} // namespace

void CollidePropJob(const PhysicsWorld& world, int index, CollisionWorker& worker) {
    Prop& prop = *world.props[index];
    worker.contactPoints.clear();
    if (!prop.collisionOff) {
        FindPropContacts(world, index, worker);
    }
    const int withProps = static_cast<int>(worker.contactPoints.size());
    if (prop.collidesWithGround) {
        FindGroundContacts(world, index, worker);
    }
    const int withGround = static_cast<int>(worker.contactPoints.size()) - withProps;

    if (prop.touchesProp || prop.touchesGround) {
        prop.support = -1;
        const Answer answer = {world, prop, index, prop.swept ? prop.sweptPosition : prop.position,
                               worker};
        for (const ContactPoint& contact : worker.contactPoints) {
            const float into = Vec3Dot(prop.displacement, contact.normal);
            if (into < 0) {
                prop.displacement -= contact.normal * into;
            }
            if (contact.kind == ContactKind::Prop) {
                AnswerProp(answer, contact, withProps);
            } else {
                AnswerGround(answer, contact, withGround);
            }
        }
    }
    if (prop.fluid) {
        PullFluid(world, prop);
    }
    FloatInWater(world, prop, worker);
}
