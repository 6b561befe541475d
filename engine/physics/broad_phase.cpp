#include "engine/physics/broad_phase.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <numeric>

#include "engine/mesh/packed_mesh.h"
#include "engine/physics/props.h"
#include "engine/physics/world_props.h"

namespace {

// Where a prop may be during the step.
struct Reach {
    int prop = 0;
    Vec3 min, max;
};

Reach ReachOf(const PhysicsWorld& world, int index) {
    const Prop& prop = *world.props[index];
    const Vec3 end = prop.position + prop.velocity * world.timeStep;
    const float margin = PropReach(prop) + Vec3Length(prop.forceAccumulator) * world.timeStep *
                                               world.timeStep * prop.inverseMass;
    const auto low = [&](float a, float b) { return std::min(a, b) - margin; };
    const auto high = [&](float a, float b) { return std::max(a, b) + margin; };
    const Vec3& start = prop.position;
    return {index,
            {low(start.x, end.x), low(start.y, end.y), low(start.z, end.z)},
            {high(start.x, end.x), high(start.y, end.y), high(start.z, end.z)}};
}

// Without branches: no processor could foresee them.
bool Overlap(const Reach& a, const Reach& b) {
    return ((a.min.x < b.max.x) & (b.min.x < a.max.x) & (a.min.y < b.max.y) & (b.min.y < a.max.y) &
            (a.min.z < b.max.z) & (b.min.z < a.max.z)) != 0;
}

// The axis along which the props stand farthest apart: few of them overlap there.
float Vec3::*WidestAxis(const std::vector<Reach>& reaches) {
    float Vec3::*widest = &Vec3::x;
    float largest = -1;
    for (float Vec3::*axis : {&Vec3::x, &Vec3::y, &Vec3::z}) {
        double sum = 0, squares = 0;
        for (const Reach& reach : reaches) {
            sum += reach.min.*axis;
            squares += static_cast<double>(reach.min.*axis) * (reach.min.*axis);
        }
        const auto spread = static_cast<float>(squares - sum * sum / reaches.size());
        if (spread > largest) {
            largest = spread;
            widest = axis;
        }
    }
    return widest;
}

void MarkLinkedPairs(PhysicsWorld& world) {
    const auto mark = [&](const Prop& prop, const Prop& other) {
        for (PairCandidate& candidate : world.pairCandidates[prop.listIndex]) {
            candidate.linked |= candidate.prop == other.listIndex;
        }
    };
    for (const auto& chain : world.links) {
        for (const auto& link : chain->links) {
            if (link->propB != nullptr && IsPropInWorld(world, *link->propA) &&
                IsPropInWorld(world, *link->propB)) {
                mark(*link->propA, *link->propB);
                mark(*link->propB, *link->propA);
            }
        }
    }
}

} // namespace

void FindPairCandidates(PhysicsWorld& world) {
    assert(HasNumberedProps(world));
    const int count = static_cast<int>(world.props.size());
    world.propOrder.resize(count);
    std::iota(world.propOrder.begin(), world.propOrder.end(), 0);
    std::stable_sort(world.propOrder.begin(), world.propOrder.end(), [&](int a, int b) {
        return world.props[a]->position.y > world.props[b]->position.y;
    });
    std::vector<int> rank(count);
    for (int i = 0; i < count; i++) {
        rank[world.propOrder[i]] = i;
    }

    std::vector<Reach> reaches;
    reaches.reserve(count);
    for (int i = 0; i < count; i++) {
        reaches.push_back(ReachOf(world, i));
    }
    float Vec3::*axis = WidestAxis(reaches);
    std::sort(reaches.begin(), reaches.end(),
              [&](const Reach& a, const Reach& b) { return a.min.*axis < b.min.*axis; });

    world.pairCandidates.resize(count);
    for (auto& candidates : world.pairCandidates) {
        candidates.clear();
    }
    constexpr int reachesInRange = 128; // enough to outweigh the hand-over to another thread
    const auto overlaps = CollectInOrder<std::array<int, 2>>(
        count, reachesInRange, [&](int begin, int end, auto& found) {
            for (int i = begin; i < end; i++) {
                const Reach& reach = reaches[i];
                for (int j = i + 1; j < count && reaches[j].min.*axis < reach.max.*axis; j++) {
                    if (Overlap(reach, reaches[j])) {
                        found.push_back({reach.prop, reaches[j].prop});
                    }
                }
            }
        });
    for (const auto& [a, b] : overlaps) {
        world.pairCandidates[a].push_back({b, false});
        world.pairCandidates[b].push_back({a, false});
    }
    ParallelFor(count, reachesInRange, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            std::ranges::sort(world.pairCandidates[i], {},
                              [&](const PairCandidate& candidate) { return rank[candidate.prop]; });
        }
    });
    MarkLinkedPairs(world);
}
