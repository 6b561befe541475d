// The selected body of a plane.

#include "engine/physics/physics_2d_step.h"
#include "engine/scriptapi/physics2d/selection_2d.h"

namespace {

// ---- Place and motion

int32_t SetPlace(ScriptCall& call) {
    if (Body2D* body = FindBody2D(call)) {
        const Selection2D& placement = SelectionOf(call);
        body->position = Placed2D(placement, call.Float(0), call.Float(1));
        body->angle = placement.angle + call.Float(2);
        UpdateBodyFrame2D(*body);
        return 0;
    }
    return -1;
}

template <bool degrees>
int32_t SetDefaultPlacement(ScriptCall& call) {
    Selection2D& placement = SelectionOf(call);
    placement.offset = {call.Float(0), call.Float(1)};
    placement.angle = call.Float(2) * (degrees ? degreesToRadians : 1);
    return 0;
}

int32_t SetVelocity(ScriptCall& call) {
    if (Body2D* body = FindBody2D(call)) {
        body->velocity = {call.Float(0), call.Float(1)};
        body->angularVelocity = call.Float(2);
        return 0;
    }
    return -1;
}

int32_t SetForce(ScriptCall& call) {
    if (Body2D* body = FindBody2D(call)) {
        body->force = {call.Float(0), call.Float(1)};
        return 0;
    }
    return -1;
}

int32_t SetFalling(ScriptCall& call) {
    if (Body2D* body = FindBody2D(call)) {
        body->acceleration.y = -World2DOf(call).gravity;
        return 0;
    }
    return -1;
}

// ---- Single values

template <float Body2D::*value>
int32_t Set(ScriptCall& call) {
    if (Body2D* body = FindBody2D(call)) {
        body->*value = call.Float(0);
        return 0;
    }
    return -1;
}

template <float Body2D::*value>
float Get(ScriptCall& call) {
    const Body2D* body = FindBody2D(call);
    return body != nullptr ? body->*value : -1;
}

template <Vec2 Body2D::*vector, float Vec2::*axis>
float GetAxis(ScriptCall& call) {
    const Body2D* body = FindBody2D(call);
    return body != nullptr ? body->*vector.*axis : -1;
}

template <bool Body2D::*flag>
int32_t Is(ScriptCall& call) {
    const Body2D* body = FindBody2D(call);
    return body != nullptr ? body->*flag : -1;
}

int32_t IsBall(ScriptCall& call) {
    const Body2D* body = FindBody2D(call);
    return body != nullptr ? body->shape == BodyShape2D::Ball : -1;
}

int32_t SwitchCollisionWithClass(ScriptCall& call) {
    if (Body2D* body = FindBody2D(call)) {
        body->noCollisionWithinClass = call.Int(0) == 0;
        return 0;
    }
    return -1;
}

// ---- Segments

int32_t AddSegment(ScriptCall& call) {
    if (Body2D* body = FindBody2D(call)) {
        Add2DSegment(*body, call.Float(0), call.Float(1), call.Float(2), call.Float(3));
        return 0;
    }
    return -1;
}

int32_t Centre(ScriptCall& call) {
    if (Body2D* body = FindBody2D(call)) {
        Center2D(*body);
        return 0;
    }
    return -1;
}

int32_t CountSegments(ScriptCall& call) {
    const Body2D* body = FindBody2D(call);
    return body != nullptr ? static_cast<int32_t>(body->segments.size()) : -1;
}

// Of numbers beyond the last segment it is the last one.
template <Vec2 Segment2D::*end, float Vec2::*axis>
float GetSegment(ScriptCall& call) {
    const Body2D* body = FindBody2D(call);
    if (body == nullptr) {
        return -1;
    }
    const int last = static_cast<int>(body->segments.size()) - 1;
    return last >= 0 ? body->segments[std::clamp(call.Int(0), 0, last)].*end.*axis : 0;
}

constexpr ScriptHandler handlers[] = {
    {"setProp", SetPlace},
    {"setPropDefault", SetDefaultPlacement<false>},
    {"setPropDefaultDegrees", SetDefaultPlacement<true>},
    {"setPropVel", SetVelocity},
    {"setForce", SetForce},
    {"setFalling", SetFalling},
    {"setMass", Set<&Body2D::mass>},
    {"setMomentum", Set<&Body2D::momentum>},
    {"setFriction", Set<&Body2D::friction>},
    {"setRestitution", Set<&Body2D::restitution>},
    {"setElasticity", Set<&Body2D::elasticity>},
    {"enableCollision", SwitchCollisionWithClass},
    {"getPropX", GetAxis<&Body2D::position, &Vec2::x>},
    {"getPropY", GetAxis<&Body2D::position, &Vec2::y>},
    {"getPropW", Get<&Body2D::angle>},
    {"getPropVX", GetAxis<&Body2D::velocity, &Vec2::x>},
    {"getPropVY", GetAxis<&Body2D::velocity, &Vec2::y>},
    {"getPropVW", Get<&Body2D::angularVelocity>},
    {"getPropR", Get<&Body2D::radius>},
    {"isBall", IsBall},
    {"isStatic", Is<&Body2D::resting>},
    {"isCollisionsGround", Is<&Body2D::hitGround>},
    {"isCollisionsObject", Is<&Body2D::hitObject>},
    {"add", AddSegment},
    {"center", Centre},
    {"getNBSegments", CountSegments},
    {"getSegmentsX1", GetSegment<&Segment2D::world1, &Vec2::x>},
    {"getSegmentsY1", GetSegment<&Segment2D::world1, &Vec2::y>},
    {"getSegmentsX2", GetSegment<&Segment2D::world2, &Vec2::x>},
    {"getSegmentsY2", GetSegment<&Segment2D::world2, &Vec2::y>},
    {"getSegmentsBaseX1", GetSegment<&Segment2D::base1, &Vec2::x>},
    {"getSegmentsBaseY1", GetSegment<&Segment2D::base1, &Vec2::y>},
    {"getSegmentsBaseX2", GetSegment<&Segment2D::base2, &Vec2::x>},
    {"getSegmentsBaseY2", GetSegment<&Segment2D::base2, &Vec2::y>},
};

} // namespace

void BindPhysics2dBody2dFunctions(Session& session) {
    BindHandlers(session, handlers);
}
