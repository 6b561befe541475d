#include "engine/physics/physics_2d_step.h"

#include <algorithm>
#include <cmath>

#include "engine/physics/physics_2d_contacts.h"
#include "engine/physics/physics_2d_joints.h"
#include "engine/physics/physics_2d_neighbours.h"

namespace {

// Turns the vector by an angle that is given by its cosine and sine.
Vec2 Turned(Vec2 vector, Vec2 turn) {
    return {vector.x * turn.x + vector.y * turn.y, vector.y * turn.x - vector.x * turn.y};
}

Vec2 TurnOf(float angle) {
    return angle == 0 ? Vec2{1, 0} : Vec2{std::cos(angle), std::sin(angle)};
}

void Freeze(Body2D& body) {
    body.velocity = {};
    body.acceleration = {};
    body.angularVelocity = 0;
    body.angularAcceleration = 0;
    body.resting = true;
}

void MoveFreeBody(Body2D& body, float subStep) {
    body.velocity += body.acceleration * subStep;
    body.position = body.startPosition + body.velocity * subStep;
    body.angularVelocity += body.angularAcceleration * subStep;
    body.angle = body.startAngle + body.angularVelocity * subStep * InverseMass2D(body);
}

bool IsMoving(const Physics2DWorld& world, const Body2D& body) {
    if (std::fabs(body.angularVelocity) > world.angularPrecision) {
        return true;
    }
    const float arm = (body.shape == BodyShape2D::Ball ? 0.1f : 0.03f) * body.radius;
    const Vec2 turn = TurnOf(body.angularVelocity);
    const Vec2 edgeVelocity = {body.velocity.x + arm * turn.x, body.velocity.y - arm * turn.y};
    return Vec2Length(edgeVelocity) > world.velocityPrecision;
}

// Moves the body or lets it rest.
void IntegrateFreeBody(const Physics2DWorld& world, Body2D& body, float subStep) {
    const bool moving = IsMoving(world, body);
    if (moving ? body.resting : body.restCountdown <= 0) {
        Freeze(body);
        return;
    }
    if (!moving) {
        body.restCountdown--;
    }
    MoveFreeBody(body, subStep);
}

// The acceleration of the next sub-step, before springs and contacts add theirs.
void ApplyForce(const Physics2DWorld& world, Body2D& body, float dt) {
    body.angularAcceleration = 0;
    body.acceleration = {body.force.x / dt, body.force.y / dt - world.gravity};
    body.displacement = body.position - body.startPosition;
    body.force = {};
    body.spin = TurnOf(body.angularVelocity);
}

// Changes only the body's own acceleration: the other gets its answer when its turn comes. Where
// several contacts act, each gives its share. False: the bodies part already.
bool AnswerContact(const Physics2DWorld& world, Body2D& body, const Contact2D& contact,
                   Body2D& other, float shares) {
    const bool isStatic = other.kind == BodyKind2D::Static;
    const float wakeSpeed = 4 * world.velocityPrecision;
    const bool otherMoves = !isStatic && !other.resting && Vec2Length(other.velocity) >= wakeSpeed;
    const Vec2 normal = contact.normal;
    const Vec2 arm = contact.point - body.position;
    const Vec2 otherArm = contact.point - other.position;
    Vec2 velocity = body.velocity + Turned(arm, body.spin), ofCentres = body.velocity;
    if (otherMoves) {
        other.restCountdown = 1;
        velocity -= other.velocity + Turned(otherArm, other.spin);
        ofCentres -= other.velocity;
    }
    const float ofPoints = Vec2Dot(velocity, normal);
    float approach = ofPoints;
    if (body.shape == BodyShape2D::Ball) {
        // Its edge may seem to leave while it spins, and it would sink into the ground.
        approach = std::min(approach, Vec2Dot(ofCentres, normal));
    }
    if (!(approach < -world.contactEpsilon)) {
        if (otherMoves && approach < 0 && approach > -world.contactEpsilon) {
            body.acceleration = {};
            body.angularAcceleration = 0;
        }
        return false;
    }
    if (!isStatic && !otherMoves && Vec2Length(body.velocity) > wakeSpeed) {
        other.resting = false;
        other.restCountdown = 1;
    }

    body.displacement -= normal * std::min(Vec2Dot(body.displacement, normal), 0.0f);
    Vec2 tangent = velocity - normal * ofPoints;
    if (Vec2Length(tangent) > 1) {
        Vec2Normalize(tangent);
    }
    Vec2 direction = normal - tangent * other.friction;
    Vec2Normalize(direction);

    const float along = Vec2Dot(direction, normal);
    const float lever = arm.x * normal.y - arm.y * normal.x;
    float weight = lever * lever * body.inverseInertia + body.contactMassFactor * along;
    if (otherMoves) {
        const float otherLever = otherArm.x * normal.y - otherArm.y * normal.x;
        const float pushedLever = otherArm.x * direction.y - otherArm.y * direction.x;
        weight += otherLever * pushedLever * other.inverseInertia + other.contactMassFactor * along;
    }
    // Bodies that are heavy for their size would be thrown back faster than they came.
    weight = std::max(weight, otherMoves ? 2 * along : along);
    const float bounce =
        1 + other.restitution + body.elasticity + (isStatic ? 0 : other.elasticity);
    const float impulse = -bounce * approach / weight / shares;
    if (std::isfinite(impulse)) {
        body.acceleration += direction * impulse;
        body.angularAcceleration -= impulse * (direction.y * arm.x - direction.x * arm.y);
    }
    return true;
}

// Finds the contacts of a dynamic body, those with static bodies first, and returns their number.
// The others are told by touched.
template <typename Touched>
size_t FindContacts(Physics2DWorld& world, const Neighbours2D& neighbours, int number,
                    const Touched& touched) {
    world.contacts.clear();
    size_t withStatic = 0;
    const Body2D& body = *neighbours.bodies[number];
    for (const Neighbour2D& neighbour : NeighboursOf2D(neighbours, number)) {
        const Body2D& other = *neighbours.bodies[neighbour.body];
        const bool isStatic = other.kind == BodyKind2D::Static;
        if (!AreNear2D(body, other) ||
            (!isStatic && other.noCollisionWithinClass && other.jointClass == body.jointClass)) {
            continue;
        }
        if (Collide2D(world, body, other, NearOf2D(neighbours, neighbour))) {
            touched(isStatic);
            if (isStatic) {
                withStatic = world.contacts.size();
            }
        }
    }
    return withStatic;
}

// The part of a way that leads into none of the contacts; nothing where they leave no way out.
// Without this, bodies held from several sides would slowly sink into each other and the ground.
Vec2 ClearedWay(const std::vector<Contact2D>& contacts, Vec2 way) {
    const float allowed = -0.01f * Vec2Length(way);
    for (int pass = 0; pass < 5; pass++) {
        bool clear = true;
        for (const Contact2D& contact : contacts) {
            const float into = Vec2Dot(way, contact.normal);
            if (into < allowed) {
                way -= contact.normal * into;
                clear = false;
            }
        }
        if (clear) {
            return way;
        }
    }
    return {};
}

void AnswerContacts(Physics2DWorld& world, const Neighbours2D& neighbours, int number,
                    float subStep) {
    Body2D& body = *neighbours.bodies[number];
    const size_t withStatic = FindContacts(world, neighbours, number, [&](bool isStatic) {
        (isStatic ? body.hitGround : body.hitObject) = true;
    });
    body.inContact = !world.contacts.empty();
    for (size_t i = 0; i < world.contacts.size(); i++) {
        Contact2D& contact = world.contacts[i];
        Body2D& other = contact.other >= 0 ? *world.staticBodies[contact.other]
                                           : *world.dynamicBodies[~contact.other];
        const size_t sharing = i < withStatic ? withStatic : world.contacts.size() - withStatic;
        if (!AnswerContact(world, body, contact, other, static_cast<float>(sharing) * subStep)) {
            contact.normal = {}; // doesn't stand in the way
        }
    }
    body.displacement = ClearedWay(world.contacts, body.displacement);
}

// Takes back what led into other bodies. What is left of the way tells how far the body turns; a
// body that comes to almost nothing stops.
void LimitMotion(const Physics2DWorld& world, Body2D& body) {
    const float way = Vec2Length(body.position - body.startPosition);
    float ratio = way >= world.contactEpsilon ? Vec2Length(body.displacement) / way : 0;
    ratio = std::min(ratio, 1.0f);
    if (ratio < 0.09f) {
        body.velocity = {};
        body.angularVelocity = 0;
        ratio = 0;
    }
    body.position = body.startPosition + body.displacement * ratio;
    body.angle = body.startAngle + (body.angle - body.startAngle) * ratio;
}

// Where a ball meets segments it isn't known how deep it is.
bool MayOverlap(const Neighbours2D& neighbours, int number) {
    const Body2D& body = *neighbours.bodies[number];
    const bool ball = body.shape == BodyShape2D::Ball;
    const std::span<const Neighbour2D> list = NeighboursOf2D(neighbours, number);
    return std::any_of(list.begin(), list.end(), [&](const Neighbour2D& neighbour) {
        const Body2D& other = *neighbours.bodies[neighbour.body];
        return ball ? other.shape == BodyShape2D::Ball && AreNear2D(body, other)
                    : neighbour.firstCrossing < neighbour.endCrossing;
    });
}

// Parts bodies that overlap, a little in each sub-step.
void PushOut(Physics2DWorld& world, const Neighbours2D& neighbours, int number) {
    if (!MayOverlap(neighbours, number)) {
        return;
    }
    FindContacts(world, neighbours, number, [](bool) {});
    float depth = 0;
    Vec2 normal;
    for (const Contact2D& contact : world.contacts) {
        depth += contact.depth;
        normal += contact.normal;
    }
    if (depth > world.contactEpsilon) {
        Vec2Normalize(normal);
        const float push = depth / static_cast<float>(world.contacts.size()) * 0.00025f;
        neighbours.bodies[number]->position += ClearedWay(world.contacts, normal * push);
    }
}

// ---- Ground that was moved since the last step

bool HasMoved(const Body2D& ground) {
    return ground.stood &&
           (ground.position != ground.startPosition || ground.angle != ground.startAngle);
}

Vec2 WayOfGround(const Body2D& ground, Vec2 point) {
    const Vec2 inGround = WorldPointInBody2D(ground, point);
    return point - ground.startPosition - Turned(inGround, TurnOf(ground.startAngle));
}

// How far those push the body that have moved and reach into it now.
Vec2 FindPush(Physics2DWorld& world, const Neighbours2D& neighbours, int number) {
    const float longest = neighbours.bodies[number]->radius; // what went farther was put elsewhere
    FindContacts(world, neighbours, number, [](bool) {});
    Vec2 normal, sum;
    float count = 0;
    for (const Contact2D& contact : world.contacts) {
        Vec2 way;
        if (contact.other < 0) {
            way = world.dynamicBodies[~contact.other]->displacement;
        } else if (HasMoved(*world.staticBodies[contact.other])) {
            way = WayOfGround(*world.staticBodies[contact.other], contact.point);
        }
        const float length = Vec2Length(way);
        if (length < longest && Vec2Dot(way, contact.normal) > 0.1f * length) {
            normal += contact.normal;
            sum += way;
            count++;
        }
    }
    if (count == 0) {
        return {};
    }
    Vec2Normalize(normal);
    std::erase_if(world.contacts, [](const Contact2D& contact) { return contact.other < 0; });
    return ClearedWay(world.contacts, normal * std::max(Vec2Dot(sum, normal) / count, 0.0f));
}

// Without this, lifts would sink into what they carry.
void PushByGround(Physics2DWorld& world, Neighbours2D& neighbours) {
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        UpdateBodyFrame2D(*body);
        body->displacement = {};
    }
    const int end = static_cast<int>(neighbours.bodies.size());
    for (bool pushed = true; pushed;) { // each body once
        pushed = false;
        UpdateNeighbours2D(neighbours);
        for (int i = neighbours.staticCount; i < end; i++) {
            Body2D& body = *neighbours.bodies[i];
            if (body.displacement != Vec2{}) {
                continue;
            }
            body.displacement = FindPush(world, neighbours, i);
            if (body.displacement != Vec2{}) {
                body.position += body.displacement;
                UpdateBodyFrame2D(body);
                body.resting = false;
                body.restCountdown = std::max(body.restCountdown, 1);
                pushed = true;
            }
        }
    }
}

