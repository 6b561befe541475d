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

bool Touch(const Bounds2D& a, const Bounds2D& b) {
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y;
}

bool Touches(const Segment2D& segment, const Bounds2D& box) {
    const auto [minX, maxX] = std::minmax(segment.world1.x, segment.world2.x);
    const auto [minY, maxY] = std::minmax(segment.world1.y, segment.world2.y);
    return minX <= box.max.x && maxX >= box.min.x && minY <= box.max.y && maxY >= box.min.y;
}

// Segments stay where the sub-step's start put them. A ball goes on moving: by contacts at most as
// far as it has come, and by a little when overlapping balls are pushed apart.
Bounds2D ReachOf(const Body2D& body, float largestRadius) {
    Bounds2D reach = emptyBox;
    if (body.shape == BodyShape2D::Ball) {
        const float moved = Vec2Length(body.position - body.startPosition);
        const float push = 0.001f * (body.radius + largestRadius);
        reach = Grown({body.startPosition, body.startPosition}, body.radius + moved + push);
    } else {
        for (const Segment2D& segment : body.segments) {
            Include(reach, segment.world1);
            Include(reach, segment.world2);
        }
    }
    // A body that is nowhere touches nothing.
    const Vec2 size = reach.max - reach.min;
    return std::isfinite(size.x) && std::isfinite(size.y) ? reach : emptyBox;
}

// The reach with some room all around, and more where the body is heading.
Bounds2D RoomOf(const Body2D& body, const Bounds2D& reach) {
    constexpr float subStepsAhead = 10;
    const Vec2 ahead = (body.position - body.startPosition) * subStepsAhead;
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
    Neighbour2D neighbour = {.body = other, .endSegment = static_cast<int>(segments.size())};
    if (other >= neighbours.staticCount) {
        return neighbour;
    }
    // Only static segments stay where they are as long as the list lasts.
    while (neighbour.endSegment > 0 && !Touches(segments[neighbour.endSegment - 1], room)) {
        neighbour.endSegment--;
    }
    while (neighbour.firstSegment < neighbour.endSegment &&
           !Touches(segments[neighbour.firstSegment], room)) {
        neighbour.firstSegment++;
    }
    return neighbour;
}

void BuildList(Neighbours2D& neighbours) {
    for (size_t i = 0; i < neighbours.bodies.size(); i++) {
        neighbours.room[i] = RoomOf(*neighbours.bodies[i], neighbours.reach[i]);
    }
    const std::vector<BodyPair> pairs = FindPairs(neighbours);
    std::vector<int>& first = neighbours.first;
    first.assign(neighbours.bodies.size() + 1, 0);
    for (const auto& [a, b] : pairs) {
        first[a + 1] += a >= neighbours.staticCount;
        first[b + 1]++;
    }
    for (size_t i = 1; i < first.size(); i++) {
        first[i] += first[i - 1];
    }
    // The pairs are sorted, so each body gets those before it in order, and then those after it.
    neighbours.list.resize(first.back());
    std::vector<int> next(first.begin(), first.end() - 1);
    for (const auto& [a, b] : pairs) {
        const int seenFromB = next[b]++;
        neighbours.list[seenFromB] = MakeNeighbour(neighbours, a, neighbours.room[b]);
        if (a >= neighbours.staticCount) {
            const int seenFromA = next[a]++;
            neighbours.list[seenFromA] = MakeNeighbour(neighbours, b, neighbours.room[a]);
            neighbours.list[seenFromA].mirror = seenFromB;
            neighbours.list[seenFromB].mirror = seenFromA;
        }
    }
}

// A plank on a post: only the post reaches into the other. The normals of the post's sides, between
// which the plank would fall, give way to those of the plank. `segmentsOf` gives those of a
// contact.
template <typename SegmentsOf>
void HoldByCorners(const Body2D& body, std::span<Contact2D> contacts,
                   const SegmentsOf& segmentsOf) {
    Contact2D held;
    for (size_t i = 0; i < contacts.size(); i++) {
        const auto [own, other] = segmentsOf(i);
        if (!IsHeldByCorner2D(body, *own, *other, contacts[i], held)) {
            return;
        }
    }
    for (size_t i = 0; i < contacts.size(); i++) {
        const auto [own, other] = segmentsOf(i);
        IsHeldByCorner2D(body, *own, *other, contacts[i], held);
        contacts[i] = held;
    }
}

