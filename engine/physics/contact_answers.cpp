#include "engine/physics/contact_answers.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <tuple>

#include "engine/math/joined_items.h"
#include "engine/math/unit_length.h"
#include "engine/physics/props.h"
#include "engine/physics/world_props.h"

namespace {

// A body during the answers: its speeds as they will be after the next sub-step's forces.
struct Body {
    Vec3 velocity, angularVelocity;
    float inverseMass = 0;
};

// One direction of a push at a contact, and what a push of 1 does.
struct PushRow {
    Vec3 direction;
    Vec3 armA, armB;    // arm x direction
    Vec3 turnA, turnB;  // change of the angular speeds
    float mass = 0;     // that the push meets; 0: nothing can move
    float strength = 0; // of the push so far
};

struct Contact {
    int a = 0;
    int b = -1; // takes its part of the push; -1: the obstacle stands firm
    Vec3 obstacleVelocity;
    float friction = 0;
    float normalSpeed = 0;       // before the answer; negative: they approach
    float leavingSpeed = 0;      // with which the bodies have to part at least
    float softness = 0;          // share of its push that gives way in each round
    float partingSpeed = 0;      // that the bodies have from being pushed out of each other
    float mostPull = 0;          // with which that speed is taken back
    bool covered = false;        // another contact at the same place pushes for it
    std::array<PushRow, 3> rows; // along the normal, and across it
};

// ---- What a contact asks for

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

Vec3 PlaceOf(const Prop& prop) {
    return prop.swept ? prop.sweptPosition : prop.position;
}

PushRow MakeRow(const PhysicsWorld& world, const Contact& contact, const Vec3& point,
                const Vec3& direction) {
    PushRow row;
    float mobility = 0;
    row.direction = direction;
    const auto add = [&](int index, Vec3& arm, Vec3& turn) {
        const Prop& prop = *world.props[index];
        arm = Cross(point - PlaceOf(prop), direction);
        turn = Transformed(arm, prop.worldInverseInertia);
        mobility += prop.inverseMass + Vec3Dot(arm, turn);
    };
    add(contact.a, row.armA, row.turnA);
    if (contact.b >= 0) {
        add(contact.b, row.armB, row.turnB);
    }
    row.mass = mobility > 0 ? 1 / mobility : 0;
    return row;
}

// Where the gap is known, the bodies may close it, and what overlaps is slowly pushed apart.
// Without that, each small error of the answers would stay, and a stack would lean more and more.
void KeepGap(const PhysicsWorld& world, const FoundContact& found, Contact& contact) {
    // A stiff spring with much damping: see Catto, "Soft Constraints" (GDC 2011).
    constexpr float mendedShare = 0.07f; // of the overlap, in each sub-step
    constexpr float softness = 0.001f;   // so that pushes on a wedged body can't grow without end
    const float time = world.subStepTime;
    float radius = world.props[found.prop]->radius;
    if (found.point.kind == ContactKind::Prop) {
        radius = std::min(radius, world.props[found.point.other]->radius);
    }
    const float fastest = 0.25f * radius;
    // They go on for a sub-step before the answer acts.
    const float gap = *found.point.gap + contact.normalSpeed * time;
    if (*found.point.gap > 0 && gap > 0) {
        contact.leavingSpeed = -mendedShare * gap / time;
    } else {
        contact.leavingSpeed = std::clamp(-mendedShare * gap / time, 0.0f, fastest);
        contact.softness = softness;
    }
}

// Lifts and ferries take along what lies on them.
Vec3 GroundVelocity(const PhysicsWorld& world, const FoundContact& found) {
    const StaticMeshCollider& ground = world.staticMeshes[found.point.other];
    if (!ground.moving) {
        return {};
    }
    const Vec3 inObject = Transformed(found.point.point, ground.toObject);
    const auto wayBetween = [&](const Mat4& from, const Mat4& to) {
        return Transformed(inObject, to) - Transformed(inObject, from);
    };
    const Vec3 way = wayBetween(ground.startPlace, ground.endPlace);
    if (!(Vec3Length(way) < world.props[found.prop]->radius)) {
        return {}; // it was put elsewhere
    }
    // It pushes no faster than in the last step: a jump would throw what lies there high into the
    // air.
    const Vec3 velocity = way * (1 / world.timeStep);
    const Vec3 before =
        wayBetween(ground.earlierPlace, ground.startPlace) * (1 / world.earlierTimeStep);
    const Vec3& normal = found.point.normal;
    const float push = Vec3Dot(velocity, normal), pushBefore = Vec3Dot(before, normal);
    const float held = std::clamp(push, std::min(pushBefore, 0.0f), std::max(pushBefore, 0.0f));
    return velocity + normal * (held - push);
}

// The contact before it belongs to the same two bodies, or is null. Most have its normal, too.
void PrepareContact(const PhysicsWorld& world, const FoundContact& found, const Contact* before,
                    Contact& contact) {
    const ContactPoint& point = found.point;
    const Prop& prop = *world.props[found.prop];
    contact = {.a = found.prop};
    Vec3 otherVelocity;
    if (point.kind == ContactKind::Prop) {
        const Prop& other = *world.props[point.other];
        otherVelocity = other.velocity + Cross(other.angularVelocity, point.point - other.position);
        if (found.mutual) {
            contact.b = point.other;
        } else {
            contact.obstacleVelocity = otherVelocity;
        }
    } else if (point.kind == ContactKind::StaticMesh) {
        contact.obstacleVelocity = otherVelocity = GroundVelocity(world, found);
    }
    const Vec3 speed =
        prop.velocity + Cross(prop.angularVelocity, point.point - PlaceOf(prop)) - otherVelocity;
    contact.normalSpeed = Vec3Dot(speed, point.normal);
    const Material material = MaterialOf(world, found);
    contact.friction = material.friction;
    // Slower than what gravity gives within two sub-steps nothing bounces.
    const float slow = 2 * std::abs(world.gravity) * world.subStepTime;
    if (contact.normalSpeed < -slow && material.restitution > 0) {
        contact.leavingSpeed = -material.restitution * contact.normalSpeed;
    } else if (point.gap) {
        KeepGap(world, found, contact);
    }

    Vec3 across;
    if (before != nullptr && before->rows[0].direction == point.normal) {
        across = before->rows[1].direction;
    } else {
        Vec3PerpendicularBasis(across, point.normal, 0);
    }
    contact.rows = {MakeRow(world, contact, point.point, point.normal),
                    MakeRow(world, contact, point.point, across),
                    MakeRow(world, contact, point.point, Cross(point.normal, across))};
}

// ---- What it means beside the push

void Record(PhysicsWorld& world, const ContactPoint& contact, int prop, int other,
            float normalSpeed) {
    if (!world.recordContacts || normalSpeed >= 0) {
        return;
    }
    const bool withProp = contact.kind == ContactKind::Prop;
    PhysicsContact& record = world.contacts.emplace_back(); // in place: it would be copied slowly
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
}

// What the contact means for the prop beside the push.
void NoteContact(PhysicsWorld& world, const ContactPoint& contact, int index, int other,
                 const Vec3& normal) {
    Prop& prop = *world.props[index];
    if (!prop.touchesGround && !prop.touchesProp) {
        prop.support = -1;
    }
    bool otherMoves = false;
    if (contact.kind != ContactKind::Prop) {
        prop.touchesGround = true;
        otherMoves = contact.kind == ContactKind::StaticMesh && world.staticMeshes[other].moving;
    } else {
        const float slow = world.rules.sleepLinearThreshold;
        const Prop& mover = *world.props[other];
        // A swing is slow where it turns round. Linked props wait for that themselves, and two
        // machines that touch would keep each other awake.
        otherMoves = Vec3LengthSquared(mover.velocity) > slow * slow ||
                     (mover.linked && !mover.resting && !prop.linked);
        prop.touchesProp = true;
        if (prop.position.y < world.props[other]->position.y) {
            prop.support = other;
        }
    }
    if (otherMoves) {
        // Slow as it is at first, it would fall asleep before it goes along.
        prop.restCountdown = std::max(prop.restCountdown, WakefulSubSteps(world));
    }
    const float into = Vec3Dot(prop.displacement, normal);
    if (into < 0 && !contact.gap) {
        prop.displacement -= normal * into;
    }
}

void NoteForBoth(PhysicsWorld& world, const FoundContact& found, float normalSpeed) {
    const ContactPoint& point = found.point;
    NoteContact(world, point, found.prop, point.other, point.normal);
    Record(world, point, found.prop, point.other, normalSpeed);
    if (found.mutual) {
        NoteContact(world, point, point.other, found.prop, -point.normal);
        Record(world, point, point.other, found.prop, normalSpeed);
    }
}

// ---- Pushes of the last sub-step

// The contacts of two bodies, or of a body with one obstacle.
struct PairContacts {
    ContactKind kind = ContactKind::Prop;
    int prop = 0, other = 0; // as in ContactPush
    int begin = 0, end = 0;
};

template <typename Pair>
auto PairOf(const Pair& pair) {
    return std::tie(pair.kind, pair.prop, pair.other);
}

constexpr auto ComesBefore = [](const auto& a, const auto& b) { return PairOf(a) < PairOf(b); };

void FindPairs(const std::vector<FoundContact>& found, std::vector<PairContacts>& pairs) {
    pairs.clear();
    for (int i = 0; i < static_cast<int>(found.size()); i++) {
        const ContactPoint& point = found[i].point;
        PairContacts pair = {point.kind, found[i].prop, point.other, i, i + 1};
        if (point.kind == ContactKind::Prop && pair.other < pair.prop) {
            std::swap(pair.prop, pair.other);
        }
        if (!pairs.empty() && PairOf(pairs.back()) == PairOf(pair)) {
            pairs.back().end = i + 1;
        } else {
            pairs.push_back(pair);
        }
    }
}

// Begins with the push that the contact had in the last sub-step. Each push is taken once. The less
// the bodies still overlap, the slower they part: or what hits without a bounce would do so.
void RepeatPush(const PhysicsWorld& world, std::span<ContactPush> lastPushes,
                const FoundContact& found, Contact& contact) {
    if (lastPushes.empty()) {
        return;
    }
    // Of bodies that overlap the point may lie on either surface.
    const float overlap = std::max(-found.point.gap.value_or(0), 0.0f);
    float nearest = 0.1f * world.props[found.prop]->radius + overlap;
    nearest *= nearest;
    const Vec3 point = found.point.point - PlaceOf(*world.props[lastPushes[0].prop]);
    ContactPush* last = nullptr;
    for (ContactPush& push : lastPushes) {
        const float distance = Vec3LengthSquared(push.point - point);
        if (distance < nearest && !push.taken) {
            nearest = distance;
            last = &push;
        }
    }
    if (last == nullptr) {
        return;
    }
    // With all of it, pushes on wedged bodies would grow, unless the contact is soft.
    const float time = (found.point.gap ? 1 : 0.98f) * world.subStepTime;
    const Vec3 push = last->force * (last->prop == found.prop ? time : -time);
    last->taken = true;
    for (PushRow& row : contact.rows) {
        row.strength = Vec3Dot(push, row.direction);
    }
    if (found.point.gap) {
        const float slower = std::max(contact.leavingSpeed, 0.0f);
        contact.partingSpeed = std::min(last->partingSpeed, slower);
        contact.mostPull = (last->partingSpeed - contact.partingSpeed) * contact.rows[0].mass;
    }
}

// A corner that dips into the ground does so with three edges. To share a push between their
// contacts would take many rounds.
bool IsCovered(const PhysicsWorld& world, const std::vector<FoundContact>& found,
               const std::vector<Contact>& contacts, int pairBegin, int number) {
    const ContactPoint& point = found[number].point;
    if (point.corner < 0) {
        return false;
    }
    const float near = 0.1f * SmallestHalfSize(*world.props[found[number].prop]);
    constexpr int most = 32; // to compare with: detailed meshes have hundreds
    for (int i = std::max(pairBegin, number - most); i < number; i++) {
        if (!contacts[i].covered && found[i].point.corner == point.corner &&
            Coincide(found[i].point, point, near)) {
            return true;
        }
    }
    return false;
}

void PrepareContacts(PhysicsWorld& world, const std::vector<FoundContact>& found,
                     const std::vector<PairContacts>& pairs, std::vector<Contact>& contacts) {
    assert(std::ranges::is_sorted(world.contactPushes, ComesBefore));
    contacts.resize(found.size());
    ParallelFor(static_cast<int>(pairs.size()), 128, [&](int begin, int end) {
        for (const PairContacts& pair : std::span(pairs).subspan(begin, end - begin)) {
            const auto [first, last] = std::equal_range(
                world.contactPushes.begin(), world.contactPushes.end(), pair, ComesBefore);
            for (int i = pair.begin; i < pair.end; i++) {
                const Contact* const before = i > pair.begin ? &contacts[i - 1] : nullptr;
                PrepareContact(world, found[i], before, contacts[i]);
                contacts[i].covered = IsCovered(world, found, contacts, pair.begin, i);
                if (!contacts[i].covered) {
                    RepeatPush(world, {first, last}, found[i], contacts[i]);
                }
            }
        }
    });
}

void KeepPushes(PhysicsWorld& world, const std::vector<FoundContact>& found,
                const std::vector<Contact>& contacts, std::vector<PairContacts>& pairs) {
    std::stable_sort(pairs.begin(), pairs.end(), ComesBefore);
    // The contacts of two bodies stood together.
    assert(std::ranges::adjacent_find(pairs, [](const PairContacts& a, const PairContacts& b) {
               return PairOf(a) == PairOf(b);
           }) == pairs.end());
    world.contactPushes.clear();
    for (const PairContacts& pair : pairs) {
        for (int i = pair.begin; i < pair.end; i++) {
            // The push that turned a fall round is not needed again.
            if (contacts[i].covered ||
                (contacts[i].leavingSpeed > 0 && contacts[i].softness == 0)) {
                continue;
            }
            Vec3 push;
            for (const PushRow& row : contacts[i].rows) {
                push += row.direction * row.strength;
            }
            const float partingSpeed = contacts[i].softness > 0 && contacts[i].rows[0].strength > 0
                                           ? contacts[i].leavingSpeed
                                           : contacts[i].partingSpeed;
            if (partingSpeed > 0 || !(push == Vec3{})) {
                ContactPush& kept = world.contactPushes.emplace_back();
                std::tie(kept.kind, kept.prop, kept.other) = PairOf(pair);
                kept.point = found[i].point.point - PlaceOf(*world.props[kept.prop]);
                kept.force = push * ((kept.prop == found[i].prop ? 1 : -1) / world.subStepTime);
                kept.partingSpeed = partingSpeed;
            }
        }
    }
}

// ---- Islands: bodies that touch or hang on each other are answered together, apart from all
// others

struct Island {
    int begin = 0, end = 0; // in the list of contacts
    std::vector<SolverChain*> chains;
};

struct Islands {
    std::vector<Island> list;
    std::vector<int> contacts; // numbers, island by island
};

bool IsInWorld(const PhysicsWorld& world, const SolverChain& chain) {
    return std::all_of(chain.props.begin(), chain.props.end(),
                       [&](const Prop* prop) { return IsPropInWorld(world, *prop); });
}

Islands FindIslands(const PhysicsWorld& world, const std::vector<Contact>& contacts,
                    const std::vector<PairContacts>& pairs, std::span<SolverChain> chains) {
    JoinedItems props(world.props.size());
    for (const PairContacts& pair : pairs) {
        if (const Contact& contact = contacts[pair.begin]; contact.b >= 0) {
            props.Join(contact.a, contact.b);
        }
    }
    std::vector<SolverChain*> moving;
    for (SolverChain& chain : chains) {
        if (chain.solved && IsInWorld(world, chain)) {
            moving.push_back(&chain);
            for (const Prop* prop : chain.props) {
                props.Join(chain.props[0]->listIndex, prop->listIndex);
            }
        }
    }

    Islands islands;
    std::vector<int> islandOfFirst(world.props.size(), -1);
    for (const Contact& contact : contacts) {
        int& island = islandOfFirst[props.FirstOf(contact.a)];
        if (island < 0) {
            island = static_cast<int>(islands.list.size());
            islands.list.emplace_back();
        }
        islands.list[island].end += contact.covered ? 0 : 1;
    }
    int begin = 0;
    for (Island& island : islands.list) {
        const int count = island.end;
        island.begin = island.end = begin;
        begin += count;
    }
    islands.contacts.resize(contacts.size());
    for (int i = 0; i < static_cast<int>(contacts.size()); i++) {
        if (!contacts[i].covered) {
            islands.contacts[islands.list[islandOfFirst[props.FirstOf(contacts[i].a)]].end++] = i;
        }
    }
    for (SolverChain* chain : moving) {
        if (const int island = islandOfFirst[props.FirstOf(chain->props[0]->listIndex)];
            island >= 0) {
            islands.list[island].chains.push_back(chain);
        }
    }
    return islands;
}

// ---- Solving

void Push(const PushRow& row, Body& a, Body* b, float strength) {
    a.velocity += row.direction * (strength * a.inverseMass);
    a.angularVelocity += row.turnA * strength;
    if (b != nullptr) {
        b->velocity -= row.direction * (strength * b->inverseMass);
        b->angularVelocity -= row.turnB * strength;
    }
}

float SpeedAlong(const Contact& contact, const PushRow& row, const Body& a, const Body* b) {
    const float speed = Vec3Dot(a.velocity - contact.obstacleVelocity, row.direction) +
                        Vec3Dot(a.angularVelocity, row.armA);
    return b == nullptr ? speed
                        : speed - Vec3Dot(b->velocity, row.direction) -
                              Vec3Dot(b->angularVelocity, row.armB);
}

// Returns whether a speed changed by more than `settled`.
bool SolveContact(Contact& contact, std::vector<Body>& bodies, float settled) {
    Body& a = bodies[contact.a];
    Body* b = contact.b >= 0 ? &bodies[contact.b] : nullptr;
    bool changed = false;
    const auto setStrength = [&](PushRow& row, float strength) {
        if (strength == row.strength) {
            return;
        }
        changed |= std::abs(strength - row.strength) > settled * row.mass;
        Push(row, a, b, strength - row.strength);
        row.strength = strength;
    };
    PushRow& along = contact.rows[0];
    const float missing = contact.leavingSpeed - SpeedAlong(contact, along, a, b);
    setStrength(along, std::max(-contact.mostPull,
                                (along.strength + missing * along.mass) * (1 - contact.softness)));
    // Friction holds as far as the push along the normal goes.
    const float hold = std::max(0.0f, contact.friction * along.strength);
    for (PushRow* across : {&contact.rows[1], &contact.rows[2]}) {
        if (hold > 0 || across->strength != 0) {
            const float stopping =
                across->strength - SpeedAlong(contact, *across, a, b) * across->mass;
            setStrength(*across, std::clamp(stopping, -hold, hold));
        }
    }
    return changed;
}

// Hands the pushes on linked bodies on to what hangs on them. Springs pull once only, so the links
// always begin with the speeds that the bodies would have without them.
class LinkedBodies {
public:
    explicit LinkedBodies(SolverChain& chain)
        : chain(&chain), unlinked(chain.props.size()), linked(chain.props.size()) {}

