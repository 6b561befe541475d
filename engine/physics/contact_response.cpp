#include "engine/physics/contact_response.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>

#include "engine/physics/pair_contacts.h"
#include "engine/physics/planes.h"
#include "engine/physics/props.h"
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
        if (contact.depth <= shallowest * muchDeeper &&
            std::none_of(contacts.begin(), contacts.begin() + kept,
                         [&](const auto& other) { return Coincide(contact, other, near); })) {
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
        if (!AreNear(world, index, candidate.prop)) {
            continue;
        }
        const Prop& other = *world.props[candidate.prop];
        const bool mutual = AnswersProps(world, other);
        if (!MayCollide(prop, candidate, other) ||
            (mutual && !FindsForBoth(world, index, candidate.prop))) {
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
    worker.envelope = ContactMargin(prop.radius);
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
    if (!prop.swept) { // or it goes back to the surface
        for (ContactPoint& contact : worker.contactPoints) {
            contact.gap = worker.envelope - contact.depth;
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

// What of a body the water sees from below, with the ways from its middle to two of its sides. A
// ball has none: it is lifted in its middle.
struct CrossSection {
    float area = 0;
    Vec3 toFront, toSide;
};

CrossSection FindCrossSection(const Prop& prop) {
    if (prop.shapeKind == PropShape::Sphere || !prop.boundingTree) {
        return {prop.radius * prop.radius};
    }
    const BoundingTreeNode& box = *prop.boundingTree;
    std::array<Vec3, 3> sides;
    int steepest = 0;
    float steepness = 0;
    for (int i = 0; i < 3; i++) {
        const Vec3 axis = Transformed(box.axes[i], prop.rotationMatrix);
        sides[i] = axis * box.maxExtent[i];
        if (std::abs(axis.y) > steepness) {
            steepness = std::abs(axis.y);
            steepest = i;
        }
    }
    const int u = (steepest + 1) % 3, v = (steepest + 2) % 3;
    return {box.maxExtent[u] * box.maxExtent[v], sides[u], sides[v]};
}

// Lifts the corners of the section that are in the water, so that a raft lies level. The distance
// to the surface is positive in the water.
void Float(const PhysicsWorld& world, Prop& prop, const Vec4& surface, const Vec3& up,
           float viscosity) {
    const float time = world.subStepTime;
    const CrossSection section = FindCrossSection(prop);
    // A light one is lifted to the surface, not thrown out of the water.
    const float longer = std::max(time / usualSubStepTime, 1.0f);
    const float most = 0.25f * prop.mass / (usualSubStepTime * longer * longer);
    const float lift = 4 * std::min(section.area, most) / usualSubStepTime;
    float wetShare = 0;
    for (const float front : {-1.0f, 1.0f}) {
        for (const float side : {-1.0f, 1.0f}) {
            const Vec3 arm = section.toFront * front + section.toSide * side;
            // Where the force acts. With the depth from before the way there, bodies would bob ever
            // higher.
            const Vec3 velocity = prop.velocity + Cross(prop.angularVelocity, arm);
            const float depth = PlaneDistance(surface, prop.position + arm + velocity * time);
            if (depth > 0) {
                // Water takes more to sink into than it gives back, or bodies would jump on it.
                const float rising = std::clamp(Vec3Dot(velocity, up), -1.0f, 1.0f);
                const Vec3 force =
                    up * (lift / 4 * std::min(depth, prop.radius) * (1 - 0.5f * rising));
                prop.forceAccumulator += force;
                prop.torqueAccumulator += Cross(arm, force);
                wetShare += 0.25f;
            }
        }
    }
    const float kept = 0.999f - std::min(viscosity * 0.1f, 1.0f) * 0.0075f;
    const float keep = std::pow(kept, wetShare * time / usualSubStepTime);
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
    for (const PhysicsPlane& plane : world.planes) {
        if (plane.response < 0) {
            Float(world, prop, plane.equation, {0, -1, 0}, -plane.response);
        }
    }
    for (const StaticMeshCollider& water : world.staticMeshes) {
        if (water.restitution >= 0) {
            continue;
        }
        const Surfacing surface = FindWaterSurface(water, prop.position, worker.nearFaces);
        if (surface.face != nullptr) {
            Vec3 down = surface.face->normal;
            down *= down.y > 0 ? 1.0f : -1.0f;
            const Vec3 point = {prop.position.x, surface.y, prop.position.z};
            Float(world, prop, {down.x, down.y, down.z, -Vec3Dot(down, point)}, -down,
                  -water.restitution);
        }
    }
}

} // namespace

bool MayCollide(const Prop& prop, const PairCandidate& candidate, const Prop& other) {
    const bool sameGroup = prop.linked && other.linked && other.linkGroup == prop.linkGroup;
    return !candidate.linked && !prop.collisionOff && !other.collisionOff &&
           (!sameGroup || prop.collidesWithGroup || other.collidesWithGroup);
}

void FindPropBoxes(PhysicsWorld& world) {
    world.propBoxes.clear();
    for (const Prop* prop : world.props) {
        Vec3 middle = prop->position, reach = {prop->radius, prop->radius, prop->radius};
        if (prop->shapeKind != PropShape::Sphere && prop->boundingTree) {
            const BoundingTreeNode& box = *prop->boundingTree;
            middle = Transformed(box.centre, prop->collisionMatrix);
            reach = {};
            for (int i = 0; i < 3; i++) {
                const Vec3 side = Transformed(box.axes[i], prop->rotationMatrix) * box.maxExtent[i];
                reach += {std::abs(side.x), std::abs(side.y), std::abs(side.z)};
            }
        }
        // Turned boxes with a margin on their sides reach farther than that.
        const float margin = 2 * (ContactMargin(prop->radius) + wakingReach);
        reach += {margin, margin, margin};
        world.propBoxes.push_back({middle - reach, middle + reach});
    }
}

bool MayTouch(const PhysicsWorld& world, int index) {
    const Prop& prop = *world.props[index];
    if (prop.resting) {
        return false;
    }
    const auto& candidates = world.pairCandidates[index];
    const float reach = PropReach(prop) + ContactMargin(prop.radius);
    return prop.fluid || !world.staticMeshes.empty() ||
           std::any_of(candidates.begin(), candidates.end(),
                       [](const PairCandidate& candidate) { return !candidate.linked; }) ||
           std::any_of(world.planes.begin(), world.planes.end(), [&](const PhysicsPlane& plane) {
               return plane.response < 0 || PlaneDistance(plane.equation, prop.position) < reach;
           });
}

void CollidePropJob(const PhysicsWorld& world, int index, CollisionWorker& worker) {
    Prop& prop = *world.props[index];
    assert(!prop.resting && world.subStepTime > 0);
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
