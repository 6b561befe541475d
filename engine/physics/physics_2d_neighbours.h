#pragma once

// Which bodies of the plane are near enough to touch in a sub-step, so that not every pair has to
// be tested. As a Verlet list, it leaves each body some room to move and so lasts many sub-steps.

#include <span>
#include <vector>

#include "engine/physics/physics_2d_contacts.h"

struct Bounds2D {
    Vec2 min, max;
};

// One body as another sees it.
struct Neighbour2D {
    int body = 0;    // number in bodies
    int mirror = -1; // where the other sees this one; -1: static bodies don't look
    int firstSegment = 0, endSegment = 0; // all that may be touched lies between
    int firstCrossing = 0, endCrossing = 0;
};

// Static bodies come first, then the dynamic ones, each kind by its slots.
struct Neighbours2D {
    std::vector<Body2D*> bodies;
    std::vector<size_t> segmentCounts; // of each body
    std::vector<Vec2> staticEnds;      // of all segments of static bodies
    int staticCount = 0;
    std::vector<Bounds2D> reach;      // all that the body can touch in this sub-step
    std::vector<Bounds2D> room;       // the list holds while the reach stays in here
    std::vector<int> first;           // in list, of each body; one more for the end
    std::vector<Neighbour2D> list;    // by the numbers of the bodies; static ones have none
    std::vector<Contact2D> crossings; // of segments, in this sub-step

    // Scratch.
    std::vector<int> nearSegments;
    std::vector<std::array<int, 2>> crossed;
};

// At a step's start. Static bodies have to have their frames (UpdateBodyFrame2D). What is known
// from the last step holds on while no body came or went and all outlines are the same.
void StartNeighbours2D(Neighbours2D& neighbours, const Physics2DWorld& world);
// To be called when the dynamic bodies of a sub-step have moved, and before they touch.
void UpdateNeighbours2D(Neighbours2D& neighbours);

inline std::span<const Neighbour2D> NeighboursOf2D(const Neighbours2D& neighbours, int body) {
    return {neighbours.list.data() + neighbours.first[body],
            neighbours.list.data() + neighbours.first[body + 1]};
}
inline Near2D NearOf2D(const Neighbours2D& neighbours, const Neighbour2D& neighbour) {
    const Segment2D* const segments = neighbours.bodies[neighbour.body]->segments.data();
    const Contact2D* const crossings = neighbours.crossings.data();
    return {{segments + neighbour.firstSegment, segments + neighbour.endSegment},
            {crossings + neighbour.firstCrossing, crossings + neighbour.endCrossing}};
}
