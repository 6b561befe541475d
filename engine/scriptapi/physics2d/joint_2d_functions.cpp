// Joints, pivots and springs between the bodies of a plane. They belong to the current class.

#include "engine/scriptapi/arguments/overbounds.h"
#include "engine/scriptapi/physics2d/selection_2d.h"

namespace {

constexpr size_t mostJoints = 32; // of a class

std::vector<Joint2D>& JointsOf(const ScriptCall& call) {
    Physics2DWorld& world = World2DOf(call);
    return world.joints[world.currentJointClass];
}

// "Parameters not initialized."
Body2D* FindDynamic(const ScriptCall& call, int argument) {
    const std::unique_ptr<Body2D>* body = ElementAt(call, argument, World2DOf(call).dynamicBodies);
    if (body == nullptr) {
        call.Fail(notInitialized);
    }
    return body != nullptr ? body->get() : nullptr;
}

bool HasRoom(const ScriptCall& call) {
    return JointsOf(call).size() < mostJoints;
}

int32_t ChooseClass(ScriptCall& call) {
    if (!CheckIndex(call, 0, jointClassLimit2D)) {
        return -1;
    }
    World2DOf(call).currentJointClass = call.Int(0);
    return 0;
}

int32_t CountJoints(ScriptCall& call) {
    return static_cast<int32_t>(JointsOf(call).size());
}

// ---- Making. The point is placed by the default placement, but that of a fixed joint isn't.

using AddJoint = int (*)(Physics2DWorld&, Body2D&, Body2D&, float, float);
using AddJointWithValue = int (*)(Physics2DWorld&, Body2D&, Body2D&, float, float, float);

template <auto add>
int32_t JoinBodies(ScriptCall& call) {
    Body2D* a = FindDynamic(call, 0);
    Body2D* b = FindDynamic(call, 1);
    if (a == nullptr || b == nullptr || !HasRoom(call)) {
        return -1;
    }
    const Vec2 point = Placed2D(SelectionOf(call), call.Float(2), call.Float(3));
    Physics2DWorld& world = World2DOf(call);
    if constexpr (std::is_convertible_v<decltype(add), AddJoint>) {
        return add(world, *a, *b, point.x, point.y);
    } else if constexpr (std::is_convertible_v<decltype(add), AddJointWithValue>) {
        return add(world, *a, *b, point.x, point.y, call.Float(4));
    } else {
        return add(world, *a, *b, point.x, point.y, call.Float(4), call.Float(5));
    }
}

template <bool limited>
int32_t FixBody(ScriptCall& call) {
    Body2D* body = FindDynamic(call, 0);
    if (body == nullptr || !HasRoom(call)) {
        return -1;
    }
    Physics2DWorld& world = World2DOf(call);
    return limited ? AddJointFixeLim2D(world, *body, call.Float(1), call.Float(2), call.Float(3))
                   : AddJointFixe2D(world, *body, call.Float(1), call.Float(2));
}

// ---- Deleting

int32_t DeleteJoint(ScriptCall& call) {
    const Body2D* a = FindDynamic(call, 0);
    const Body2D* b = FindDynamic(call, 1);
    if (a == nullptr || b == nullptr) {
        return -1;
    }
    DelJoint2D(World2DOf(call), a, b);
    return 0;
}

int32_t DeleteFixedJoint(ScriptCall& call) {
    const Body2D* body = FindDynamic(call, 0);
    if (body == nullptr) {
        return -1;
    }
    DelJointFixe2D(World2DOf(call), body);
    return 0;
}

int32_t DeleteJointByIndex(ScriptCall& call) {
    if (ElementAt(call, 0, JointsOf(call)) != nullptr) {
        DelJointByIndex2D(World2DOf(call), call.Int(0));
    }
    return 0;
}

// ---- Reading

const Joint2D* FindJoint(const ScriptCall& call) {
    return FindElement(call, 0, JointsOf(call));
}

int32_t GetType(ScriptCall& call) {
    const Joint2D* joint = FindJoint(call);
    return joint == nullptr ? -1 : joint->fixed ? 0 : joint->spring ? 2 : 1;
}

template <float Vec2::*axis>
float GetJointPoint(ScriptCall& call) {
    const Joint2D* joint = FindJoint(call);
    return joint != nullptr ? BodyPointInWorld2D(*joint->bodyA, joint->anchorA).*axis : -1;
}

// A fixed joint has no second body: none is selected then.
template <Body2D* Joint2D::*body>
int32_t SelectBodyOfJoint(ScriptCall& call) {
    const Joint2D* joint = FindJoint(call);
    if (joint == nullptr) {
        return -1;
    }
    SelectionOf(call).current2DBody = joint->*body;
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setClassJoints", ChooseClass},
    {"getNbJoints", CountJoints},
    {"addJoint", JoinBodies<AddJoint2D>},
    {"addJointLim", JoinBodies<AddJointLim2D>},
    {"addPivot", JoinBodies<AddPivot2D>},
    {"addPivotLim", JoinBodies<AddPivotLim2D>},
    {"addSpring", JoinBodies<AddSpring2D>},
    {"addSpringLim", JoinBodies<AddSpringLim2D>},
    {"addJointFixe", FixBody<false>},
    {"addJointFixeLim", FixBody<true>},
    {"delJoint", DeleteJoint},
    {"delJointFixe", DeleteFixedJoint},
    {"delJointByIndex", DeleteJointByIndex},
    {"getJointType", GetType},
    {"getJointX", GetJointPoint<&Vec2::x>},
    {"getJointY", GetJointPoint<&Vec2::y>},
    {"setJointDynamicInstanceObj1", SelectBodyOfJoint<&Joint2D::bodyA>},
    {"setJointDynamicInstanceObj2", SelectBodyOfJoint<&Joint2D::bodyB>},
};

} // namespace

void BindPhysics2dJoint2dFunctions(Session& session) {
    BindHandlers(session, handlers);
}
