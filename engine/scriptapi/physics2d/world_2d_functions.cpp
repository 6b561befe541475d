// Worlds of the plane and their lists of bodies.

#include "engine/physics/physics_2d_step.h"
#include "engine/scriptapi/physics2d/selection_2d.h"

namespace {

using BodyList = std::vector<std::unique_ptr<Body2D>>;

constexpr size_t mostBodies = 512; // of each kind

// ---- Worlds

int32_t EmptyWorld(ScriptCall& call) {
    Physics2DWorld& world = World2DOf(call);
    Body2D*& selected = SelectionOf(call).current2DBody;
    for (const BodyList* list : {&world.dynamicBodies, &world.staticBodies}) {
        for (const std::unique_ptr<Body2D>& body : *list) {
            selected = body.get() == selected ? nullptr : selected;
        }
    }
    Free2DPhysics(world);
    return 0;
}

int32_t ChooseWorld(ScriptCall& call) {
    if (!CheckIndex(call, 0, physics2DWorldCount)) {
        return -1;
    }
    SelectionOf(call).current2DWorld = call.Int(0);
    return 0;
}

int32_t Process(ScriptCall& call) {
    Process2DPhysics(World2DOf(call), call.Float(0));
    return 0;
}

int32_t StopTurning(ScriptCall& call) {
    Reset2DPhysics(World2DOf(call));
    return 0;
}

int32_t SetGravity(ScriptCall& call) {
    World2DOf(call).gravity = call.Float(0);
    return 0;
}

int32_t SetIterations(ScriptCall& call) {
    constexpr int most = 10000;
    World2DOf(call).iterations = std::clamp(call.Int(0), 0, most);
    return 0;
}

int32_t SetPrecisions(ScriptCall& call) {
    World2DOf(call).velocityPrecision = call.Float(0);
    World2DOf(call).angularPrecision = call.Float(1);
    return 0;
}

// ---- Bodies

int32_t LastIndex(const BodyList& bodies) {
    return static_cast<int32_t>(bodies.size()) - 1;
}

int32_t AddDynamic(ScriptCall& call) {
    BodyList& bodies = World2DOf(call).dynamicBodies;
    if (bodies.size() >= mostBodies) {
        return -1;
    }
    AddDynamicBody2D(World2DOf(call));
    return LastIndex(bodies);
}

int32_t AddBall(ScriptCall& call) {
    BodyList& bodies = World2DOf(call).dynamicBodies;
    if (bodies.size() >= mostBodies) {
        return -1;
    }
    AddDynamicBall2D(World2DOf(call), call.Float(0));
    return LastIndex(bodies);
}

int32_t AddStatic(ScriptCall& call) {
    BodyList& bodies = World2DOf(call).staticBodies;
    if (bodies.size() >= mostBodies) {
        return -1;
    }
    AddStaticBody2D(World2DOf(call));
    return LastIndex(bodies);
}

template <BodyList Physics2DWorld::*list, void (*del)(Physics2DWorld&, int)>
int32_t DeleteBody(ScriptCall& call) {
    Physics2DWorld& world = World2DOf(call);
    if (!CheckIndex(call, 0, std::ssize(world.*list))) {
        return -1;
    }
    Body2D*& selected = SelectionOf(call).current2DBody;
    selected = (world.*list)[call.Int(0)].get() == selected ? nullptr : selected;
    del(world, call.Int(0));
    return 0;
}

// None where there is no such body.
template <BodyList Physics2DWorld::*list>
int32_t SelectBody(ScriptCall& call) {
    const std::unique_ptr<Body2D>* body = ElementAt(call, 0, World2DOf(call).*list);
    SelectionOf(call).current2DBody = body != nullptr ? body->get() : nullptr;
    return 0;
}

void ForgetDeletedBody(Session& session) {
    Body2D*& selected = SessionShare<Selection2D>(session).current2DBody;
    const auto isSelected = [&](const auto& body) { return body.get() == selected; };
    if (selected != nullptr &&
        std::ranges::none_of(*session.physics2D, [&](const Physics2DWorld& world) {
            return std::ranges::any_of(world.dynamicBodies, isSelected) ||
                   std::ranges::any_of(world.staticBodies, isSelected);
        })) {
        selected = nullptr;
    }
}

constexpr auto dynamic = &Physics2DWorld::dynamicBodies;
constexpr auto fixed = &Physics2DWorld::staticBodies;

constexpr ScriptHandler handlers[] = {
    {"init2DPhysics", EmptyWorld},
    {"free2DPhysics", EmptyWorld},
    {"choose2DPhysics", ChooseWorld},
    {"process", Process},
    {"reset", StopTurning},
    {"setGravity", SetGravity},
    {"setIter", SetIterations},
    {"setPrecisions", SetPrecisions},
    {"addDynamic", AddDynamic},
    {"addDynamicBall", AddBall},
    {"addStatic", AddStatic},
    {"delDynamic", DeleteBody<dynamic, DelDynamic2D>},
    {"delStatic", DeleteBody<fixed, DelStatic2D>},
    {"setDynamicInstance", SelectBody<dynamic>},
    {"setStaticInstance", SelectBody<fixed>},
};

} // namespace

void BindPhysics2dWorld2dFunctions(Session& session) {
    BindHandlers(session, handlers);
    KeepForEachThread(
        session, [](Session & its) -> auto& { return SessionShare<Selection2D>(its); },
        ForgetDeletedBody);
}