// Sets the crossings of two segment bodies, as both see them.
void CrossSegments(Neighbours2D& neighbours, int body, Neighbour2D& neighbour) {
    const std::vector<Segment2D>& a = neighbours.bodies[body]->segments;
    const std::vector<Segment2D>& b = neighbours.bodies[neighbour.body]->segments;
    const Bounds2D &reachA = neighbours.reach[body], &reachB = neighbours.reach[neighbour.body];
    const Bounds2D shared = {
        {std::max(reachA.min.x, reachB.min.x), std::max(reachA.min.y, reachB.min.y)},
        {std::min(reachA.max.x, reachB.max.x), std::min(reachA.max.y, reachB.max.y)}};
    neighbours.nearSegments.clear();
    for (int i = neighbour.firstSegment; i < neighbour.endSegment; i++) {
        if (Touches(b[i], shared)) {
            neighbours.nearSegments.push_back(i);
        }
    }
    if (neighbours.nearSegments.empty()) {
        return;
    }
    std::vector<Contact2D>& crossings = neighbours.crossings;
    const int indexA = neighbours.bodies[body]->index;
    const int indexB = neighbours.bodies[neighbour.body]->index;
    Contact2D contact = {.other = indexB};
    neighbours.crossed.clear();
    for (int i = 0; i < static_cast<int>(a.size()); i++) {
        if (!Touches(a[i], shared)) {
            continue;
        }
        for (const int k : neighbours.nearSegments) {
            if (IntersectSegments2D(a[i], b[k], contact)) {
                crossings.push_back(contact);
                neighbours.crossed.push_back({k, i});
            }
        }
    }
    neighbour.endCrossing = static_cast<int>(crossings.size());
    HoldByCorners(*neighbours.bodies[body], std::span(crossings).subspan(neighbour.firstCrossing),
                  [&](size_t number) {
                      const auto& [k, i] = neighbours.crossed[number];
                      return std::pair(&a[i], &b[k]);
                  });
    if (neighbour.mirror < 0) {
        return;
    }
    std::sort(neighbours.crossed.begin(), neighbours.crossed.end());
    contact.other = indexA;
    for (const auto& [k, i] : neighbours.crossed) {
        IntersectSegments2D(b[k], a[i], contact);
        crossings.push_back(contact);
    }
    Neighbour2D& mirror = neighbours.list[neighbour.mirror];
    mirror.firstCrossing = neighbour.endCrossing;
    mirror.endCrossing = static_cast<int>(crossings.size());
    HoldByCorners(*neighbours.bodies[neighbour.body],
                  std::span(crossings).subspan(mirror.firstCrossing), [&](size_t number) {
                      const auto& [k, i] = neighbours.crossed[number];
                      return std::pair(&b[k], &a[i]);
                  });
}

void FindCrossings(Neighbours2D& neighbours) {
    neighbours.crossings.clear();
    const int count = static_cast<int>(neighbours.bodies.size());
    for (int body = neighbours.staticCount; body < count; body++) {
        if (neighbours.bodies[body]->shape == BodyShape2D::Ball) {
            continue;
        }
        for (int i = neighbours.first[body]; i < neighbours.first[body + 1]; i++) {
            Neighbour2D& neighbour = neighbours.list[i];
            if (neighbour.body >= neighbours.staticCount && neighbour.body < body) {
                continue; // done already, from the other side
            }
            const int here = static_cast<int>(neighbours.crossings.size());
            neighbour.firstCrossing = neighbour.endCrossing = here;
            if (neighbour.mirror >= 0) {
                Neighbour2D& mirror = neighbours.list[neighbour.mirror];
                mirror.firstCrossing = mirror.endCrossing = here;
            }
            if (neighbours.bodies[neighbour.body]->shape != BodyShape2D::Ball &&
                Touch(neighbours.reach[body], neighbours.reach[neighbour.body])) {
                CrossSegments(neighbours, body, neighbour);
            }
        }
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

void UpdateNeighbours2D(Neighbours2D& neighbours) {
    assert(neighbours.room.size() == neighbours.bodies.size());
    const size_t firstDynamic = neighbours.staticCount;
    float largestRadius = 0;
    for (size_t i = firstDynamic; i < neighbours.bodies.size(); i++) {
        if (neighbours.bodies[i]->shape == BodyShape2D::Ball) {
            largestRadius = std::max(largestRadius, neighbours.bodies[i]->radius);
        }
    }
    bool outdated = false;
    for (size_t i = firstDynamic; i < neighbours.bodies.size(); i++) {
        neighbours.reach[i] = ReachOf(*neighbours.bodies[i], largestRadius);
        outdated = outdated || !Contains(neighbours.room[i], neighbours.reach[i]);
    }
    if (outdated) {
        BuildList(neighbours);
    }
    FindCrossings(neighbours);
}
