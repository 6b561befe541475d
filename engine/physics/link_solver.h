#pragma once

// The linked bodies' share of a step. Bodies that hang together move as one, so that all links
// hold, in closed loops too: weighted least squares, solved by a Cholesky factorisation.

#include <span>

#include "engine/physics/banded_matrix.h"
#include "engine/physics/physics_world.h"

using LinkSpeeds = std::array<double, 6>;    // of a body: angular, then linear
using LinkBlock = std::array<LinkSpeeds, 6>; // rows

inline LinkSpeeds MakeLinkSpeeds(const Vec3& angular, const Vec3& linear) {
    return {angular.x, angular.y, angular.z, linear.x, linear.y, linear.z};
}
inline Vec3 AngularOf(const LinkSpeeds& speeds) {
    return {static_cast<float>(speeds[0]), static_cast<float>(speeds[1]),
            static_cast<float>(speeds[2])};
}
inline Vec3 LinearOf(const LinkSpeeds& speeds) {
    return {static_cast<float>(speeds[3]), static_cast<float>(speeds[4]),
            static_cast<float>(speeds[5])};
}

// What one link says about its bodies' speeds along one way: the sum of their products with the
// sides.
struct LinkEquation {
    std::array<int, 2> slots = {-1, -1}; // the bodies; -1: one that never moves
    std::array<LinkSpeeds, 2> sides = {};
    double gap = 0;       // to close at once
    double gapWeight = 0; // how firmly
    double speed = 0;     // to reach
    double speedWeight = 0;
};

// How easily a body moves.
struct LinkMobility {
    std::array<std::array<double, 3>, 3> turning = {}; // in the world
    double moving = 0;
};

// Bodies and links of one chain, or of several that share bodies.
struct SolverChain {
    struct Link {
        PhysicsLink* link = nullptr;
        std::array<int, 2> slots = {-1, -1};
    };
    std::vector<Prop*> props; // those that move; linked ones stand near each other
    std::vector<Link> links;
    int subStep = 0;     // of the step, from 1
    bool solved = false; // in this sub-step; it was not while it slept

    // Of the current sub-step.
    std::vector<Mat4> rotations; // of the props
    std::vector<Vec3> startVelocities, turningAxes;
    std::vector<LinkEquation> equations;
    std::vector<double> errors;             // of each equation
    std::vector<LinkSpeeds> speeds, values; // of each prop

    // Two ways to the same answer. Chains whose props have few links are solved for the pushes of
    // their equations, which meet at these props ...
    bool solvesPushes = false;
    BandedMatrix pushMatrix;
    std::vector<LinkMobility> mobilities;           // of each prop
    std::vector<std::array<LinkSpeeds, 2>> answers; // the speeds that a push of 1 gives the props
    std::vector<int> firstEquations;                // that meets each equation at a prop
    std::vector<int> firstOfProps;                  // equation of each prop

    // ... and nets and stars for the speeds of the props: the lower half of a symmetric matrix,
    // with a row and a column for each. Of a row only what follows the first prop that is linked to
    // its own is kept.
    std::vector<LinkBlock> blocks;
    size_t blockCount = 0; // that it would have, also while the pushes are solved
    std::vector<int> firstColumns;
    std::vector<size_t> rowStarts;
};

// At a step's start.
std::vector<SolverChain> PrepareLinkChains(const PhysicsWorld& world);

// Moves the bodies forward by a time. Chains may run at once.
void SolveLinkChain(const PhysicsWorld& world, SolverChain& chain, float time);

// Takes out of speeds, one for each of its props, what the links don't allow, as the next sub-step
// will. Only for a chain that is `solved`.
void FollowLinks(SolverChain& chain, std::span<LinkSpeeds> speeds);
