#pragma once

// Physics in the plane: worlds of balls and of bodies outlined by line segments, and the joints,
// pivots and springs between them. physics_2d_step.h moves them.
//
// Angles are in radians and turn the x axis towards -y.

#include <array>
#include <memory>
#include <vector>

#include "engine/math/vectors.h"

constexpr int physics2DWorldCount = 16;
constexpr int jointClassLimit2D = 64;

struct Segment2D {
    Vec2 base1, base2;   // ends in the body's coordinates
    Vec2 world1, world2; // the same in the world, as of the last sub-step's start
    Vec2 normal;         // of length 1 in the world, out of the body
    float length = 0;
    int before = -1,
        after = -1; // segments that meet this one at its second and first end; -1: none
};

enum class BodyShape2D { Ball = 1, Segments = 2 };
enum class BodyKind2D { None, Static, Dynamic };

struct Body2D {
    BodyShape2D shape = BodyShape2D::Segments;
    BodyKind2D kind = BodyKind2D::None; // None: in no world yet
    int index = 0;                      // slot of a static body, ~slot of a dynamic one
    float radius = 0;                   // of a ball; diagonal of the bounds of a segment body

    std::vector<Segment2D> segments;
    bool closed = false;       // the segments surround the body
    Vec2 boundsMin, boundsMax; // of the segments, in the body's coordinates
    Vec2 worldMin, worldMax;   // of the body in the world, as of the last sub-step's start

    Vec2 position, velocity;
    Vec2 acceleration;                    // in the next sub-step
    Vec2 force;                           // used up by the next sub-step
    float angle = 0, angularVelocity = 0; // TurningSpeed2D tells how fast it turns
    float angleRest = 0;                  // what the angle was too large to take

    float mass = 0.1f;
    float momentum = 8; // of a jointed body: how easily it turns, against moving
    float friction = 0.2f, restitution = 0.3f, elasticity = 0;

    bool hitGround = false, hitObject = false; // touched a static, a dynamic body in the last step
    bool resting = false;                      // it lies still
    int stillSteps = 0; // in a row in which it touched something and was slow

    bool jointed = false;
    int jointClass = -1; // of the joint added last
    bool noCollisionWithinClass = false;

    // Where a static body was in the last step.
    bool stood = false; // it was there
    Vec2 startPosition;
    float startAngle = 0;
};

// Without any of the three flags: a plain joint.
struct Joint2D {
    Body2D* bodyA = nullptr;
    Body2D* bodyB = nullptr; // null: fixed to the world
    Vec2 fixedPoint;         // where a fixed joint holds body A, in the world
    Vec2 anchorA, anchorB;   // in the coordinates of their bodies
    bool fixed = false, spring = false, pivot = false;
    float stiffness = 0;
    float restLength = 0;  // of a spring, between the positions of its bodies
    float angleLimit = -1; // tenths of a degree that the joint may bend; -1: any
    Vec2 impulse;          // on body A in the last sub-step
};

struct Contact2D {
    int a = 0, b = 0; // indexes of the bodies; the first one is dynamic
    Vec2 point;
    Vec2 normal;          // of length 1: the way that parts the first body from the second
    float depth = 0;      // how far they overlap; negative: the gap between them
    bool touches = false; // it did since it was found

    // Kept from one sub-step to the next.
    float impulse = 0, frictionImpulse = 0;
    float approach = 0; // speed with which they meet, until they bounce; negative. 0: too slow
};

struct Neighbours2D; // physics_2d_neighbours.h
struct Solver2D;     // physics_2d_solver.h

struct Physics2DWorld {
    float gravity = 0;  // pulls towards -y
    int iterations = 0; // sub-steps of a step; with 0 nothing moves
    float velocityPrecision = 0.001f, angularPrecision = 0.001f; // slower bodies come to rest

    // A body keeps its address until it is deleted.
    std::vector<std::unique_ptr<Body2D>> dynamicBodies, staticBodies;

    std::array<std::vector<Joint2D>, jointClassLimit2D> joints;
    int jointClassCount = 0;   // one more than the highest class used since the world was empty
    int currentJointClass = 0; // that joints are added to and deleted from

    std::vector<Contact2D> contacts;          // of the last sub-step, by their bodies
    float subStep = 0;                        // how long it was
    float longestSubStep = 0;                 // of the last steps; older ones count ever less
    std::shared_ptr<Neighbours2D> neighbours; // as the last step left them, or null
    std::shared_ptr<Solver2D> solver;         // keeps its memory from step to step; null at first
};

struct Physics2DWorlds : std::array<Physics2DWorld, physics2DWorldCount> {};

// Deletes all bodies and joints; the settings stay.
void Free2DPhysics(Physics2DWorld& world);
// Stops all turning and acceleration.
void Reset2DPhysics(Physics2DWorld& world);

// ---- Bodies

Body2D& AddDynamicBody2D(Physics2DWorld& world);
Body2D& AddDynamicBall2D(Physics2DWorld& world, float radius);
Body2D& AddStaticBody2D(Physics2DWorld& world);
// Later bodies move down a slot. The joints of a deleted body go with it.
void DelDynamic2D(Physics2DWorld& world, int slot);
void DelStatic2D(Physics2DWorld& world, int slot);

// In the body's coordinates. A segment stops what comes from its right, seen from its first point
// to its second, with y up: outlines run counterclockwise.
void Add2DSegment(Body2D& body, float x1, float y1, float x2, float y2);
// Moves the segments so that the middle of their bounds is the body's position.
void Center2D(Body2D& body);

// Radians in a unit of time. That of a free body is its angular velocity divided by its mass.
float TurningSpeed2D(const Body2D& body);
void SetTurningSpeed2D(Body2D& body, float speed);
// A body without a mass counts as one of the mass that bodies begin with.
float MassOf2D(const Body2D& body);

// A vector of the body, turned as the body is.
Vec2 BodyVectorInWorld2D(const Body2D& body, Vec2 vector);
Vec2 BodyPointInWorld2D(const Body2D& body, Vec2 point);
Vec2 WorldPointInBody2D(const Body2D& body, Vec2 point);

// ---- Joints at a point of the world. They join the current class and return their index there;
// -1: there is no such class.

int AddJoint2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y);
int AddJointLim2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y, float limit);
int AddJointFixe2D(Physics2DWorld& world, Body2D& body, float x, float y);
int AddJointFixeLim2D(Physics2DWorld& world, Body2D& body, float x, float y, float limit);
int AddPivot2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y);
int AddPivotLim2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y, float limit);
int AddSpring2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y, float stiffness);
int AddSpringLim2D(Physics2DWorld& world, Body2D& a, Body2D& b, float x, float y, float stiffness,
                   float limit);

// Delete the first joint of the current class between these bodies, in this order, or the first
// one that fixes the body. They return how many joints the class has left.
int DelJoint2D(Physics2DWorld& world, const Body2D* a, const Body2D* b);
int DelJointFixe2D(Physics2DWorld& world, const Body2D* body);
void DelJointByIndex2D(Physics2DWorld& world, int index);
