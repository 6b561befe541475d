#include "engine/physics/physics_2d_solver.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>

namespace {

// The velocity of a point at this arm, for each radian in a unit of time.
Vec2 Across(Vec2 arm) {
    return {arm.y, -arm.x};
}

void Push(Mover2D& mover, Vec2 arm, Vec2 impulse) {
    mover.velocity += impulse * mover.inverseMass;
    mover.turning += Vec2Dot(Across(arm), impulse) * mover.inverseInertia;
}

Vec2 PointVelocity(const Mover2D& mover, Vec2 arm) {
    return mover.velocity + Across(arm) * mover.turning;
}

// How a constraint gives way, for a spring that swings this often in a sub-step (as an angle) and
// loses its swing as told by the damping: 1 is critical.
struct Softness {
    float rate;         // share of the gap that it closes in a sub-step
    float massScale;    // of the impulse that a firm constraint would have
    float impulseScale; // share of the impulse so far that it gives back
};

constexpr Softness MakeSoftness(float angle, float damping) {
    const float a = 2 * damping + angle;
    const float b = angle * a;
    return {angle / a, b / (1 + b), 1 / (1 + b)};
}

// A quarter of a swing: towers lean on softer constraints, and firmer ones shake.
constexpr float firmAngle = 1.6f;

// ---- Bodies

// Of a disc, or of the box around the outline. Those of jointed bodies are given.
float InverseInertiaOf(const Body2D& body) {
    const float inverseMass = 1 / MassOf2D(body);
    const float squared = body.radius * body.radius;
    if (body.jointed) {
        return std::max(body.momentum, 0.0f) * inverseMass;
    }
    const float times = body.shape == BodyShape2D::Ball ? 2 : 12;
    return squared > 0 ? times * inverseMass / squared : 0;
}

// Scripts may have left speeds and forces that are no numbers: contacts and joints would spread
// them.
void PrepareMovers(const Physics2DWorld& world, Solver2D& solver) {
    solver.movers.clear();
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        if (!std::isfinite(Vec2Length(body->velocity) + body->angularVelocity)) {
            body->velocity = {};
            body->angularVelocity = 0;
        }
        if (!std::isfinite(Vec2Length(body->force))) {
            body->force = {};
        }
        solver.movers.push_back(
            {body->velocity, TurningSpeed2D(*body), 1 / MassOf2D(*body), InverseInertiaOf(*body)});
    }
    solver.movers.emplace_back();
}

// Small steps get lost in large numbers, and wheels may turn for days.
void TurnBody(Body2D& body, float step) {
    constexpr double wholeTurn = 2 * std::numbers::pi, mostTurns = 1000;
    double angle = double{body.angle} + body.angleRest + step;
    if (std::abs(angle) > mostTurns * wholeTurn) {
        angle = std::fmod(angle, wholeTurn);
    }
    body.angle = static_cast<float>(angle);
    body.angleRest = static_cast<float>(angle - body.angle);
}

void MoveBodies(Physics2DWorld& world, const Solver2D& solver) {
    for (size_t i = 0; i < world.dynamicBodies.size(); i++) {
        world.dynamicBodies[i]->position += solver.movers[i].velocity * solver.subStep;
        TurnBody(*world.dynamicBodies[i], solver.movers[i].turning * solver.subStep);
    }
}

// ---- Contacts

// Where a static body that was moved took this point from. What went farther than the size of the
// other body was put elsewhere, and pushes nothing.
Vec2 WayOfGround(const Body2D& ground, Vec2 point, float longest) {
    if (!ground.stood ||
        (ground.position == ground.startPosition && ground.angle == ground.startAngle)) {
        return {};
    }
    Body2D before;
    before.position = ground.startPosition;
    before.angle = ground.startAngle;
    const Vec2 way = point - BodyPointInWorld2D(before, WorldPointInBody2D(ground, point));
    return Vec2Length(way) < longest ? way : Vec2{};
}

ContactRow2D MakeRow(const Mover2D& a, const Mover2D& b, Vec2 armA, Vec2 armB, Vec2 way) {
    ContactRow2D row = {
        .way = way, .leverA = Vec2Dot(Across(armA), way), .leverB = Vec2Dot(Across(armB), way)};
    row.mass = 1 / (a.inverseMass + row.leverA * row.leverA * a.inverseInertia + b.inverseMass +
                    row.leverB * row.leverB * b.inverseInertia);
    return row;
}

