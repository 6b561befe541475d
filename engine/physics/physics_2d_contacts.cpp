#include "engine/physics/physics_2d_contacts.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

void AddContact(const Body2D& a, const Body2D& b, Vec2 point, Vec2 normal, float depth,
                std::vector<Contact2D>& contacts) {
    contacts.push_back(
        {.a = a.index, .b = b.index, .point = point, .normal = normal, .depth = depth});
}

// From its second end to its first: as outlines run.
Vec2 DirectionOf(const Segment2D& segment) {
    return {-segment.normal.y, segment.normal.x};
}

// ---- Balls and segments

void CollideBallCorner(const Body2D& ball, const Body2D& b, Vec2 corner, float reach,
                       std::vector<Contact2D>& contacts) {
    Vec2 normal = ball.position - corner;
    const float distance = Vec2Length(normal);
    if (distance > 0 && distance < ball.radius + reach) {
        AddContact(ball, b, corner, normal * (1 / distance), ball.radius - distance, contacts);
    }
}

// ---- Outlines: the corners of one touch the segments of the other

struct Corner {
    Vec2 point;
    Vec2 toBefore, toAfter; // unit vectors along the outline; zero at an open end
};

// No part of the outline next to the corner lies farther behind a surface with this normal, or
// will once the body has turned by an angle.
bool IsOutermost(const Corner& corner, Vec2 normal, float turn) {
    constexpr float nearlyFlat = 0.05f;
    const float steepest = -std::max(nearlyFlat, turn);
    return Vec2Dot(normal, corner.toBefore) > steepest &&
           Vec2Dot(normal, corner.toAfter) > steepest;
}

// By the number of segments to its right.
bool IsInside(const Body2D& body, Vec2 point) {
    bool inside = false;
    for (const Segment2D& segment : body.segments) {
        const Vec2 &from = segment.world2, &to = segment.world1;
        if ((from.y > point.y) != (to.y > point.y)) {
            const float x = from.x + (point.y - from.y) / (to.y - from.y) * (to.x - from.x);
            inside ^= x > point.x;
        }
    }
    return inside;
}

float HeightAbove(const Segment2D& segment, Vec2 point) {
    return Vec2Dot(point - segment.world2, segment.normal);
}

float WayAlong(const Segment2D& segment, Vec2 point) {
    return Vec2Dot(point - segment.world2, DirectionOf(segment));
}

// Behind the bottom of a hollow, where two segments meet, is a wedge beyond the ends of both.
bool IsBehindHollow(const Body2D& body, const Segment2D& segment, Vec2 point) {
    const bool isBefore = WayAlong(segment, point) < 0;
    const int number = isBefore ? segment.before : segment.after;
    if (number < 0 || !(HeightAbove(segment, point) < 0) ||
        !(HeightAbove(body.segments[number], point) < 0)) {
        return false;
    }
    const float along = WayAlong(body.segments[number], point);
    return isBefore ? along > body.segments[number].length : along < 0;
}

struct CornerTest {
    const Body2D& ofCorners;
    const Body2D& ofSegments;
    SegmentRange2D segments;
    float reach;
    bool ofSecond; // the corners are those of body b
    bool touched;
};

Vec2 MiddleOf(const Body2D& body) {
    return (body.worldMin + body.worldMax) * 0.5f;
}

// These segments meet at the bottom of a hollow, or on flat ground, and the body is before them.
bool IsInHollow(const Body2D& body, const Segment2D& first, const Segment2D& second) {
    constexpr float nearlyFlat = -1e-3f;
    return Vec2Dot(first.normal, DirectionOf(second)) > nearlyFlat &&
           HeightAbove(first, MiddleOf(body)) > 0 && HeightAbove(second, MiddleOf(body)) > 0;
}

