#include "engine/physics/world_props.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/physics/contact_response.h"
#include "engine/physics/links.h"
#include "engine/physics/pair_contacts.h"
#include "engine/physics/props.h"

namespace {

// The last step's contacts, for scripts.
void RenumberContacts(std::vector<PhysicsContact>& contacts, int removed, int last) {
    const auto isPair = [](const PhysicsContact& contact) {
        return contact.kind == PhysicsContact::Kind::Prop;
    };
    std::erase_if(contacts, [&](const PhysicsContact& contact) {
        return contact.prop == removed || (isPair(contact) && contact.other == removed);
    });
    for (PhysicsContact& contact : contacts) {
        contact.prop = contact.prop == last ? removed : contact.prop;
        contact.other = isPair(contact) && contact.other == last ? removed : contact.other;
    }
}

// As many as cover this time.
int SubStepsIn(const PhysicsWorld& world, float time) {
    constexpr float most = 10000;
    const float subStepTime = world.timeStep / static_cast<float>(std::max(world.iterations, 1));
    return subStepTime > 0 ? static_cast<int>(std::min(std::ceil(time / subStepTime), most)) : 0;
}

} // namespace

bool AddDynamicPropToWorld(PhysicsWorld& world, Prop& prop) {
    WaitPhysicsStep(world);
    const int index = static_cast<int>(world.props.size());
    if (index >= world.maximumProps || IsPropInWorld(world, prop)) {
        return false;
    }
    prop.listIndex = index;
    prop.linked = false;
    prop.support = -1;
    world.props.push_back(&prop);
    RefreshPropWorldState(prop);

    CollisionWorker worker;
    float largest = 0;
    for (int other = 0; other < index; other++) {
        const Prop& ground = *world.props[other];
        if (!ground.linked && ground.radius > largest &&
            DispatchCollisionPair(world, index, other, CollisionMode::Test, worker)) {
            prop.support = other;
            largest = ground.radius;
        }
    }
    world.floorLevel = std::max(world.floorLevel, prop.position.y + 10);
    return true;
}

int FindPropIndexInWorld(const PhysicsWorld& world, const Prop& prop) {
    return IsPropInWorld(world, prop) ? prop.listIndex : -1;
}

bool IsPropInWorld(const PhysicsWorld& world, const Prop& prop) {
    const auto index = static_cast<size_t>(prop.listIndex);
    return prop.listIndex >= 0 && index < world.props.size() && world.props[index] == &prop;
}

void RemovePropFromWorld(PhysicsWorld& world, Prop& prop) {
    WaitPhysicsStep(world);
    if (!IsPropInWorld(world, prop)) {
        return;
    }
    WakeNeighbours(world, prop);
    RemovePropLinks(world, prop);
    const int removed = prop.listIndex;
    const int last = static_cast<int>(world.props.size()) - 1;
    world.props[removed] = world.props[last];
    world.props[removed]->listIndex = removed;
    world.props.pop_back();
    prop.listIndex = -1;
    world.contactPushes.clear(); // they name props by number
    RenumberContacts(world.contacts, removed, last);
    for (Prop* other : world.props) {
        if (other->support == removed) {
            other->support = -1;
        } else if (other->support == last) {
            other->support = removed;
        }
    }
    assert(HasNumberedProps(world));
}

void WakeNeighbours(PhysicsWorld& world, const Prop& prop) {
    WaitPhysicsStep(world);
    if (world.staticIterations < 0) {
        return;
    }
    CollisionWorker worker;
    for (Prop* other : world.props) {
        worker.envelope = ContactMargin(std::min(prop.radius, other->radius)) + wakingReach;
        if (other != &prop && other->resting &&
            DispatchCollisionPair(world, prop.listIndex, other->listIndex, CollisionMode::Test,
                                  worker)) {
            other->resting = false;
            other->restCountdown = WakefulSubSteps(world);
        }
    }
}

int WakefulSubSteps(const PhysicsWorld& world) {
    const float gravity = std::abs(world.gravity);
    const float slowRange = 2 * world.rules.sleepLinearThreshold; // from rising to falling
    const int falling = gravity > 0 ? SubStepsIn(world, slowRange / gravity) + 1 : 0;
    return std::max(world.staticIterations, falling) + 1;
}

int SubStepsToSleep(const PhysicsWorld& world) {
    constexpr float toppling = 0.2f;
    return std::max(WakefulSubSteps(world), SubStepsIn(world, toppling));
}

bool HasNumberedProps(const PhysicsWorld& world) {
    return std::ranges::all_of(world.props, [&](const Prop* prop) {
        return IsPropInWorld(world, *prop) && prop->support >= -1 &&
               prop->support < std::ssize(world.props);
    });
}
