#include "engine/physics/links.h"

#include <algorithm>
#include <cassert>
#include <unordered_set>

#include "engine/physics/props.h"
#include "engine/physics/world_props.h"

namespace {

void Wake(const PhysicsWorld& world, Prop& prop) {
    prop.resting = false;
    prop.restCountdown = std::max(world.staticIterations, 0) + 1;
}

PhysicsLink& AddLink(LinkChain& chain, LinkKind kind, Prop& propA, Prop* propB,
                     const Vec3& anchorA) {
    assert(chain.world != nullptr);
    PhysicsLink& link = *chain.links.emplace_back(std::make_unique<PhysicsLink>());
    link.kind = kind;
    link.chain = &chain;
    link.propA = &propA;
    link.propB = propB;
    link.anchorA = anchorA;
    for (Prop* const prop : {&propA, propB}) {
        if (prop != nullptr) {
            prop->linked = true;
            Wake(*chain.world, *prop); // a spring may pull
        }
    }
    return link;
}

// A new one at the end of the world's list.
LinkChain& AddChain(PhysicsWorld& world) {
    WaitPhysicsStep(world);
    LinkChain& chain = *world.links.emplace_back(std::make_unique<LinkChain>());
    chain.world = &world;
    chain.id = ++world.lastChainId;
    return chain;
}

LinkChain& Waited(LinkChain& chain) {
    WaitPhysicsStep(*chain.world);
    return chain;
}

PhysicsLink& AddPairLink(LinkChain& chain, LinkKind kind, Prop& propA, Prop& propB,
                         const Vec3& anchorA, const Vec3& anchorB) {
    PhysicsLink& link = AddLink(chain, kind, propA, &propB, anchorA);
    link.anchorB = anchorB;
    return link;
}

Vec3 InWorld(const Prop& prop, const Vec3& direction) {
    Mat4 turn;
    return Transformed(direction, GetPropOrientationMatrix(prop, turn));
}

// Between the points of the link. Next to nothing is taken as none.
float PointDistance(const PhysicsLink& link) {
    const Vec3 a = link.propA->position + InWorld(*link.propA, link.anchorA);
    const Vec3 b = link.propB != nullptr ? link.propB->position + InWorld(*link.propB, link.anchorB)
                                         : link.worldPoint;
    const float distance = Vec3Length(a - b);
    return distance > 0.01f * (1 + Vec3Length(link.anchorA)) ? distance : 0;
}

PhysicsLink& AddHinge(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                      const Vec3& anchorB, const Vec3& axisA, const Vec3& axisB) {
    PhysicsLink& link = AddPairLink(chain, LinkKind::Hinge, propA, propB, anchorA, anchorB);
    link.axisA = axisA;
    link.axisB = axisB;
    // Axes that don't agree in the world would turn the bodies: then the first holds for both.
    constexpr float agree = 0.999f;
    Vec3 first = InWorld(propA, axisA), second = InWorld(propB, axisB);
    Vec3Normalize(first);
    Vec3Normalize(second);
    if (Vec3Dot(first, second) < agree) {
        Mat4 turn, back;
        Mat4Transpose(back, GetPropOrientationMatrix(propB, turn));
        link.axisB = Transformed(first, back);
    }
    return link;
}

PhysicsLink& AddSpring(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                       const Vec3& anchorB, float stiffness) {
    PhysicsLink& link = AddPairLink(chain, LinkKind::Spring, propA, propB, anchorA, anchorB);
    link.stiffness = stiffness;
    link.restLength = PointDistance(link);
    return link;
}

PhysicsLink& AddFixed(LinkChain& chain, LinkKind kind, const Vec3& worldPoint, Prop& prop,
                      const Vec3& anchor) {
    PhysicsLink& link = AddLink(chain, kind, prop, nullptr, anchor);
    link.worldPoint = worldPoint;
    return link;
}

PhysicsLink& AddFixedHinge(LinkChain& chain, const Vec3& worldPoint, Prop& prop, const Vec3& anchor,
                           const Vec3& axis) {
    PhysicsLink& link = AddFixed(chain, LinkKind::FixedHinge, worldPoint, prop, anchor);
    link.axisA = axis;
    link.axisB = InWorld(prop, axis);
    return link;
}

PhysicsLink& AddFixedSpring(LinkChain& chain, const Vec3& worldPoint, Prop& prop,
                            const Vec3& anchor, float stiffness) {
    PhysicsLink& link = AddFixed(chain, LinkKind::FixedSpring, worldPoint, prop, anchor);
    link.stiffness = stiffness;
    return link;
}

// Of props that lost links. The fixed world may be among them.
void ReleaseProps(const PhysicsWorld& world, const std::vector<Prop*>& props) {
    std::unordered_set<const Prop*> linked;
    for (const auto& chain : world.links) {
        for (const auto& link : chain->links) {
            linked.insert({link->propA, link->propB});
        }
    }
    for (Prop* prop : props) {
        if (prop != nullptr) {
            prop->linked = linked.contains(prop);
            Wake(world, *prop);
        }
    }
}

} // namespace