// Contacts with all surfaces before the corner, as in the corner of a room, and with the one that
// it came through: that which it is least behind. At the bottom of a hollow it came through two.
void CollideCorner(const CornerTest& test, const Corner& corner, std::vector<Contact2D>& contacts) {
    const auto add = [&](const Segment2D& surface, float gap) {
        if (test.ofSecond) {
            AddContact(test.ofSegments, test.ofCorners, corner.point, surface.normal * -1, -gap,
                       contacts);
        } else {
            AddContact(test.ofCorners, test.ofSegments, corner.point, surface.normal, -gap,
                       contacts);
        }
    };
    const float size = std::min(test.ofCorners.radius, test.ofSegments.radius);
    const float little = 0.1f * size;
    bool isHeld = false;
    const Segment2D* behind = nullptr;
    float gap = -std::numeric_limits<float>::infinity();
    for (int i = test.segments.first; i < test.segments.end; i++) {
        const Segment2D& segment = test.ofSegments.segments[i];
        const float above = HeightAbove(segment, corner.point);
        const float along = WayAlong(segment, corner.point);
        const float rounding = 1e-4f * segment.length;
        const bool isBeside = along >= -rounding && along <= segment.length + rounding;
        if (!(above <= test.reach) || above <= gap ||
            (!isBeside && !IsBehindHollow(test.ofSegments, segment, corner.point))) {
            continue;
        }
        const bool isBefore = above >= 0;
        // Planks that fall flat land on corners that are still higher. They turn no farther than
        // their ends reach.
        const bool turns = isBefore && HeightAbove(segment, test.ofCorners.position) > 0;
        if (!IsOutermost(corner, segment.normal, turns ? test.reach / size : 0)) {
            continue;
        }
        if (isBefore) {
            add(segment, above);
            isHeld = true;
        } else {
            behind = &segment;
            gap = above;
        }
    }
    if (behind == nullptr || (isHeld && gap < -little)) { // that is the far side of a body
        return;
    }
    if (gap < -0.02f * size) { // it may be beyond the other side
        const bool isBehind =
            test.ofSegments.closed
                ? IsInside(test.ofSegments, corner.point)
                : test.touched || HeightAbove(*behind, test.ofCorners.position) > 0;
        if (!isBehind) {
            return;
        }
    }
    add(*behind, gap);
    for (const int number : {behind->before, behind->after}) {
        if (number < 0) {
            continue;
        }
        const Segment2D& next = test.ofSegments.segments[number];
        const float above = HeightAbove(next, corner.point);
        const bool isHollow = number == behind->before ? IsInHollow(test.ofCorners, next, *behind)
                                                       : IsInHollow(test.ofCorners, *behind, next);
        if (above < 0 && isHollow && IsOutermost(corner, next.normal, 0)) {
            add(next, above);
        }
    }
}

void CollideCorners(const CornerTest& test, SegmentRange2D near, std::vector<Contact2D>& contacts) {
    const std::vector<Segment2D>& segments = test.ofCorners.segments;
    for (int i = near.first; i < near.end; i++) {
        const Segment2D& segment = segments[i];
        const Vec2 along = DirectionOf(segment);
        const Segment2D* const before = segment.before >= 0 ? &segments[segment.before] : nullptr;
        // What is in a hollow touches its bottom with its own corners.
        if (before == nullptr || test.ofSegments.kind == BodyKind2D::Static ||
            !IsInHollow(test.ofSegments, *before, segment)) {
            const Vec2 toBefore = before != nullptr ? DirectionOf(*before) * -1 : Vec2{};
            CollideCorner(test, {segment.world2, toBefore, along}, contacts);
        }
        if (segment.after < 0) {
            CollideCorner(test, {segment.world1, along * -1, {}}, contacts);
        }
    }
}