float SpeedAlong(const Solver2D& solver, const ContactConstraint2D& constraint,
                 const ContactRow2D& row) {
    const Mover2D &a = solver.movers[constraint.a], &b = solver.movers[constraint.b];
    return Vec2Dot(a.velocity - b.velocity, row.way) + row.leverA * a.turning -
           row.leverB * b.turning - row.groundSpeed;
}

void PushAlong(Solver2D& solver, const ContactConstraint2D& constraint, const ContactRow2D& row,
               float impulse) {
    Mover2D &a = solver.movers[constraint.a], &b = solver.movers[constraint.b];
    a.velocity += row.way * (impulse * a.inverseMass);
    a.turning += row.leverA * impulse * a.inverseInertia;
    b.velocity -= row.way * (impulse * b.inverseMass);
    b.turning -= row.leverB * impulse * b.inverseInertia;
}

void SetImpulse(Solver2D& solver, const ContactConstraint2D& constraint, ContactRow2D& row,
                float impulse) {
    PushAlong(solver, constraint, row, impulse - row.impulse);
    row.impulse = impulse;
}

const Body2D& OtherOf(const Physics2DWorld& world, const Contact2D& contact) {
    return contact.b >= 0 ? *world.staticBodies[contact.b] : *world.dynamicBodies[~contact.b];
}

struct Material {
    float friction = 0, restitution = 0;
};

// Of ground only its own counts, but for the body's elasticity.
Material MaterialOf(const Body2D& a, const Body2D& b) {
    if (b.kind == BodyKind2D::Static) {
        return {std::max(b.friction, 0.0f), b.restitution + a.elasticity};
    }
    return {std::max((a.friction + b.friction) / 2, 0.0f),
            (a.restitution + b.restitution) / 2 + a.elasticity + b.elasticity};
}

// Begins with the impulses of the last sub-step, for one that is so many times as long.
ContactConstraint2D PrepareContact(const Physics2DWorld& world, Solver2D& solver,
                                   Contact2D& contact, float longer) {
    const Body2D &a = *world.dynamicBodies[~contact.a], &b = OtherOf(world, contact);
    const bool isGround = contact.b >= 0;
    ContactConstraint2D constraint = {
        .a = ~contact.a, .b = isGround ? static_cast<int>(solver.movers.size()) - 1 : ~contact.b};
    const Vec2 armA = contact.point - a.position, armB = contact.point - b.position;
    const Mover2D &moverA = solver.movers[constraint.a], &moverB = solver.movers[constraint.b];
    constraint.normal = MakeRow(moverA, moverB, armA, armB, contact.normal);
    constraint.across = MakeRow(moverA, moverB, armA, armB, Across(contact.normal));
    constraint.gap = -contact.depth;
    constraint.fastest = 0.02f * a.radius / solver.stepTime;
    constraint.friction = MaterialOf(a, b).friction;
    if (isGround) {
        const Vec2 way = WayOfGround(b, contact.point, a.radius);
        for (ContactRow2D* const row : {&constraint.normal, &constraint.across}) {
            row->groundSpeed = Vec2Dot(way, row->way) / solver.stepTime;
        }
        constraint.gap += Vec2Dot(way, contact.normal) * (1 - solver.share);
    }
    // Slower than a fall from a hundredth of its size nothing bounces.
    const float slowSquared = 0.02f * std::fabs(world.gravity) * a.radius;
    const float speed = SpeedAlong(solver, constraint, constraint.normal);
    contact.approach = speed < 0 && speed * speed > slowSquared ? speed : 0;
    constraint.normal.impulse = contact.impulse * longer;
    constraint.across.impulse = contact.frictionImpulse * longer;
    return constraint;
}