    void Follow(std::vector<Body>& bodies) {
        for (size_t i = 0; i < linked.size(); i++) {
            const Body& body = bodies[chain->props[i]->listIndex];
            const LinkSpeeds now = MakeLinkSpeeds(body.angularVelocity, body.velocity);
            for (int k = 0; k < 6; k++) {
                unlinked[i][k] += now[k] - linked[i][k];
            }
        }
        linked = unlinked;
        FollowLinks(*chain, linked);
        for (size_t i = 0; i < linked.size(); i++) {
            Body& body = bodies[chain->props[i]->listIndex];
            body.angularVelocity = AngularOf(linked[i]);
            body.velocity = LinearOf(linked[i]);
        }
    }

private:
    SolverChain* chain;
    std::vector<LinkSpeeds> unlinked, linked;
};

// A light body under a heavy one needs many rounds, which only small islands can afford. Large ones
// come near their answer from one sub-step to the next.
int MostRounds(const Island& island) {
    constexpr int least = 3, most = 100, workInAll = 2000;
    size_t work = island.end - island.begin;
    for (const SolverChain* chain : island.chains) {
        work += chain->blockCount;
    }
    return std::clamp(static_cast<int>(workInAll / work), least, most);
}

void SolveIsland(const PhysicsWorld& world, const Islands& islands, const Island& island,
                 std::vector<Contact>& contacts, std::vector<Body>& bodies) {
    const std::span numbers =
        std::span(islands.contacts).subspan(island.begin, island.end - island.begin);
    for (const int number : numbers) {
        const Contact& contact = contacts[number];
        for (const PushRow& row : contact.rows) {
            Push(row, bodies[contact.a], contact.b >= 0 ? &bodies[contact.b] : nullptr,
                 row.strength);
        }
    }
    std::vector<LinkedBodies> chains;
    for (SolverChain* chain : island.chains) {
        chains.emplace_back(*chain);
    }
    const float settled = std::max(0.002f * std::abs(world.gravity) * world.subStepTime, 1e-5f);
    bool changed = true;
    for (int rounds = MostRounds(island); rounds > 0 && changed; rounds--) {
        for (LinkedBodies& chain : chains) {
            chain.Follow(bodies);
        }
        changed = false;
        for (const int number : numbers) {
            changed |= SolveContact(contacts[number], bodies, settled);
        }
    }
}

// The pushes become forces of the next sub-step.
void AddForces(PhysicsWorld& world, const Contact& contact) {
    Vec3 force, torqueA, torqueB;
    for (const PushRow& row : contact.rows) {
        const float strength = row.strength / world.subStepTime;
        force += row.direction * strength;
        torqueA += row.armA * strength;
        torqueB += row.armB * strength;
    }
    if (!std::isfinite(Vec3LengthSquared(force) + Vec3LengthSquared(torqueA) +
                       Vec3LengthSquared(torqueB))) {
        return;
    }
    world.props[contact.a]->forceAccumulator += force;
    world.props[contact.a]->torqueAccumulator += torqueA;
    if (contact.b >= 0) {
        world.props[contact.b]->forceAccumulator -= force;
        world.props[contact.b]->torqueAccumulator -= torqueB;
    }
}

} // namespace

