#include "engine/physics/physics_2d_contacts.h"

#include <algorithm>
#include <cmath>

namespace {

// Where the ball's edge crosses the segments. The normals lead to the ball, or away from it.
bool CollideCircle(Physics2DWorld& world, const Body2D& ball, std::span<const Segment2D> segments,
                   bool toBall, int other) {
    const size_t before = world.contacts.size();
    const float radiusSquared = ball.radius * ball.radius;
    for (const Segment2D& segment : segments) {
        const Vec2 along = segment.world2 - segment.world1;
        const Vec2 start = segment.world1 - ball.position;
        const float lengthSquared = Vec2Dot(along, along);
        const float area = along.x * start.y - along.y * start.x;
        if (area * area > 1.01f * radiusSquared * lengthSquared) {
            continue; // most lines are farther away, which costs no division
        }
        const float inverse = 1 / lengthSquared;
        // Measured from the point nearest to the ball's centre: on a long segment, the distance
        // from its ends is too coarse for a small ball.
        const float nearest = -Vec2Dot(start, along) * inverse;
        const float across = area * inverse;
        const float squared = radiusSquared * inverse - across * across;
        if (!(squared >= 0) || !std::isfinite(inverse)) {
            continue;
        }
        const float half = std::sqrt(squared);
        for (const float aside : {half, -half}) {
            if (nearest + aside >= 0 && nearest + aside <= 1) {
                const Vec2 arm = Vec2{-along.y, along.x} * across + along * aside;
                Vec2 normal = toBall ? arm * -1 : arm;
                Vec2Normalize(normal);
                world.contacts.push_back(
                    {.point = ball.position + arm, .normal = normal, .other = other});
            }
        }
    }
    return world.contacts.size() > before;
}

// Twice the areas of the triangles that both ends of q make with p: their signs tell the sides.
struct Sides {
    float first, second;
};

Sides SidesOf(const Segment2D& p, const Segment2D& q) {
    const Vec2 normal = {p.world1.y - p.world2.y, p.world2.x - p.world1.x};
    return {Vec2Dot(normal, q.world1 - p.world1), Vec2Dot(normal, q.world2 - p.world1)};
}

// An end may lie on the line, but not both.
bool OnBothSides(Sides sides) {
    return ((sides.first <= 0 && sides.second >= 0) || (sides.first >= 0 && sides.second <= 0)) &&
           sides.first != sides.second;
}

} // namespace

bool IntersectSegments2D(const Segment2D& p, const Segment2D& q, Contact2D& contact) {
    const Sides ofP = SidesOf(q, p);
    if (!OnBothSides(ofP) || !OnBothSides(SidesOf(p, q))) {
        return false;
    }
    const float t = ofP.first / (ofP.first - ofP.second);
    contact.point = p.world1 + (p.world2 - p.world1) * t;
    contact.normal = {q.world1.y - q.world2.y, q.world2.x - q.world1.x};
    const float inverseLength = Vec2Normalize(contact.normal);
    contact.depth = std::max(std::fabs(ofP.first), std::fabs(ofP.second)) * inverseLength;
    return true;
}

bool IsHeldByCorner2D(const Body2D& body, const Segment2D& p, const Segment2D& q,
                      const Contact2D& contact, Contact2D& held) {
    constexpr float muchLess = 0.25f;
    Vec2 inward = {p.world1.y - p.world2.y, p.world2.x - p.world1.x};
    if (Vec2Dot(inward, body.position - contact.point) < 0) {
        inward = inward * -1;
    }
    Vec2Normalize(inward);
    const float first = Vec2Dot(inward, q.world1 - p.world1);
    const float second = Vec2Dot(inward, q.world2 - p.world1);
    held = contact;
    held.normal = inward;
    held.depth = std::max(first, second);
    const float behind = -std::min(Vec2Dot(contact.normal, p.world1 - q.world1),
                                   Vec2Dot(contact.normal, p.world2 - q.world1));
    return std::max(first, second) < muchLess * behind;
}

bool CollideBalls2D(Physics2DWorld& world, const Body2D& a, const Body2D& b) {
    const Vec2 across = b.position - a.position;
    const float distance = Vec2Length(across);
    const float reach = a.radius + b.radius;
    if (!(distance < reach)) {
        return false;
    }
    // Balls at one point part upwards and downwards.
    const Vec2 direction =
        distance > 0 ? across * (1 / distance) : Vec2{0, a.index < b.index ? 1.0f : -1.0f};
    world.contacts.push_back({.point = a.position + direction * a.radius,
                              .normal = direction * -1,
                              .other = b.index,
                              .depth = reach - distance});
    return true;
}

bool CollideBallSegments2D(Physics2DWorld& world, const Body2D& ball, const Body2D& b,
                           std::span<const Segment2D> segments) {
    return CollideCircle(world, ball, segments, true, b.index);
}

bool CollideSegmentsBall2D(Physics2DWorld& world, const Body2D& a, const Body2D& ball) {
    return CollideCircle(world, ball, a.segments, false, ball.index);
}

bool Collide2D(Physics2DWorld& world, const Body2D& a, const Body2D& b, const Near2D& near) {
    if (!AreNear2D(a, b)) {
        return false;
    }
    const bool ballA = a.shape == BodyShape2D::Ball, ballB = b.shape == BodyShape2D::Ball;
    if (ballA) {
        return ballB ? CollideBalls2D(world, a, b)
                     : CollideBallSegments2D(world, a, b, near.segments);
    }
    if (ballB) {
        return CollideSegmentsBall2D(world, a, b);
    }
    world.contacts.insert(world.contacts.end(), near.crossings.begin(), near.crossings.end());
    return !near.crossings.empty();
}