void SolveContact(Solver2D& solver, ContactConstraint2D& constraint, bool isSoft) {
    constexpr Softness softness = MakeSoftness(firmAngle, 10);
    ContactRow2D &normal = constraint.normal, &across = constraint.across;
    float speed = SpeedAlong(solver, constraint, normal);
    float kept = normal.impulse, mass = normal.mass;
    if (constraint.gap > 0) { // they may close it
        speed += constraint.gap / solver.subStep;
    } else if (isSoft) {
        speed -= std::min(-constraint.gap * softness.rate / solver.subStep, constraint.fastest);
        kept *= 1 - softness.impulseScale;
        mass *= softness.massScale;
    }
    const float impulse = std::max(kept - mass * speed, 0.0f);
    if (impulse == 0 && normal.impulse == 0 && across.impulse == 0) {
        return;
    }
    SetImpulse(solver, constraint, normal, impulse);
    const float most = constraint.friction * impulse;
    const float stopping = across.impulse - across.mass * SpeedAlong(solver, constraint, across);
    SetImpulse(solver, constraint, across, std::clamp(stopping, -most, most));
}

bool IsHit(const ContactConstraint2D& constraint, const Contact2D& contact) {
    return contact.approach < 0 && constraint.normal.impulse > 0;
}

// What met fast leaves again. After fewer rounds, bodies that meet with two corners would turn.
void Bounce(const Physics2DWorld& world, Solver2D& solver) {
    constexpr int rounds = 4;
    const size_t count = solver.approaching.size();
    for (size_t i = 0; i < rounds * count; i++) {
        const int number = solver.approaching[i % count];
        ContactConstraint2D& constraint = solver.contacts[number];
        const Contact2D& contact = world.contacts[number];
        if (!IsHit(constraint, contact)) {
            continue;
        }
        const float restitution =
            MaterialOf(*world.dynamicBodies[~contact.a], OtherOf(world, contact)).restitution;
        ContactRow2D& normal = constraint.normal;
        const float missing =
            -restitution * contact.approach - SpeedAlong(solver, constraint, normal);
        SetImpulse(solver, constraint, normal,
                   std::max(normal.impulse + normal.mass * missing, 0.0f));
    }
}

// Hands the impulses on to the next sub-step. Those that turned a fall round are not needed again.
void FinishContact(ContactConstraint2D& constraint, Contact2D& contact) {
    contact.touches |= contact.depth > 0 || constraint.normal.impulse > 0;
    if (IsHit(constraint, contact)) {
        constraint.normal.impulse = constraint.across.impulse = contact.approach = 0;
    }
    contact.impulse = constraint.normal.impulse;
    contact.frictionImpulse = constraint.across.impulse;
}

// ---- Joints

void PrepareJoints(Physics2DWorld& world, Solver2D& solver) {
    solver.joints.clear();
    for (std::vector<Joint2D>& joints : world.joints) {
        for (Joint2D& joint : joints) {
            const Body2D& a = *joint.bodyA;
            JointConstraint2D constraint = {.joint = &joint, .a = ~a.index};
            if (joint.bodyB != nullptr) {
                const Body2D& b = *joint.bodyB;
                constraint.b = ~b.index;
                constraint.armB = joint.spring ? Vec2{} : BodyVectorInWorld2D(b, joint.anchorB);
                constraint.gap = b.position + constraint.armB;
            } else {
                constraint.b = static_cast<int>(solver.movers.size()) - 1;
                constraint.gap = joint.fixedPoint;
            }
            constraint.armA = joint.spring ? Vec2{} : BodyVectorInWorld2D(a, joint.anchorA);
            constraint.gap = a.position + constraint.armA - constraint.gap;
            if (std::isfinite(Vec2Length(constraint.gap)) && constraint.a != constraint.b) {
                solver.joints.push_back(constraint);
            }
        }
    }
}

// Along which a spring pulls. Zero: its bodies are at one place.
Vec2 WayOfSpring(const JointConstraint2D& constraint) {
    const float length = Vec2Length(constraint.gap);
    return length > 0 ? constraint.gap * (1 / length) : Vec2{};
}

// To begin with. A spring has turned since, and takes back only what lies along it.
Vec2 LastImpulse(const JointConstraint2D& constraint) {
    const Vec2 impulse = constraint.joint->impulse;
    if (!constraint.joint->spring) {
        return impulse;
    }
    const Vec2 way = WayOfSpring(constraint);
    return way * Vec2Dot(impulse, way);
}

