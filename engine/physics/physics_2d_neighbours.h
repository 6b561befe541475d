#pragma once

// Which bodies of the plane are near enough to touch in a sub-step, so that not every pair has to
// be tested. As a Verlet list, it leaves each body some room to move and so lasts many sub-steps.

#include <span>
#include <vector>

#include "engine/physics/physics_2d_contacts.h"

struct Bounds2D {
    Vec2 min, max;
};

inline bool Touch(const Bounds2D& a, const Bounds2D& b) {
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y;
}

// One body as another sees it.
struct Neighbour2D {
    int body = 0;            // number in bodies
    SegmentRange2D segments; // all that may be touched lies between
};

// Static bodies come first, then the dynamic ones, each kind by its slots.
struct Neighbours2D {
    std::vector<Body2D*> bodies;
    std::vector<size_t> segmentCounts; // of each body
    std::vector<Vec2> staticEnds;      // of all segments of static bodies
    int staticCount = 0;
    std::vector<Bounds2D> reach;   // the body with its margin
    std::vector<Bounds2D> room;    // the list holds while the reach stays in here
    std::vector<int> first;        // in list, of each body; one more for the end
    std::vector<Neighbour2D> list; // by the numbers of the bodies; each pair stands there once
};

// At a step's start. Static bodies have to have their frames (UpdateBodyFrame2D). What is known
// from the last step holds on while no body came or went and all outlines are the same.
void StartNeighbours2D(Neighbours2D& neighbours, const Physics2DWorld& world);
// When the dynamic bodies have their frames, for a time in which contacts are to be known.
void UpdateNeighbours2D(Neighbours2D& neighbours, float time);
// How far apart a dynamic body and another one may be, and still touch within that time.
float GapToClose2D(const Body2D& a, const Body2D& b, float time);

// With a static body, the dynamic one has the other as its neighbour.
inline std::span<const Neighbour2D> NeighboursOf2D(const Neighbours2D& neighbours, int body) {
    return {neighbours.list.data() + neighbours.first[body],
            neighbours.list.data() + neighbours.first[body + 1]};
}