struct ContactMemory {
    std::vector<Body> bodies;
    std::vector<Contact> contacts;
    std::vector<PairContacts> pairs;
};

void AnswerContacts(PhysicsWorld& world, const std::vector<FoundContact>& found,
                    std::span<SolverChain> chains) {
    if (found.empty()) {
        world.contactPushes.clear();
        return;
    }
    assert(world.subStepTime > 0);
    assert(std::ranges::all_of(
        found, [](const FoundContact& contact) { return HasUnitLength(contact.point.normal); }));
    if (!world.contactMemory) {
        world.contactMemory = std::make_shared<ContactMemory>();
    }
    auto& [bodies, contacts, pairs] = *world.contactMemory;
    const float time = world.subStepTime;
    bodies.clear();
    for (const Prop* prop : world.props) {
        bodies.push_back(
            {prop->velocity + prop->forceAccumulator * (time * prop->inverseMass),
             prop->angularVelocity +
                 Transformed(prop->torqueAccumulator, prop->worldInverseInertia) * time,
             prop->inverseMass});
    }
    FindPairs(found, pairs);
    PrepareContacts(world, found, pairs, contacts);
    const Islands islands = FindIslands(world, contacts, pairs, chains);
    // Enough contacts in a range to outweigh the hand-over to another thread.
    const size_t islandsInRange = 1 + 64 * islands.list.size() / (contacts.size() + 1);
    ParallelFor(static_cast<int>(islands.list.size()), static_cast<int>(islandsInRange),
                [&](int begin, int end) {
                    for (int i = begin; i < end; i++) {
                        SolveIsland(world, islands, islands.list[i], contacts, bodies);
                    }
                });

    for (size_t i = 0; i < contacts.size(); i++) {
        NoteForBoth(world, found[i], contacts[i].normalSpeed);
        if (!contacts[i].covered) {
            AddForces(world, contacts[i]);
        }
    }
    KeepPushes(world, found, contacts, pairs);
}