void SubStep(Physics2DWorld& world, Neighbours2D& neighbours, float dt) {
    const float subStep = dt / static_cast<float>(world.iterations);
    bool anyJointed = false;
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        UpdateBodyFrame2D(*body);
        body->inContact = false;
        body->startAngle = body->angle;
        body->startPosition = body->position;
        if (body->jointed) {
            anyJointed = true;
        } else {
            IntegrateFreeBody(world, *body, subStep);
        }
    }
    if (anyJointed) {
        MoveJointedBodies2D(world, subStep);
    }
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        ApplyForce(world, *body, dt);
    }
    PullSprings2D(world);

    UpdateNeighbours2D(neighbours);
    const int firstDynamic = static_cast<int>(world.staticBodies.size());
    const int end = static_cast<int>(neighbours.bodies.size());
    for (int i = firstDynamic; i < end; i++) {
        if (!neighbours.bodies[i]->resting) {
            AnswerContacts(world, neighbours, i, subStep);
        }
    }
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        if (body->inContact) {
            LimitMotion(world, *body);
        }
    }
    for (int i = firstDynamic; i < end; i++) {
        PushOut(world, neighbours, i);
    }
}

} // namespace

void UpdateBodyFrame2D(Body2D& body) {
    const Vec2 turn = body.segments.empty() ? Vec2{1, 0} : TurnOf(body.angle);
    for (Segment2D& segment : body.segments) {
        segment.world1 = body.position + Turned(segment.base1, turn);
        segment.world2 = body.position + Turned(segment.base2, turn);
    }
    const float inverseMass = InverseMass2D(body);
    body.contactMassFactor = 1.5f * body.radius * inverseMass;
    body.inverseInertia = 0;
    if (!(body.radius > 0)) {
        return;
    }
    const float lightness = inverseMass / (body.radius * body.radius);
    if (body.shape == BodyShape2D::Ball) {
        body.inverseInertia = 0.39f * 5 / 2 * lightness;
        return;
    }
    // The longer side counts by how many times it is the shorter one.
    const Vec2 size = body.boundsMax - body.boundsMin;
    const float width = size.y >= size.x ? 1 : size.x / size.y;
    const float height = size.y >= size.x ? size.y / size.x : 1;
    body.inverseInertia = 0.3f * 4 * lightness *
                          (turn.x * turn.x / (width * width) + turn.y * turn.y / (height * height));
}

void Process2DPhysics(Physics2DWorld& world, float dt) {
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        body->hitGround = false;
        body->hitObject = false;
    }
    if (world.iterations <= 0 || dt == 0 || !std::isfinite(dt)) {
        return;
    }
    // Static bodies stay where they are for the whole step.
    for (const std::unique_ptr<Body2D>& body : world.staticBodies) {
        UpdateBodyFrame2D(*body);
    }
    if (!world.neighbours) {
        world.neighbours = std::make_shared<Neighbours2D>();
    }
    StartNeighbours2D(*world.neighbours, world);
    if (std::any_of(world.staticBodies.begin(), world.staticBodies.end(),
                    [](const std::unique_ptr<Body2D>& body) { return HasMoved(*body); })) {
        PushByGround(world, *world.neighbours);
    }
    for (int i = 0; i < world.iterations; i++) {
        SubStep(world, *world.neighbours, dt);
    }
    for (const std::unique_ptr<Body2D>& body : world.staticBodies) {
        body->stood = true;
        body->startPosition = body->position;
        body->startAngle = body->angle;
    }
}