// Of two corners that meet each is a contact, and both say the same. In a hollow the nearer surface
// counts.
void LeaveOutCoinciding(std::vector<Contact2D>& contacts, size_t begin, float near) {
    size_t kept = begin;
    for (size_t i = begin; i < contacts.size(); i++) {
        const Contact2D contact = contacts[i];
        const auto end = contacts.begin() + kept;
        const auto known = std::find_if(contacts.begin() + begin, end, [&](const auto& other) {
            return Vec2Length(other.point - contact.point) < near &&
                   Vec2Dot(other.normal, contact.normal) > 0.9f;
        });
        if (known == end) {
            contacts[kept++] = contact;
        } else if (contact.depth > known->depth + near) {
            *known = contact;
        }
    }
    contacts.resize(kept);
}

void CollideOutlines(const Body2D& a, const Body2D& b, SegmentRange2D nearOfB, float reach,
                     std::vector<Contact2D>& contacts, bool touched) {
    const size_t begin = contacts.size();
    const SegmentRange2D ofA = {0, static_cast<int>(a.segments.size())};
    CollideCorners({a, b, nearOfB, reach, false, touched}, ofA, contacts);
    CollideCorners({b, a, ofA, reach, true, touched}, nearOfB, contacts);
    LeaveOutCoinciding(contacts, begin, 0.02f * std::min(a.radius, b.radius));
}

} // namespace

void CollideBalls2D(const Body2D& a, const Body2D& b, float reach,
                    std::vector<Contact2D>& contacts) {
    const Vec2 across = b.position - a.position;
    const float distance = Vec2Length(across);
    const float depth = a.radius + b.radius - distance;
    if (depth > -reach) {
        // Balls at one point part upwards and downwards.
        const Vec2 direction = distance > 0 ? across * (1 / distance) : Vec2{0, 1};
        AddContact(a, b, a.position + direction * a.radius, direction * -1, depth, contacts);
    }
}

void CollideBallSegments2D(const Body2D& ball, const Body2D& b, SegmentRange2D nearOfB, float reach,
                           std::vector<Contact2D>& contacts) {
    for (int i = nearOfB.first; i < nearOfB.end; i++) {
        const Segment2D& segment = b.segments[i];
        const Vec2 arm = ball.position - segment.world2;
        const float above = Vec2Dot(arm, segment.normal);
        if (!(std::fabs(above) < ball.radius + reach)) {
            continue;
        }
        const float along = Vec2Dot(arm, DirectionOf(segment));
        if (along >= 0 && along <= segment.length) {
            // Both sides hold balls. One that was pressed in comes out in front.
            const float side = above > -0.25f * ball.radius ? 1 : -1;
            AddContact(ball, b, ball.position - segment.normal * above, segment.normal * side,
                       ball.radius - above * side, contacts);
        } else if (along < 0) {
            // Each corner belongs to the segment that begins there.
            const Segment2D* before = segment.before >= 0 ? &b.segments[segment.before] : nullptr;
            if (before == nullptr || Vec2Dot(arm, DirectionOf(*before)) > 0) {
                CollideBallCorner(ball, b, segment.world2, reach, contacts);
            }
        } else if (segment.after < 0) {
            CollideBallCorner(ball, b, segment.world1, reach, contacts);
        }
    }
}

void Collide2D(const Body2D& a, const Body2D& b, SegmentRange2D nearOfB, float reach,
               std::vector<Contact2D>& contacts, bool touched) {
    const bool ballA = a.shape == BodyShape2D::Ball, ballB = b.shape == BodyShape2D::Ball;
    if (ballA && ballB) {
        CollideBalls2D(a, b, reach, contacts);
    } else if (ballA) {
        CollideBallSegments2D(a, b, nearOfB, reach, contacts);
    } else if (ballB) {
        const size_t begin = contacts.size();
        CollideBallSegments2D(b, a, {0, static_cast<int>(a.segments.size())}, reach, contacts);
        for (Contact2D& contact : std::span(contacts).subspan(begin)) {
            std::swap(contact.a, contact.b);
            contact.normal = contact.normal * -1;
        }
    } else {
        CollideOutlines(a, b, nearOfB, reach, contacts, touched);
    }
}