void PushJoint(Solver2D& solver, const JointConstraint2D& constraint, Vec2 impulse) {
    constraint.joint->impulse += impulse;
    Push(solver.movers[constraint.a], constraint.armA, impulse);
    Push(solver.movers[constraint.b], constraint.armB, impulse * -1);
}

Vec2 SpeedOfGap(const Solver2D& solver, const JointConstraint2D& constraint) {
    return PointVelocity(solver.movers[constraint.a], constraint.armA) -
           PointVelocity(solver.movers[constraint.b], constraint.armB);
}

// The anchors come together, in short sub-steps no faster than in long ones: what is left of that
// speed would carry them far in the next long one.
void SolvePoint(Solver2D& solver, const JointConstraint2D& constraint, bool isSoft) {
    const Softness softness =
        isSoft ? MakeSoftness(firmAngle * solver.shortness, 2) : Softness{0, 1, 0};
    const Mover2D &a = solver.movers[constraint.a], &b = solver.movers[constraint.b];
    const Vec2 rA = constraint.armA, rB = constraint.armB;
    const float masses = a.inverseMass + b.inverseMass;
    const float xx = masses + rA.y * rA.y * a.inverseInertia + rB.y * rB.y * b.inverseInertia;
    const float yy = masses + rA.x * rA.x * a.inverseInertia + rB.x * rB.x * b.inverseInertia;
    const float xy = -rA.x * rA.y * a.inverseInertia - rB.x * rB.y * b.inverseInertia;
    const Vec2 missing =
        (SpeedOfGap(solver, constraint) + constraint.gap * (softness.rate / solver.subStep)) * -1;
    // xx * yy - xy * xy without the difference, in which long arms leave no digits.
    const float armsAcross = rA.x * rB.y - rA.y * rB.x;
    const float determinant =
        masses * (xx + yy - masses) + a.inverseInertia * b.inverseInertia * armsAcross * armsAcross;
    PushJoint(solver, constraint,
              Vec2{yy * missing.x - xy * missing.y, xx * missing.y - xy * missing.x} *
                      (softness.massScale / determinant) -
                  constraint.joint->impulse * softness.impulseScale);
}

// Without friction ropes would swing for ever. A pendulum loses a third of its speed in a swing.
void Rub(const Physics2DWorld& world, Solver2D& solver, const JointConstraint2D& constraint) {
    constexpr float rubbing = 0.07f;
    const float length = Vec2Length(constraint.armA) + Vec2Length(constraint.armB) +
                         Vec2Length(constraint.gap); // that of a spring
    if (length > 0) {
        const float swings = std::sqrt(std::fabs(world.gravity) / length) * solver.subStep;
        const float kept = std::max(1 - rubbing * swings, 0.0f);
        for (const int mover : {constraint.a, constraint.b}) {
            solver.movers[mover].velocity = solver.movers[mover].velocity * kept;
            solver.movers[mover].turning *= kept;
        }
    }
}

// Between the middles of the bodies.
void SolveSpring(Solver2D& solver, const JointConstraint2D& constraint) {
    const Joint2D& joint = *constraint.joint;
    const float length = Vec2Length(constraint.gap);
    if (!(length > 0) || !(joint.stiffness > 0)) {
        return;
    }
    constexpr float damping = 0.5f;
    const Softness softness =
        MakeSoftness(std::sqrt(2 * joint.stiffness) * solver.subStep, damping);
    const Vec2 way = WayOfSpring(constraint);
    const float mass =
        1 / (solver.movers[constraint.a].inverseMass + solver.movers[constraint.b].inverseMass);
    const float speed = Vec2Dot(SpeedOfGap(solver, constraint), way) +
                        (length - joint.restLength) * softness.rate / solver.subStep;
    const float impulse =
        -mass * softness.massScale * speed - softness.impulseScale * Vec2Dot(joint.impulse, way);
    PushJoint(solver, constraint, way * impulse);
}

