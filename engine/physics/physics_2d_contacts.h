#pragma once

// Where bodies of the plane touch. Segments count where the last sub-step's start put them
// (UpdateBodyFrame2D).

#include <span>
#include <vector>

#include "engine/physics/physics_2d.h"

// What is near of body b as body a sees it, so that not all has to be tested.
struct Near2D {
    std::span<const Segment2D> segments;  // of b, for a ball
    std::span<const Contact2D> crossings; // of a and b, both with segments
};

// Whether the circles around the bodies meet.
inline bool AreNear2D(const Body2D& a, const Body2D& b) {
    const Vec2 across = b.position - a.position;
    const float reach = a.radius + b.radius;
    return Vec2Dot(across, across) < reach * reach;
}

// Appends the contacts of body a with body b to the world's list; false: there are none.
bool Collide2D(Physics2DWorld& world, const Body2D& a, const Body2D& b, const Near2D& near);
bool CollideBalls2D(Physics2DWorld& world, const Body2D& a, const Body2D& b);
bool CollideBallSegments2D(Physics2DWorld& world, const Body2D& ball, const Body2D& b,
                           std::span<const Segment2D> segments);
bool CollideSegmentsBall2D(Physics2DWorld& world, const Body2D& a, const Body2D& ball);

// Where p crosses q; the normal is that of q. False: they don't cross.
bool IntersectSegments2D(const Segment2D& p, const Segment2D& q, Contact2D& contact);

// For a contact of segment p of this body with segment q of another. True if a corner of the other
// one reaches into the body, which then can't give way along q: `held` pushes it back along its own
// side.
bool IsHeldByCorner2D(const Body2D& body, const Segment2D& p, const Segment2D& q,
                      const Contact2D& contact, Contact2D& held);
