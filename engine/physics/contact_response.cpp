#include "engine/physics/contact_response.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <tuple>

#include "engine/physics/pair_contacts.h"
#include "engine/physics/planes.h"
#include "engine/physics/static_meshes.h"

namespace {

// ---- Finding contacts

// Leaves out the normals along which a body is deep inside the other, as they don't tell where it
// came from, and points that nearly coincide. All contacts are with the same obstacle.
void KeepTellingContacts(std::vector<ContactPoint>& contacts, float radius) {
    constexpr float muchDeeper = 2;
    const float near = 0.05f * radius;
    float shallowest = std::numeric_limits<float>::max();
    for (const ContactPoint& contact : contacts) {
        shallowest = std::min(shallowest, contact.depth);
    }
    size_t kept = 0;
    for (const ContactPoint& contact : contacts) {
        const auto isNear = [&](const ContactPoint& other) {
            return Vec3LengthSquared(contact.point - other.point) < near * near &&
                   Vec3Dot(contact.normal, other.normal) > 0.99f;
        };
        if (contact.depth <= shallowest * muchDeeper &&
            std::none_of(contacts.begin(), contacts.begin() + kept, isNear)) {
            contacts[kept++] = contact;
        }
    }
    contacts.resize(kept);
}

void KeepContacts(int prop, bool mutual, CollisionWorker& worker) {
    for (const ContactPoint& contact : worker.contactPoints) {
        worker.foundContacts.push_back({contact, prop, mutual});
    }
    worker.contactPoints.clear();
}

bool AnswersProps(const PhysicsWorld& world, const Prop& prop) {
    return !prop.resting && !prop.collisionOff && prop.position.y < world.floorLevel;
}

// Of two props that both answer, the lower one finds the contacts for both: so they stand in the
// list from the ground up.
bool FindsForBoth(const PhysicsWorld& world, int index, int other) {
    const float lower = (world.props[index]->position.y - world.props[other]->position.y) *
                        (world.gravity < 0 ? -1.0f : 1.0f);
    return lower > 0 || (lower == 0 && index < other);
}

void FindPropContacts(const PhysicsWorld& world, int index, CollisionWorker& worker) {
    const Prop& prop = *world.props[index];
    for (const PairCandidate& candidate : world.pairCandidates[index]) {
        const Prop& other = *world.props[candidate.prop];
        const bool mutual = AnswersProps(world, other);
        if (candidate.linked || (mutual && !FindsForBoth(world, index, candidate.prop)) ||
            (prop.linked && other.linked && other.linkGroup == prop.linkGroup &&
             !prop.collidesWithGroup && !other.collidesWithGroup)) {
            continue;
        }
        worker.envelope = ContactMargin(std::min(prop.radius, other.radius));
        if (DispatchCollisionPair(world, index, candidate.prop, CollisionMode::Contacts, worker)) {
            KeepTellingContacts(worker.contactPoints, std::min(prop.radius, other.radius));
        }
        KeepContacts(index, mutual, worker);
    }
}

void FindGroundContacts(const PhysicsWorld& world, int index, CollisionWorker& worker) {
    const Prop& prop = *world.props[index];
    worker.envelope = prop.shapeKind == PropShape::Sphere ? 0 : ContactMargin(prop.radius);
    for (int plane = 0; plane < static_cast<int>(world.planes.size()); plane++) {
        if (world.planes[plane].response >= 0) {
            CollidePropWithPlane(world, index, plane, CollisionMode::Contacts, worker);
        }
    }
    for (const StaticMeshCollider& collider : world.staticMeshes) {
        if (collider.restitution >= 0) {
            CollidePropWithStaticMesh(world, index, collider, CollisionMode::Contacts, worker);
        }
    }
    KeepContacts(index, false, worker);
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
    const float drag = std::min(world.fluidViscosity, prop.mass); // stops it, and no more
    prop.forceAccumulator -= prop.velocity * (drag * perTime);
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
    // A light one is lifted to the surface, not thrown out of the water.
    const float area = std::min(section.area, 0.25f * prop.mass / world.subStepTime);
    const Vec3 force = lift * (area * sunk / world.subStepTime);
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
    const Vec3 down = {0, reach, 0};
    CollectFacesNearLine(water, position - down, position + down, nearFaces);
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
    // Where the force acts. With the depth from before the way there, bodies would bob ever higher.
    const Vec3 position = prop.position + prop.velocity * world.subStepTime;
    for (const PhysicsPlane& plane : world.planes) {
        const float depth = plane.response < 0 ? PlaneDistance(plane.equation, position) : 0;
        if (depth > 0) {
            Float(world, prop, section, depth, {0, -4, 0}, -plane.response);
        }
    }
    for (const StaticMeshCollider& water : world.staticMeshes) {
        if (water.restitution >= 0) {
            continue;
        }
        const Surfacing surface = FindWaterSurface(water, position, worker.nearFaces);
        const float depth = surface.face != nullptr ? position.y - surface.y : 0;
        if (depth > 0) {
            const Vec3& normal = surface.face->normal;
            Float(world, prop, section, depth * std::abs(normal.y), normal, -water.restitution);
        }
    }
}

// ---- Answering contacts

// A body during the answers: its speeds as they will be after the next sub-step's forces.
struct Body {
    Vec3 velocity, angularVelocity;
    float inverseMass = 0;
};

// One direction of a push at a contact, and what a push of 1 does.
struct PushRow {
    Vec3 direction;
    Vec3 armA, armB;   // arm x direction
    Vec3 turnA, turnB; // change of the angular speeds
    float mobility = 0;
    float strength = 0; // of the push so far
};

struct Contact {
    int a = 0;
    int b = -1; // takes its part of the push; -1: the obstacle stands firm
    Vec3 obstacleVelocity;
    float friction = 0;
    float leavingSpeed = 0;      // with which the bodies have to part at least
    std::array<PushRow, 3> rows; // along the normal, and across it
};

struct Material {
    float restitution = 0, friction = 0;
};

Material MaterialOf(const PhysicsWorld& world, const FoundContact& found) {
    const int other = found.point.other;
    switch (found.point.kind) {
        case ContactKind::Plane:
            return {world.planes[other].response, world.planes[other].friction};
        case ContactKind::StaticMesh:
            return {world.staticMeshes[other].restitution, world.staticMeshes[other].friction};
        default:
            break;
    }
    const Prop &a = *world.props[found.prop], &b = *world.props[other];
    if (!found.mutual) {
        return {b.restitution, b.friction};
    }
    return {(a.restitution + b.restitution) / 2, (a.friction + b.friction) / 2};
}

void Record(PhysicsWorld& world, const ContactPoint& contact, int prop, int other,
            float normalSpeed) {
    if (!world.recordContacts || normalSpeed >= 0) {
        return;
    }
    const bool withProp = contact.kind == ContactKind::Prop;
    PhysicsContact record;
    record.kind = withProp                             ? PhysicsContact::Kind::Prop
                  : contact.kind == ContactKind::Plane ? PhysicsContact::Kind::Plane
                                                       : PhysicsContact::Kind::StaticMesh;
    record.flags = PhysicsContact::Always;
    if ((withProp && world.props[other]->moving) || normalSpeed > -0.1f) {
        record.flags |= PhysicsContact::Soft;
    }
    record.point = contact.point;
    record.prop = prop;
    record.other = other;
    record.normalSpeed = normalSpeed;
    world.contacts.push_back(record);
}

// What the contact means for the prop beside the push.
void NoteContact(PhysicsWorld& world, const ContactPoint& contact, int index, int other,
                 const Vec3& normal) {
    Prop& prop = *world.props[index];
    if (!prop.touchesGround && !prop.touchesProp) {
        prop.support = -1;
    }
    if (contact.kind != ContactKind::Prop) {
        prop.touchesGround = true;
    } else {
        prop.touchesProp = true;
        if (prop.position.y < world.props[other]->position.y) {
            prop.support = other;
        }
    }
    const float into = Vec3Dot(prop.displacement, normal);
    if (into < 0) {
        prop.displacement -= normal * into;
    }
}

Vec3 PlaceOf(const Prop& prop) {
    return prop.swept ? prop.sweptPosition : prop.position;
}

PushRow MakeRow(const PhysicsWorld& world, const Contact& contact, const Vec3& point,
                const Vec3& direction) {
    PushRow row;
    row.direction = direction;
    const auto add = [&](int index, Vec3& arm, Vec3& turn) {
        const Prop& prop = *world.props[index];
        arm = Cross(point - PlaceOf(prop), direction);
        turn = Transformed(arm, prop.worldInverseInertia);
        row.mobility += prop.inverseMass + Vec3Dot(arm, turn);
    };
    add(contact.a, row.armA, row.turnA);
    if (contact.b >= 0) {
        add(contact.b, row.armB, row.turnB);
    }
    return row;
}

Contact PrepareContact(PhysicsWorld& world, const FoundContact& found) {
    const ContactPoint& point = found.point;
    const Prop& prop = *world.props[found.prop];
    Contact contact;
    contact.a = found.prop;
    Vec3 otherVelocity;
    if (point.kind == ContactKind::Prop) {
        const Prop& other = *world.props[point.other];
        otherVelocity = other.velocity + Cross(other.angularVelocity, point.point - other.position);
        if (found.mutual) {
            contact.b = point.other;
        } else {
            contact.obstacleVelocity = otherVelocity;
        }
    }
    const Vec3 speed =
        prop.velocity + Cross(prop.angularVelocity, point.point - PlaceOf(prop)) - otherVelocity;
    const float normalSpeed = Vec3Dot(speed, point.normal);
    const Material material = MaterialOf(world, found);
    contact.friction = material.friction;
    // Slower than what gravity gives within two sub-steps nothing bounces.
    const float slow = 2 * std::abs(world.gravity) * world.subStepTime;
    contact.leavingSpeed = normalSpeed < -slow ? -material.restitution * normalSpeed : 0;

    Vec3 across;
    Vec3PerpendicularBasis(across, point.normal, 0);
    contact.rows = {MakeRow(world, contact, point.point, point.normal),
                    MakeRow(world, contact, point.point, across),
                    MakeRow(world, contact, point.point, Cross(point.normal, across))};

    NoteContact(world, point, found.prop, point.other, point.normal);
    Record(world, point, found.prop, point.other, normalSpeed);
    if (found.mutual) {
        NoteContact(world, point, point.other, found.prop, -point.normal);
        Record(world, point, point.other, found.prop, normalSpeed);
    }
    return contact;
}

void Push(const PushRow& row, Body& a, Body* b, float strength) {
    a.velocity += row.direction * (strength * a.inverseMass);
    a.angularVelocity += row.turnA * strength;
    if (b != nullptr) {
        b->velocity -= row.direction * (strength * b->inverseMass);
        b->angularVelocity -= row.turnB * strength;
    }
}

// Brings the speed along the row to a value, with a push between the two limits.
void SolveRow(const Contact& contact, PushRow& row, Body& a, Body* b, float speed, float least,
              float most) {
    if (!(row.mobility > 0)) {
        return;
    }
    float now = Vec3Dot(a.velocity - contact.obstacleVelocity, row.direction) +
                Vec3Dot(a.angularVelocity, row.armA);
    if (b != nullptr) {
        now -= Vec3Dot(b->velocity, row.direction) + Vec3Dot(b->angularVelocity, row.armB);
    }
    const float strength = std::clamp(row.strength + (speed - now) / row.mobility, least, most);
    Push(row, a, b, strength - row.strength);
    row.strength = strength;
}

void SolveContact(Contact& contact, std::vector<Body>& bodies) {
    Body& a = bodies[contact.a];
    Body* b = contact.b >= 0 ? &bodies[contact.b] : nullptr;
    constexpr float unlimited = std::numeric_limits<float>::max();
    SolveRow(contact, contact.rows[0], a, b, contact.leavingSpeed, 0, unlimited);
    // Friction holds as far as the push along the normal goes.
    const float hold = contact.friction * contact.rows[0].strength;
    SolveRow(contact, contact.rows[1], a, b, 0, -hold, hold);
    SolveRow(contact, contact.rows[2], a, b, 0, -hold, hold);
}

// ---- Pushes of the last sub-step

auto PairOf(const ContactPush& push) {
    return std::tie(push.kind, push.prop, push.other);
}

bool ComesBefore(const ContactPush& a, const ContactPush& b) {
    return PairOf(a) < PairOf(b);
}

// As it is kept: the force on the lower prop.
ContactPush MakePush(const FoundContact& found, const Vec3& force) {
    const ContactPoint& point = found.point;
    if (point.kind == ContactKind::Prop && point.other < found.prop) {
        return {point.kind, point.other, found.prop, point.point, -force};
    }
    return {point.kind, found.prop, point.other, point.point, force};
}

// Begins with the push that the contact had in the last sub-step. Each push is taken once.
void RepeatPush(PhysicsWorld& world, const FoundContact& found, Contact& contact,
                std::vector<Body>& bodies) {
    const ContactPush now = MakePush(found, {});
    const auto [begin, end] =
        std::equal_range(world.contactPushes.begin(), world.contactPushes.end(), now, ComesBefore);
    float nearest = 0.1f * world.props[found.prop]->radius;
    nearest *= nearest;
    ContactPush* last = nullptr;
    for (auto push = begin; push != end; push++) {
        const float distance = Vec3LengthSquared(push->point - now.point);
        if (distance < nearest && !(push->force == Vec3{})) {
            nearest = distance;
            last = &*push;
        }
    }
    if (last == nullptr) {
        return;
    }
    constexpr float repeated = 0.85f; // with all of it, pushes on wedged bodies would grow
    const float time = repeated * world.subStepTime;
    const Vec3 push = last->force * (now.prop == found.prop ? time : -time);
    last->force = {};
    for (PushRow& row : contact.rows) {
        row.strength = Vec3Dot(push, row.direction);
        Push(row, bodies[contact.a], contact.b >= 0 ? &bodies[contact.b] : nullptr, row.strength);
    }
}

} // namespace

