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
};

enum class BodyShape2D { Ball = 1, Segments = 2 };
enum class BodyKind2D { None, Static, Dynamic };

struct Body2D {
    // ---- What others read when they touch the body: together, so that it takes few cache lines

    BodyShape2D shape = BodyShape2D::Segments;
    BodyKind2D kind = BodyKind2D::None; // None: in no world yet
    int index = 0;                      // slot of a static body, ~slot of a dynamic one
    float radius = 0;                   // of a ball; diagonal of the bounds of a segment body
    Vec2 position, velocity;
    float friction = 0.2f, restitution = 0.3f, elasticity = 0;
    bool resting = false;  // frozen until something hits the body
    int restCountdown = 1; // sub-steps that a slow body still moves before it rests
    // Kept by each sub-step for itself.
    float contactMassFactor = 0;
    float inverseInertia = 0;
    Vec2 spin; // cosine and sine of the angular velocity

    // ---- The rest

    std::vector<Segment2D> segments;
    Vec2 boundsMin, boundsMax; // of the segments, in the body's coordinates

    Vec2 acceleration;
    Vec2 force; // used up by the next sub-step
    float angle = 0, angularVelocity = 0, angularAcceleration = 0;

    float mass = 0.1f;
    float momentum = 8; // weight of turning against moving where joints pull

    bool hitGround = false, hitObject = false; // touched a static, a dynamic body in the last step

    bool jointed = false; // moves only with its joints
    int jointClass = -1;  // of the joint added last
    bool noCollisionWithinClass = false;

    bool stood = false; // static: it was there in the last step, at its start position and angle

    // Kept by each sub-step for itself.
    Vec2 startPosition;
    float startAngle = 0;
    Vec2 displacement; // without what pushed into others
    bool inContact = false;
    int solverIndex = 0; // among the jointed bodies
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
    float stretch = 0;     // a spring's length beyond its rest length
    float angleLimit = -1; // tenths of a degree that the joint may bend; -1: any
};

struct Contact2D {
    Vec2 point;
    Vec2 normal;   // the way that parts the tested body from the other
    int other = 0; // index of the other body
    float depth = 0;
};

struct Neighbours2D; // physics_2d_neighbours.h

struct Physics2DWorld {
    float gravity = 0; // pulls towards -y
    float contactEpsilon = 1e-5f;
    int iterations = 0; // sub-steps of a step; with 0 nothing moves
    float velocityPrecision = 0.001f, angularPrecision = 0.001f; // slower bodies come to rest

    // A body keeps its address until it is deleted.
    std::vector<std::unique_ptr<Body2D>> dynamicBodies, staticBodies;

    std::array<std::vector<Joint2D>, jointClassLimit2D> joints;
    int jointClassCount = 0;   // one more than the highest class used since the world was empty
    int currentJointClass = 0; // that joints are added to and deleted from

    std::vector<Contact2D> contacts;          // of the body that is being tested
    std::shared_ptr<Neighbours2D> neighbours; // as the last step left them, or null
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

// 0 for a body without mass, which nothing can turn or pull.
inline float InverseMass2D(const Body2D& body) {
    return body.mass != 0 ? 1 / body.mass : 0;
}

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
