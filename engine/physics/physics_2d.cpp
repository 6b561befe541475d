#include "engine/physics/physics_2d.h"

#include <algorithm>
#include <cassert>
#include <cmath>

namespace {

// Null: the current class is out of range, as scripts may set it.
std::vector<Joint2D>* CurrentJoints(Physics2DWorld& world) {
    if (world.currentJointClass < 0 || world.currentJointClass >= jointClassLimit2D) {
        return nullptr;
    }
    return &world.joints[world.currentJointClass];
}

int AddToClass(Physics2DWorld& world, Joint2D joint, float x, float y) {
    assert(joint.bodyA != nullptr);
    std::vector<Joint2D>* const joints = CurrentJoints(world);
    if (!joints) {
        return -1;
    }
    joint.anchorA = WorldPointInBody2D(*joint.bodyA, {x, y});
    if (joint.bodyB) {
        joint.anchorB = WorldPointInBody2D(*joint.bodyB, {x, y});
    } else {
        joint.fixed = true;
        joint.fixedPoint = {x, y};
    }
    for (Body2D* const body : {joint.bodyA, joint.bodyB}) {
        if (body) {
            body->jointed = true;
            body->jointClass = world.currentJointClass;
        }
    }
    world.jointClassCount = std::max(world.jointClassCount, world.currentJointClass + 1);
    joints->push_back(joint);
    return static_cast<int>(joints->size()) - 1;
}

// A body without joints moves freely again, and turns as fast as before.
void UpdateJointedFlag(const Physics2DWorld& world, Body2D* body) {
    if (!body) {
        return;
    }
    const float speed = TurningSpeed2D(*body);
    body->jointed = std::ranges::any_of(world.joints, [&](const std::vector<Joint2D>& joints) {
        return std::ranges::any_of(joints, [&](const Joint2D& joint) {
            return joint.bodyA == body || joint.bodyB == body;
        });
    });
    SetTurningSpeed2D(*body, speed);
}

void DeleteJoint(const Physics2DWorld& world, std::vector<Joint2D>& joints, size_t index) {
    const Joint2D joint = joints[index];
    joints.erase(joints.begin() + index);
    UpdateJointedFlag(world, joint.bodyA);
    UpdateJointedFlag(world, joint.bodyB);
}

void DeleteJointsOf(Physics2DWorld& world, const Body2D* body) {
    for (std::vector<Joint2D>& joints : world.joints) {
        for (size_t i = joints.size(); i-- > 0;) {
            if (joints[i].bodyA == body || joints[i].bodyB == body) {
                DeleteJoint(world, joints, i);
            }
        }
    }
}

// The indexes of later bodies come nearer to zero.
void ForgetContacts(Physics2DWorld& world, int index) {
    std::erase_if(world.contacts, [&](const Contact2D& contact) {
        return contact.a == index || contact.b == index;
    });
    for (Contact2D& contact : world.contacts) {
        for (int* const other : {&contact.a, &contact.b}) {
            if (index >= 0) {
                *other -= *other > index ? 1 : 0;
            } else {
                *other += *other < index ? 1 : 0;
            }
        }
    }
}

void DeleteBody(Physics2DWorld& world, std::vector<std::unique_ptr<Body2D>>& bodies, int slot) {
    const int count = static_cast<int>(bodies.size());
    if (slot < 0 || slot >= count) {
        return;
    }
    DeleteJointsOf(world, bodies[slot].get());
    ForgetContacts(world, bodies[slot]->index);
    assert(bodies[slot]->index == (bodies[slot]->kind == BodyKind2D::Dynamic ? ~slot : slot));
    bodies.erase(bodies.begin() + slot);
    for (int i = slot; i < count - 1; i++) {
        bodies[i]->index = bodies[i]->kind == BodyKind2D::Dynamic ? ~i : i;
    }
}

// Joins it to those that end where it begins, and begin where it ends.
void ConnectLastSegment(Body2D& body) {
    std::vector<Segment2D>& segments = body.segments;
    const int last = static_cast<int>(segments.size()) - 1;
    Segment2D& added = segments[last];
    added.length = Vec2Length(added.base1 - added.base2);
    const auto meet = [&](Vec2 a, Vec2 b) { return Vec2Length(a - b) <= 1e-4f * added.length; };
    for (int i = 0; i < last; i++) {
        if (added.before < 0 && segments[i].after < 0 && meet(segments[i].base1, added.base2)) {
            added.before = i;
            segments[i].after = last;
        }
        if (added.after < 0 && segments[i].before < 0 && meet(segments[i].base2, added.base1)) {
            added.after = i;
            segments[i].before = last;
        }
    }
    float area = 0; // negative: of a hole that others are in
    body.closed = true;
    for (const Segment2D& segment : segments) {
        area += segment.base2.x * segment.base1.y - segment.base2.y * segment.base1.x;
        body.closed &= segment.before >= 0 && segment.after >= 0;
    }
    body.closed &= area > 0;
}

} // namespace

void Free2DPhysics(Physics2DWorld& world) {
    for (std::vector<Joint2D>& joints : world.joints) {
        joints.clear();
    }
    world.jointClassCount = 0;
    world.dynamicBodies.clear();
    world.staticBodies.clear();
    world.contacts.clear();
    world.longestSubStep = 0;
    world.neighbours = nullptr;
    world.solver = nullptr;
}

void Reset2DPhysics(Physics2DWorld& world) {
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        body->acceleration = {};
        body->angularVelocity = 0;
    }
}

Body2D& AddDynamicBody2D(Physics2DWorld& world) {
    Body2D& body = *world.dynamicBodies.emplace_back(std::make_unique<Body2D>());
    body.kind = BodyKind2D::Dynamic;
    body.index = ~(static_cast<int>(world.dynamicBodies.size()) - 1);
    body.acceleration.y = -world.gravity;
    return body;
}