PhysicsLink& NewJointLink(PhysicsWorld& world, Prop& propA, Prop& propB, const Vec3& anchorA,
                          const Vec3& anchorB) {
    return AddPairLink(AddChain(world), LinkKind::Joint, propA, propB, anchorA, anchorB);
}

PhysicsLink& NewPointLink(PhysicsWorld& world, Prop& propA, Prop& propB, const Vec3& anchorA,
                          const Vec3& anchorB) {
    return AddPairLink(AddChain(world), LinkKind::Point, propA, propB, anchorA, anchorB);
}

PhysicsLink& NewHingeLink(PhysicsWorld& world, Prop& propA, Prop& propB, const Vec3& anchorA,
                          const Vec3& anchorB, const Vec3& axisA, const Vec3& axisB) {
    return AddHinge(AddChain(world), propA, propB, anchorA, anchorB, axisA, axisB);
}

PhysicsLink& NewSpringLink(PhysicsWorld& world, Prop& propA, Prop& propB, const Vec3& anchorA,
                           const Vec3& anchorB, float stiffness) {
    return AddSpring(AddChain(world), propA, propB, anchorA, anchorB, stiffness);
}

PhysicsLink& NewFixedLink(PhysicsWorld& world, const Vec3& worldPoint, Prop& prop,
                          const Vec3& anchor) {
    return AddFixed(AddChain(world), LinkKind::Fixed, worldPoint, prop, anchor);
}

PhysicsLink& NewFixedHingeLink(PhysicsWorld& world, const Vec3& worldPoint, Prop& prop,
                               const Vec3& anchor, const Vec3& axis) {
    return AddFixedHinge(AddChain(world), worldPoint, prop, anchor, axis);
}

PhysicsLink& NewFixedSpringLink(PhysicsWorld& world, const Vec3& worldPoint, Prop& prop,
                                const Vec3& anchor, float stiffness) {
    return AddFixedSpring(AddChain(world), worldPoint, prop, anchor, stiffness);
}

PhysicsLink& AppendJointLink(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB) {
    return AddPairLink(Waited(chain), LinkKind::Joint, propA, propB, anchorA, anchorB);
}

PhysicsLink& AppendPointLink(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB) {
    return AddPairLink(Waited(chain), LinkKind::Point, propA, propB, anchorA, anchorB);
}

PhysicsLink& AppendHingeLink(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB, const Vec3& axisA, const Vec3& axisB) {
    return AddHinge(Waited(chain), propA, propB, anchorA, anchorB, axisA, axisB);
}

PhysicsLink& AppendSpringLink(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                              const Vec3& anchorB, float stiffness) {
    return AddSpring(Waited(chain), propA, propB, anchorA, anchorB, stiffness);
}

PhysicsLink& AppendFixedLink(LinkChain& chain, const Vec3& worldPoint, Prop& prop,
                             const Vec3& anchor) {
    return AddFixed(Waited(chain), LinkKind::Fixed, worldPoint, prop, anchor);
}

PhysicsLink& AppendFixedHingeLink(LinkChain& chain, const Vec3& worldPoint, Prop& prop,
                                  const Vec3& anchor, const Vec3& axis) {
    return AddFixedHinge(Waited(chain), worldPoint, prop, anchor, axis);
}

PhysicsLink& AppendFixedSpringLink(LinkChain& chain, const Vec3& worldPoint, Prop& prop,
                                   const Vec3& anchor, float stiffness) {
    PhysicsLink& spring = AddFixedSpring(Waited(chain), worldPoint, prop, anchor, stiffness);
    spring.restLength = PointDistance(spring);
    return spring;
}

void WakeLinkedProps(const PhysicsWorld& world, const Prop& prop) {
    for (const auto& chain : world.links) {
        for (const auto& link : chain->links) {
            if (link->propB != nullptr && (link->propA == &prop || link->propB == &prop)) {
                Wake(world, *link->propA);
                Wake(world, *link->propB);
            }
        }
    }
}

void RemovePropLinks(PhysicsWorld& world, Prop& prop) {
    WaitPhysicsStep(world);
    std::vector<Prop*> freed;
    for (const auto& chain : world.links) {
        std::erase_if(chain->links, [&](const std::unique_ptr<PhysicsLink>& link) {
            const bool names = link->propA == &prop || link->propB == &prop;
            if (names) {
                freed.insert(freed.end(), {link->propA, link->propB});
            }
            return names;
        });
    }
    ReleaseProps(world, freed);
}

bool RemoveLinkChain(PhysicsWorld& world, int number) {
    WaitPhysicsStep(world);
    if (number < 0 || number >= static_cast<int>(world.links.size())) {
        return false;
    }
    std::vector<Prop*> freed;
    for (const auto& link : world.links[number]->links) {
        freed.insert(freed.end(), {link->propA, link->propB});
    }
    world.links.erase(world.links.begin() + number);
    ReleaseProps(world, freed);
    return true;
}
