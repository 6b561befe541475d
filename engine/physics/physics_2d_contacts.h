#pragma once

// Where bodies of the plane touch. Segments count where the last sub-step's start put them
// (UpdateBodyFrame2D).

#include <span>
#include <vector>

#include "engine/physics/physics_2d.h"

// Segments of an outline: all that another body may touch.
struct SegmentRange2D {
    int first = 0, end = 0;
};

// Appends the contacts of a dynamic body with another one: also those with a gap up to `reach`. If
// they have touched before, the ground holds the body even where its middle was pressed through.
void Collide2D(const Body2D& a, const Body2D& b, SegmentRange2D nearOfB, float reach,
               std::vector<Contact2D>& contacts, bool touched = false);
void CollideBalls2D(const Body2D& a, const Body2D& b, float reach,
                    std::vector<Contact2D>& contacts);
// The normals lead to the ball.
void CollideBallSegments2D(const Body2D& ball, const Body2D& b, SegmentRange2D nearOfB, float reach,
                           std::vector<Contact2D>& contacts);
