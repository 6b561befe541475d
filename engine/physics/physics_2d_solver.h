#pragma once

// The impulses with which contacts and joints of the plane change the speeds of their bodies, in
// one sub-step.
//
// All are found together, by a Gauss-Seidel iteration that begins with the impulses of the last
// sub-step. Overlaps and gaps are closed by soft constraints, whose speed is taken out again in the
// end ("relaxation"): see Catto, "Solver2D" (2024).

#include "engine/physics/physics_2d.h"

// A body as impulses see it.
struct Mover2D {
    Vec2 velocity;
    float turning = 0; // radians in a unit of time
    float inverseMass = 0, inverseInertia = 0;
};

// One way along which a contact acts.
struct ContactRow2D {
    Vec2 way;                     // of length 1
    float leverA = 0, leverB = 0; // speed along the way that turning gives the bodies' points
    float groundSpeed = 0;        // of a static body that was moved
    float mass = 0;               // effective mass
    float impulse = 0;
};

struct ContactConstraint2D {
    int a = 0, b = 0; // movers
    ContactRow2D normal, across;
    float gap = 0;
    float fastest = 0; // speed at which an overlap is taken away
    float friction = 0;
};

struct JointConstraint2D {
    Joint2D* joint = nullptr;
    int a = 0, b = 0;
    Vec2 armA, armB;
    Vec2 gap; // from B's anchor to A's
};

struct Solver2D {
    float subStep = 0;
    float shortness = 1; // the sub-step's share of the longest one of late
    float share = 0;     // of the step that has passed at the sub-step's start
    float stepTime = 0;
    std::vector<Mover2D> movers; // dynamic bodies by their slots, and one for all that stands firm
    std::vector<ContactConstraint2D> contacts; // as those of the world
    std::vector<int> approaching;              // contacts whose bodies may bounce
    std::vector<JointConstraint2D> joints;
    std::vector<Contact2D> found; // scratch
};

// The world has new contacts, with the impulses of the last sub-step. They hold for a few: their
// gaps follow the bodies.
void BeginSubSteps2D(Physics2DWorld& world, Solver2D& solver);
// Moves the bodies and changes the speeds of their movers.
void SolveSubStep2D(Physics2DWorld& world, Solver2D& solver);
// Gives the bodies their speeds.
void EndSubSteps2D(Physics2DWorld& world, const Solver2D& solver);
