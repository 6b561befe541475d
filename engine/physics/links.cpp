#include "engine/physics/links.h"

#include <algorithm>

#include "engine/physics/props.h"
#include "engine/physics/world_props.h"

namespace {

PhysicsLink& AddLink(LinkChain& chain, LinkKind kind, Prop& propA, Prop* propB,
                     const Vec3& anchorA) {
    PhysicsLink& link = *chain.links.emplace_back(std::make_unique<PhysicsLink>());
    link.kind = kind;
    link.chain = &chain;
    link.propA = &propA;
    link.propB = propB;
    link.anchorA = anchorA;
    propA.linked = true;
    if (propB != nullptr) {
        propB->linked = true;
    }
    return link;
}

// A new one at the end of the world's list.
LinkChain& AddChain(PhysicsWorld& world) {
    WaitPhysicsStep(world);
    LinkChain& chain = *world.links.emplace_back(std::make_unique<LinkChain>());
    chain.world = &world;
    return chain;
}

LinkChain& ChainOf(PhysicsLink& link) {
    WaitPhysicsStep(*link.chain->world);
    return *link.chain;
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

PhysicsLink& AppendJointLink(PhysicsLink& link, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB) {
    return AddPairLink(ChainOf(link), LinkKind::Joint, propA, propB, anchorA, anchorB);
}

PhysicsLink& AppendPointLink(PhysicsLink& link, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB) {
    return AddPairLink(ChainOf(link), LinkKind::Point, propA, propB, anchorA, anchorB);
}

PhysicsLink& AppendHingeLink(PhysicsLink& link, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB, const Vec3& axisA, const Vec3& axisB) {
    return AddHinge(ChainOf(link), propA, propB, anchorA, anchorB, axisA, axisB);
}

PhysicsLink& AppendSpringLink(PhysicsLink& link, Prop& propA, Prop& propB, const Vec3& anchorA,
                              const Vec3& anchorB, float stiffness) {
    return AddSpring(ChainOf(link), propA, propB, anchorA, anchorB, stiffness);
}

PhysicsLink& AppendFixedLink(PhysicsLink& link, const Vec3& worldPoint, Prop& prop,
                             const Vec3& anchor) {
    return AddFixed(ChainOf(link), LinkKind::Fixed, worldPoint, prop, anchor);
}

PhysicsLink& AppendFixedHingeLink(PhysicsLink& link, const Vec3& worldPoint, Prop& prop,
                                  const Vec3& anchor, const Vec3& axis) {
    return AddFixedHinge(ChainOf(link), worldPoint, prop, anchor, axis);
}

PhysicsLink& AppendFixedSpringLink(PhysicsLink& link, const Vec3& worldPoint, Prop& prop,
                                   const Vec3& anchor, float stiffness) {
    PhysicsLink& spring = AddFixedSpring(ChainOf(link), worldPoint, prop, anchor, stiffness);
    spring.restLength = PointDistance(spring);
    return spring;
}

void RemovePropLinks(PhysicsWorld& world, Prop& prop) {
    WaitPhysicsStep(world);
    std::vector<Prop*> freed = {&prop};
    for (const auto& chain : world.links) {
        std::erase_if(chain->links, [&](const std::unique_ptr<PhysicsLink>& link) {
            const bool names = link->propA == &prop || link->propB == &prop;
            if (names) {
                freed.push_back(link->propA == &prop ? link->propB : link->propA);
            }
            return names;
        });
    }
    for (Prop* other : freed) {
        if (other == nullptr) {
            continue;
        }
        const auto holds = [&](const std::unique_ptr<PhysicsLink>& link) {
            return link->propA == other || link->propB == other;
        };
        other->linked = std::any_of(world.links.begin(), world.links.end(), [&](const auto& chain) {
            return std::any_of(chain->links.begin(), chain->links.end(), holds);
        });
    }
}