void CollidePropJob(const PhysicsWorld& world, int index, CollisionWorker& worker) {
    Prop& prop = *world.props[index];
    if (!prop.collisionOff) {
        FindPropContacts(world, index, worker);
    }
    if (prop.collidesWithGround) {
        FindGroundContacts(world, index, worker);
    }
    if (prop.fluid) {
        PullFluid(world, prop);
    }
    FloatInWater(world, prop, worker);
}

void AnswerContacts(PhysicsWorld& world, const std::vector<FoundContact>& found) {
    constexpr int rounds = 10;
    const float time = world.subStepTime;
    std::vector<Body> bodies;
    bodies.reserve(world.props.size());
    for (const Prop* prop : world.props) {
        bodies.push_back(
            {prop->velocity + prop->forceAccumulator * (time * prop->inverseMass),
             prop->angularVelocity +
                 Transformed(prop->torqueAccumulator, prop->worldInverseInertia) * time,
             prop->inverseMass});
    }
    std::vector<Contact> contacts;
    contacts.reserve(found.size());
    for (const FoundContact& contact : found) {
        contacts.push_back(PrepareContact(world, contact));
        RepeatPush(world, contact, contacts.back(), bodies);
    }
    for (int round = 0; round < rounds; round++) {
        for (Contact& contact : contacts) {
            SolveContact(contact, bodies);
        }
    }

    // The pushes become forces of the next sub-step.
    const float perTime = 1 / time;
    const auto push = [&](int index, const Vec3& force, const Vec3& torque) {
        Prop& prop = *world.props[index];
        if (std::isfinite(Vec3LengthSquared(force)) && std::isfinite(Vec3LengthSquared(torque))) {
            prop.forceAccumulator += force;
            prop.torqueAccumulator += torque;
        }
    };
    world.contactPushes.clear();
    for (size_t i = 0; i < contacts.size(); i++) {
        const Contact& contact = contacts[i];
        Vec3 force;
        for (const PushRow& row : contact.rows) {
            const float strength = row.strength * perTime;
            push(contact.a, row.direction * strength, row.armA * strength);
            if (contact.b >= 0) {
                push(contact.b, row.direction * -strength, row.armB * -strength);
            }
            force += row.direction * strength;
        }
        world.contactPushes.push_back(MakePush(found[i], force));
    }
    std::stable_sort(world.contactPushes.begin(), world.contactPushes.end(), ComesBefore);
}
