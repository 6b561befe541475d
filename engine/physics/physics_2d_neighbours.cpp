#include "engine/physics/physics_2d_neighbours.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <numeric>

namespace {

constexpr float infinite = std::numeric_limits<float>::infinity();
constexpr Bounds2D emptyBox = {{infinite, infinite}, {-infinite, -infinite}};

void Include(Bounds2D& box, Vec2 point) {
    box.min = {std::min(box.min.x, point.x), std::min(box.min.y, point.y)};
    box.max = {std::max(box.max.x, point.x), std::max(box.max.y, point.y)};
}

Bounds2D Grown(const Bounds2D& box, float margin) {
    return {{box.min.x - margin, box.min.y - margin}, {box.max.x + margin, box.max.y + margin}};
}

bool Contains(const Bounds2D& outer, const Bounds2D& inner) {
    return outer.min.x <= inner.min.x && outer.min.y <= inner.min.y && outer.max.x >= inner.max.x &&
           outer.max.y >= inner.max.y;
}

bool Touches(const Segment2D& segment, const Bounds2D& box) {
    const auto [minX, maxX] = std::minmax(segment.world1.x, segment.world2.x);
    const auto [minY, maxY] = std::minmax(segment.world1.y, segment.world2.y);
    return minX <= box.max.x && maxX >= box.min.x && minY <= box.max.y && maxY >= box.min.y;
}

// Also what rests has one, so that its contacts don't come and go.
float MarginOf(const Body2D& body, Vec2 velocity, float time) {
    constexpr float leastShare = 0.01f;
    const float turning = std::fabs(TurningSpeed2D(body)) * body.radius;
    return leastShare * body.radius + (Vec2Length(velocity) + turning) * time;
}

Vec2 VelocityAfter(const Body2D& body, float time) {
    return body.velocity + body.acceleration * time;
}

Bounds2D ReachOf(const Body2D& body, float margin) {
    const Bounds2D reach = Grown({body.worldMin, body.worldMax}, margin);
    // A body that is nowhere touches nothing.
    const Vec2 size = reach.max - reach.min;
    return std::isfinite(size.x) && std::isfinite(size.y) ? reach : emptyBox;
}

// The reach with some room all around, and more where the body is heading.
Bounds2D RoomOf(const Body2D& body, const Bounds2D& reach, float time) {
    constexpr float timesAhead = 10;
    const Vec2 ahead = body.velocity * (time * timesAhead);
    if (body.kind == BodyKind2D::Static || !std::isfinite(Vec2Length(ahead))) {
        return reach;
    }
    Bounds2D room = Grown(reach, 0.1f * body.radius);
    Include(room, room.min + ahead);
    Include(room, room.max + ahead);
    return room;
}

using BodyPair = std::array<int, 2>;

// Orders the pairs by their first or second body, and keeps the order of equal ones.
void SortPairs(std::vector<BodyPair>& pairs, int side, size_t bodyCount) {
    std::vector<int> next(bodyCount + 1);
    for (const BodyPair& pair : pairs) {
        next[pair[side] + 1]++;
    }
    std::partial_sum(next.begin(), next.end(), next.begin());
    std::vector<BodyPair> sorted(pairs.size());
    for (const BodyPair& pair : pairs) {
        sorted[next[pair[side]]++] = pair;
    }
    pairs.swap(sorted);
}

struct Entry {
    float from, to; // along the axis that is swept
    int body;
};

// Pairs of bodies whose rooms touch, the one with the lower number first; not of static ones.
std::vector<BodyPair> FindPairs(const Neighbours2D& neighbours) {
    const int count = static_cast<int>(neighbours.bodies.size());
    Bounds2D all = emptyBox;
    for (int i = neighbours.staticCount; i < count; i++) {
        Include(all, neighbours.room[i].min);
        Include(all, neighbours.room[i].max);
    }
    const bool alongX = all.max.x - all.min.x >= all.max.y - all.min.y;
    std::vector<Entry> entries;
    entries.reserve(count);
    for (int i = 0; i < count; i++) {
        const Bounds2D& room = neighbours.room[i];
        entries.push_back({alongX ? room.min.x : room.min.y, alongX ? room.max.x : room.max.y, i});
    }
    std::ranges::sort(entries, {}, &Entry::from);

    std::vector<BodyPair> pairs;
    pairs.reserve(count * 4);
    for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
        const Bounds2D& room = neighbours.room[entry->body];
        for (auto other = entry + 1; other != entries.end() && other->from <= entry->to; ++other) {
            const BodyPair pair = {std::min(entry->body, other->body),
                                   std::max(entry->body, other->body)};
            if (Touch(room, neighbours.room[other->body]) && pair[1] >= neighbours.staticCount) {
                pairs.push_back(pair);
            }
        }
    }
    SortPairs(pairs, 1, count);
    SortPairs(pairs, 0, count);
    return pairs;
}