// Bodies turn half as fast once their joint is bent too far from a straight line. A joint to the
// world has no line to bend from.
void ApplyBendLimit(Solver2D& solver, const JointConstraint2D& constraint) {
    const Joint2D& joint = *constraint.joint;
    if (!(joint.angleLimit > 0) || joint.bodyB == nullptr) {
        return;
    }
    Vec2 armA = BodyVectorInWorld2D(*joint.bodyA, joint.anchorA);
    Vec2 armB = BodyVectorInWorld2D(*joint.bodyB, joint.anchorB);
    if (Vec2Normalize(armA) == 0 || Vec2Normalize(armB) == 0) {
        return;
    }
    constexpr float radiansPerTenth = 0.0017453294f;
    if (-Vec2Dot(armA, armB) < std::cos(joint.angleLimit * radiansPerTenth)) {
        solver.movers[constraint.a].turning *= 0.5f;
        solver.movers[constraint.b].turning *= 0.5f;
    }
}

// ---- All together

// With fewer rounds, linkages with long arms would swing ever faster.
void SolveJoints(Solver2D& solver, bool isSoft) {
    constexpr int rounds = 4;
    const size_t count = solver.joints.size();
    for (size_t i = 0; i < rounds * count; i++) {
        const JointConstraint2D& joint = solver.joints[isSoft ? i % count : count - 1 - i % count];
        if (!joint.joint->spring) {
            SolvePoint(solver, joint, isSoft);
        } else if (isSoft) {
            SolveSpring(solver, joint);
        }
    }
}

// The ground has the last word, or heavy bodies would press light ones through it.
void SolveAll(Solver2D& solver, bool isSoft) {
    SolveJoints(solver, isSoft);
    const int ground = static_cast<int>(solver.movers.size()) - 1;
    for (const bool withGround : {false, true}) {
        for (ContactConstraint2D& contact : solver.contacts) {
            if ((contact.b == ground) == withGround) {
                SolveContact(solver, contact, isSoft);
            }
        }
    }
}

} // namespace

void BeginSubSteps2D(Physics2DWorld& world, Solver2D& solver) {
    PrepareMovers(world, solver);
    const float longer = world.subStep > 0 ? solver.subStep / world.subStep : 0;
    solver.contacts.clear();
    solver.approaching.clear();
    for (Contact2D& contact : world.contacts) {
        solver.contacts.push_back(PrepareContact(world, solver, contact, longer));
        if (contact.approach < 0) {
            solver.approaching.push_back(static_cast<int>(solver.contacts.size()) - 1);
        }
    }
}

void SolveSubStep2D(Physics2DWorld& world, Solver2D& solver) {
    assert(solver.subStep > 0 && solver.contacts.size() == world.contacts.size());
    for (size_t i = 0; i < world.dynamicBodies.size(); i++) {
        solver.movers[i].velocity += world.dynamicBodies[i]->acceleration * solver.subStep;
    }
    PrepareJoints(world, solver);
    const float longer = world.subStep > 0 ? solver.subStep / world.subStep : 0;
    world.subStep = solver.subStep;
    for (const ContactConstraint2D& contact : solver.contacts) {
        PushAlong(solver, contact, contact.normal, contact.normal.impulse);
        PushAlong(solver, contact, contact.across, contact.across.impulse);
    }
    for (const JointConstraint2D& joint : solver.joints) {
        const Vec2 impulse = LastImpulse(joint) * longer;
        joint.joint->impulse = {};
        PushJoint(solver, joint, impulse);
    }

    SolveAll(solver, true);
    MoveBodies(world, solver);
    for (ContactConstraint2D& contact : solver.contacts) {
        contact.gap += SpeedAlong(solver, contact, contact.normal) * solver.subStep;
    }
    SolveAll(solver, false);
    Bounce(world, solver);
    for (size_t i = 0; i < solver.contacts.size(); i++) {
        FinishContact(solver.contacts[i], world.contacts[i]);
    }
    for (const JointConstraint2D& joint : solver.joints) {
        Rub(world, solver, joint);
        ApplyBendLimit(solver, joint);
    }
}

void EndSubSteps2D(Physics2DWorld& world, const Solver2D& solver) {
    for (size_t i = 0; i < world.dynamicBodies.size(); i++) {
        world.dynamicBodies[i]->velocity = solver.movers[i].velocity;
        SetTurningSpeed2D(*world.dynamicBodies[i], solver.movers[i].turning);
    }
}