Body2D& AddDynamicBall2D(Physics2DWorld& world, float radius) {
    Body2D& body = AddDynamicBody2D(world);
    body.shape = BodyShape2D::Ball;
    body.radius = radius;
    return body;
}

Body2D& AddStaticBody2D(Physics2DWorld& world) {
    Body2D& body = *world.staticBodies.emplace_back(std::make_unique<Body2D>());
    body.kind = BodyKind2D::Static;
    body.index = static_cast<int>(world.staticBodies.size()) - 1;
    return body;
}

void DelDynamic2D(Physics2DWorld& world, int slot) {
    DeleteBody(world, world.dynamicBodies, slot);
}

void DelStatic2D(Physics2DWorld& world, int slot) {
    DeleteBody(world, world.staticBodies, slot);
}

// The second point is stored first.
void Add2DSegment(Body2D& body, float x1, float y1, float x2, float y2) {
    body.segments.push_back({.base1 = {x2, y2}, .base2 = {x1, y1}});
    ConnectLastSegment(body);
    constexpr float unbounded = 100000;
    body.boundsMin = {unbounded, unbounded};
    body.boundsMax = {-unbounded, -unbounded};
    for (const Segment2D& segment : body.segments) {
        for (const Vec2& point : {segment.base1, segment.base2}) {
            body.boundsMin.x = std::min(body.boundsMin.x, point.x);
            body.boundsMin.y = std::min(body.boundsMin.y, point.y);
            body.boundsMax.x = std::max(body.boundsMax.x, point.x);
            body.boundsMax.y = std::max(body.boundsMax.y, point.y);
        }
    }
    body.radius = Vec2Length(body.boundsMax - body.boundsMin);
}

void Center2D(Body2D& body) {
    if (body.segments.empty()) {
        return; // a ball keeps its radius
    }
    const Vec2 middle = (body.boundsMin + body.boundsMax) * 0.5f;
    const Vec2 size = body.boundsMax - body.boundsMin;
    for (Segment2D& segment : body.segments) {
        segment.base1 -= middle;
        segment.base2 -= middle;
    }
    body.boundsMin = size * -0.5f;
    body.boundsMax = size * 0.5f;
    body.radius = Vec2Length(size);
}

float MassOf2D(const Body2D& body) {
    return body.mass > 0 ? body.mass : Body2D().mass;
}

float TurningSpeed2D(const Body2D& body) {
    return body.jointed ? body.angularVelocity : body.angularVelocity / MassOf2D(body);
}

void SetTurningSpeed2D(Body2D& body, float speed) {
    body.angularVelocity = body.jointed ? speed : speed * MassOf2D(body);
}

Vec2 BodyVectorInWorld2D(const Body2D& body, Vec2 vector) {
    const float c = std::cos(body.angle), s = std::sin(body.angle);
    return {vector.x * c + vector.y * s, vector.y * c - vector.x * s};
}

Vec2 BodyPointInWorld2D(const Body2D& body, Vec2 point) {
    return body.position + BodyVectorInWorld2D(body, point);
}

Vec2 WorldPointInBody2D(const Body2D& body, Vec2 point) {
    const Vec2 arm = point - body.position;
    const float c = std::cos(body.angle), s = std::sin(body.angle);
    return {arm.x * c - arm.y * s, arm.x * s + arm.y * c};
}

int AddJoint2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y) {
    return AddJointLim2D(world, a, b, x, y, -1);
}

int AddJointLim2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y, float limit) {
    return AddToClass(world, {.bodyA = &a, .bodyB = &b, .angleLimit = limit}, x, y);
}

int AddJointFixe2D(Physics2DWorld& world, Body2D& body, float x, float y) {
    return AddJointFixeLim2D(world, body, x, y, -1);
}

int AddJointFixeLim2D(Physics2DWorld& world, Body2D& body, float x, float y, float limit) {
    return AddToClass(world, {.bodyA = &body, .angleLimit = limit}, x, y);
}

int AddPivot2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y) {
    return AddPivotLim2D(world, a, b, x, y, -1);
}

int AddPivotLim2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y, float limit) {
    return AddToClass(world, {.bodyA = &a, .bodyB = &b, .pivot = true, .angleLimit = limit}, x, y);
}

int AddSpring2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y, float stiffness) {
    return AddSpringLim2D(world, a, b, x, y, stiffness, -1);
}

int AddSpringLim2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y, float stiffness,
                   float limit) {
    const Joint2D spring = {.bodyA = &a,
                            .bodyB = &b,
                            .spring = true,
                            .stiffness = stiffness,
                            .restLength = Vec2Length(a.position - b.position),
                            .angleLimit = limit};
    return AddToClass(world, spring, x, y);
}

int DelJoint2D(Physics2DWorld& world, const Body2D* a, const Body2D* b) {
    std::vector<Joint2D>* const joints = CurrentJoints(world);
    if (!joints) {
        return 0;
    }
    const auto found = std::ranges::find_if(
        *joints, [&](const Joint2D& joint) { return joint.bodyA == a && joint.bodyB == b; });
    if (found != joints->end()) {
        DeleteJoint(world, *joints, found - joints->begin());
    }
    return static_cast<int>(joints->size());
}

int DelJointFixe2D(Physics2DWorld& world, const Body2D* body) {
    return DelJoint2D(world, body, nullptr);
}

void DelJointByIndex2D(Physics2DWorld& world, int index) {
    std::vector<Joint2D>* const joints = CurrentJoints(world);
    if (joints && index >= 0 && index < static_cast<int>(joints->size())) {
        DeleteJoint(world, *joints, index);
    }
}