// The other body, seen from the one that has this room.
Neighbour2D MakeNeighbour(const Neighbours2D& neighbours, int other, const Bounds2D& room) {
    const std::vector<Segment2D>& segments = neighbours.bodies[other]->segments;
    Neighbour2D neighbour = {other, {0, static_cast<int>(segments.size())}};
    if (other >= neighbours.staticCount) {
        return neighbour;
    }
    // Only static segments stay where they are as long as the list lasts.
    auto& [first, end] = neighbour.segments;
    while (end > 0 && !Touches(segments[end - 1], room)) {
        end--;
    }
    while (first < end && !Touches(segments[first], room)) {
        first++;
    }
    return neighbour;
}

void BuildList(Neighbours2D& neighbours, float time) {
    for (size_t i = 0; i < neighbours.bodies.size(); i++) {
        neighbours.room[i] = RoomOf(*neighbours.bodies[i], neighbours.reach[i], time);
    }
    // The first body of a pair is static, or both are dynamic.
    const std::vector<BodyPair> pairs = FindPairs(neighbours);
    const auto ownerOf = [&](const BodyPair& pair) {
        return pair[0] < neighbours.staticCount ? pair[1] : pair[0];
    };
    std::vector<int>& first = neighbours.first;
    first.assign(neighbours.bodies.size() + 1, 0);
    for (const BodyPair& pair : pairs) {
        first[ownerOf(pair) + 1]++;
    }
    std::partial_sum(first.begin(), first.end(), first.begin());
    // The pairs are sorted, so each body gets its neighbours in order.
    neighbours.list.resize(first.back());
    std::vector<int> next(first.begin(), first.end() - 1);
    for (const BodyPair& pair : pairs) {
        const int owner = ownerOf(pair), other = pair[0] + pair[1] - owner;
        neighbours.list[next[owner]++] = MakeNeighbour(neighbours, other, neighbours.room[owner]);
    }
}

} // namespace

void StartNeighbours2D(Neighbours2D& neighbours, const Physics2DWorld& world) {
    std::vector<Body2D*> bodies;
    std::vector<size_t> segmentCounts;
    std::vector<Vec2> staticEnds;
    for (const auto* const list : {&world.staticBodies, &world.dynamicBodies}) {
        for (const std::unique_ptr<Body2D>& body : *list) {
            bodies.push_back(body.get());
            segmentCounts.push_back(body->segments.size());
        }
    }
    for (const std::unique_ptr<Body2D>& body : world.staticBodies) {
        for (const Segment2D& segment : body->segments) {
            staticEnds.insert(staticEnds.end(), {segment.world1, segment.world2});
        }
    }
    const int staticCount = static_cast<int>(world.staticBodies.size());
    if (bodies == neighbours.bodies && segmentCounts == neighbours.segmentCounts &&
        staticEnds == neighbours.staticEnds && staticCount == neighbours.staticCount) {
        return;
    }
    neighbours.bodies = std::move(bodies);
    neighbours.segmentCounts = std::move(segmentCounts);
    neighbours.staticEnds = std::move(staticEnds);
    neighbours.staticCount = staticCount;
    neighbours.reach.assign(neighbours.bodies.size(), emptyBox);
    neighbours.room.assign(neighbours.bodies.size(), emptyBox);
    for (int i = 0; i < staticCount; i++) {
        neighbours.reach[i] = ReachOf(*neighbours.bodies[i], 0);
    }
    neighbours.first.assign(neighbours.bodies.size() + 1, 0);
}

void UpdateNeighbours2D(Neighbours2D& neighbours, float time) {
    assert(neighbours.room.size() == neighbours.bodies.size());
    bool outdated = false;
    for (size_t i = neighbours.staticCount; i < neighbours.bodies.size(); i++) {
        const Body2D& body = *neighbours.bodies[i];
        neighbours.reach[i] = ReachOf(body, MarginOf(body, VelocityAfter(body, time), time));
        outdated = outdated || !Contains(neighbours.room[i], neighbours.reach[i]);
    }
    if (outdated) {
        BuildList(neighbours, time);
    }
}

float GapToClose2D(const Body2D& a, const Body2D& b, float time) {
    const Vec2 approach = VelocityAfter(a, time) - VelocityAfter(b, time);
    return MarginOf(a, approach, time) + (b.kind == BodyKind2D::Static ? 0 : MarginOf(b, {}, time));
}
