#include "engine/physics/physics_2d_solver.h"

#include <algorithm>
#include <cassert>
#include <cmath>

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

void PrepareMovers(const Physics2DWorld& world, Solver2D& solver) {
    solver.movers.clear();
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        solver.movers.push_back({body->velocity + body->acceleration * solver.subStep,
                                 TurningSpeed2D(*body), 1 / MassOf2D(*body),
                                 InverseInertiaOf(*body)});
    }
    solver.movers.emplace_back();
}

void MoveBodies(Physics2DWorld& world, const Solver2D& solver) {
    for (size_t i = 0; i < world.dynamicBodies.size(); i++) {
        world.dynamicBodies[i]->position += solver.movers[i].velocity * solver.subStep;
        world.dynamicBodies[i]->angle += solver.movers[i].turning * solver.subStep;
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

float InverseMassAlong(const Mover2D& mover, Vec2 arm, Vec2 way) {
    const float lever = Vec2Dot(Across(arm), way);
    return mover.inverseMass + lever * lever * mover.inverseInertia;
}

float SpeedAlong(const Solver2D& solver, const ContactConstraint2D& constraint, Vec2 way) {
    const Vec2 velocity = PointVelocity(solver.movers[constraint.a], constraint.armA) -
                          PointVelocity(solver.movers[constraint.b], constraint.armB);
    return Vec2Dot(velocity - constraint.groundVelocity, way);
}

ContactConstraint2D PrepareContact(const Physics2DWorld& world, const Solver2D& solver,
                                   Contact2D& contact) {
    const Body2D& a = *world.dynamicBodies[~contact.a];
    const bool isGround = contact.b >= 0;
    const Body2D& b = isGround ? *world.staticBodies[contact.b] : *world.dynamicBodies[~contact.b];
    ContactConstraint2D constraint;
    constraint.a = ~contact.a;
    constraint.b = isGround ? static_cast<int>(solver.movers.size()) - 1 : ~contact.b;
    constraint.armA = contact.point - a.position;
    constraint.armB = contact.point - b.position;
    constraint.gap = -contact.depth;
    constraint.fastest = 0.02f * a.radius / solver.stepTime;
    constraint.friction = isGround ? b.friction : (a.friction + b.friction) / 2;
    constraint.bounce = (isGround ? b.restitution : (a.restitution + b.restitution) / 2) +
                        a.elasticity + (isGround ? 0 : b.elasticity);
    if (isGround) {
        const Vec2 way = WayOfGround(b, contact.point, a.radius);
        constraint.groundVelocity = way * (1 / solver.stepTime);
        constraint.gap += Vec2Dot(way, contact.normal) * (1 - solver.share);
    }
    const auto effectiveMass = [&](Vec2 way) {
        return 1 / (InverseMassAlong(solver.movers[constraint.a], constraint.armA, way) +
                    InverseMassAlong(solver.movers[constraint.b], constraint.armB, way));
    };
    constraint.mass = effectiveMass(contact.normal);
    constraint.frictionMass = effectiveMass(Across(contact.normal));
    // Slower than a fall from a hundredth of its size nothing bounces.
    const float slow = std::sqrt(2 * std::fabs(world.gravity) * 0.01f * a.radius);
    const float speed = SpeedAlong(solver, constraint, contact.normal);
    contact.approach = std::min(contact.approach, speed < -slow ? speed : 0);
    return constraint;
}

void PushContact(Solver2D& solver, const ContactConstraint2D& constraint, Vec2 impulse) {
    Push(solver.movers[constraint.a], constraint.armA, impulse);
    Push(solver.movers[constraint.b], constraint.armB, impulse * -1);
}

// Sets the impulse along the normal.
void SetImpulse(Solver2D& solver, const ContactConstraint2D& constraint, Contact2D& contact,
                float impulse) {
    impulse = std::max(impulse, 0.0f);
    PushContact(solver, constraint, contact.normal * (impulse - contact.impulse));
    contact.impulse = impulse;
}

void SolveContact(Solver2D& solver, const ContactConstraint2D& constraint, Contact2D& contact,
                  bool isSoft) {
    constexpr Softness softness = MakeSoftness(0.8f, 10);
    const float speed = SpeedAlong(solver, constraint, contact.normal);
    if (constraint.gap > 0) { // they may close it
        const float missing = speed + constraint.gap / solver.subStep;
        SetImpulse(solver, constraint, contact, contact.impulse - constraint.mass * missing);
    } else if (isSoft) {
        const float apart =
            std::min(-constraint.gap * softness.rate / solver.subStep, constraint.fastest);
        SetImpulse(solver, constraint, contact,
                   contact.impulse * (1 - softness.impulseScale) -
                       constraint.mass * softness.massScale * (speed - apart));
    } else {
        SetImpulse(solver, constraint, contact, contact.impulse - constraint.mass * speed);
    }
    const Vec2 along = Across(contact.normal);
    const float most = std::max(constraint.friction, 0.0f) * contact.impulse;
    const float stopping =
        contact.frictionImpulse - constraint.frictionMass * SpeedAlong(solver, constraint, along);
    const float impulse = std::clamp(stopping, -most, most);
    PushContact(solver, constraint, along * (impulse - contact.frictionImpulse));
    contact.frictionImpulse = impulse;
}

// What met fast leaves again. The impulse that turned it round is not needed in the next sub-step.
void Bounce(Solver2D& solver, const ContactConstraint2D& constraint, Contact2D& contact) {
    if (contact.approach == 0 || contact.impulse == 0) {
        return;
    }
    const float missing =
        -constraint.bounce * contact.approach - SpeedAlong(solver, constraint, contact.normal);
    SetImpulse(solver, constraint, contact, contact.impulse + constraint.mass * missing);
    contact.impulse = contact.frictionImpulse = contact.approach = 0;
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

void PushJoint(Solver2D& solver, const JointConstraint2D& constraint, Vec2 impulse) {
    constraint.joint->impulse += impulse;
    Push(solver.movers[constraint.a], constraint.armA, impulse);
    Push(solver.movers[constraint.b], constraint.armB, impulse * -1);
}

Vec2 SpeedOfGap(const Solver2D& solver, const JointConstraint2D& constraint) {
    return PointVelocity(solver.movers[constraint.a], constraint.armA) -
           PointVelocity(solver.movers[constraint.b], constraint.armB);
}

// The anchors come together.
void SolvePoint(Solver2D& solver, const JointConstraint2D& constraint, bool isSoft) {
    constexpr Softness soft = MakeSoftness(1.6f, 2), firm = {0, 1, 0};
    const Softness& softness = isSoft ? soft : firm;
    const Mover2D &a = solver.movers[constraint.a], &b = solver.movers[constraint.b];
    const Vec2 rA = constraint.armA, rB = constraint.armB;
    const float masses = a.inverseMass + b.inverseMass;
    const float xx = masses + rA.y * rA.y * a.inverseInertia + rB.y * rB.y * b.inverseInertia;
    const float yy = masses + rA.x * rA.x * a.inverseInertia + rB.x * rB.x * b.inverseInertia;
    const float xy = -rA.x * rA.y * a.inverseInertia - rB.x * rB.y * b.inverseInertia;
    const Vec2 missing =
        (SpeedOfGap(solver, constraint) + constraint.gap * (softness.rate / solver.subStep)) * -1;
    const float determinant = xx * yy - xy * xy;
    PushJoint(solver, constraint,
              Vec2{yy * missing.x - xy * missing.y, xx * missing.y - xy * missing.x} *
                      (softness.massScale / determinant) -
                  constraint.joint->impulse * softness.impulseScale);
}

// Without friction ropes would swing for ever. A pendulum loses a third of its speed in a swing.
void Rub(const Physics2DWorld& world, Solver2D& solver, const JointConstraint2D& constraint) {
    constexpr float rubbing = 0.07f;
    const float length = Vec2Length(constraint.armA) + Vec2Length(constraint.armB);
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
    const Vec2 way = constraint.gap * (1 / length);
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

void SolveAll(Physics2DWorld& world, Solver2D& solver, bool isSoft) {
    const size_t count = solver.joints.size();
    for (size_t i = 0; i < count; i++) {
        const JointConstraint2D& joint = solver.joints[isSoft ? i : count - 1 - i];
        if (!joint.joint->spring) {
            SolvePoint(solver, joint, isSoft);
        } else if (isSoft) {
            SolveSpring(solver, joint);
        }
    }
    for (size_t i = 0; i < solver.contacts.size(); i++) {
        SolveContact(solver, solver.contacts[i], world.contacts[i], isSoft);
    }
}

} // namespace

void SolveSubStep2D(Physics2DWorld& world, Solver2D& solver) {
    assert(solver.subStep != 0 && world.iterations > 0);
    PrepareMovers(world, solver);
    solver.contacts.clear();
    for (Contact2D& contact : world.contacts) {
        solver.contacts.push_back(PrepareContact(world, solver, contact));
    }
    PrepareJoints(world, solver);

    // As long as the last sub-step was, so long were its impulses.
    const float scale = world.subStep > 0 ? solver.subStep / world.subStep : 0;
    for (size_t i = 0; i < world.contacts.size(); i++) {
        Contact2D& contact = world.contacts[i];
        contact.impulse *= scale;
        contact.frictionImpulse *= scale;
        PushContact(
            solver, solver.contacts[i],
            contact.normal * contact.impulse + Across(contact.normal) * contact.frictionImpulse);
    }
    for (const JointConstraint2D& joint : solver.joints) {
        const Vec2 impulse = joint.joint->impulse * scale;
        joint.joint->impulse = {};
        PushJoint(solver, joint, impulse);
    }
    world.subStep = solver.subStep;

    SolveAll(world, solver, true);
    MoveBodies(world, solver);
    for (size_t i = 0; i < solver.contacts.size(); i++) {
        ContactConstraint2D& constraint = solver.contacts[i];
        constraint.gap += SpeedAlong(solver, constraint, world.contacts[i].normal) * solver.subStep;
    }
    SolveAll(world, solver, false);
    for (size_t i = 0; i < solver.contacts.size(); i++) {
        world.contacts[i].touches = world.contacts[i].depth > 0 || world.contacts[i].impulse > 0;
        Bounce(solver, solver.contacts[i], world.contacts[i]);
    }
    for (const JointConstraint2D& joint : solver.joints) {
        Rub(world, solver, joint);
        ApplyBendLimit(solver, joint);
    }
    for (size_t i = 0; i < world.dynamicBodies.size(); i++) {
        world.dynamicBodies[i]->velocity = solver.movers[i].velocity;
        SetTurningSpeed2D(*world.dynamicBodies[i], solver.movers[i].turning);
    }
}
