#pragma once

// Bodies ("props") that fall, collide and hang on links in the world of one object of a scene.
//
// Gravity pulls along +y. Props belong to the objects, clones and impostors that they move, and the
// objects of static meshes to the scene; both outlive their stay in a world. Planes and static
// meshes with a negative response are water, and hold minus its viscosity.
//
// A step may run on another thread. Operations that change a world wait for its end first; whoever
// writes fields himself calls WaitPhysicsStep before.

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <thread>
#include <vector>

#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/prop.h"
#include "engine/mesh/static_mesh_collider.h"
#include "engine/physics/contacts.h"
#include "platform/jobs/jobs.h"

struct PhysicsWorld;

struct PhysicsPlane {
    Vec4 equation; // with a normal of length 1
    float response = 0;
    float friction = 0;
};

// ---- Links. The second body may be the fixed world.

enum class LinkKind {
    Joint = 1,       // two points stay together, and the bodies don't turn about their arms
    Fixed = 2,       // the same with a point of the world
    Hinge = 3,       // the bodies turn about one axis
    Point = 4,       // two points stay together
    Spring = 5,      // pulls two bodies to their first distance
    FixedHinge = 6,  // a hinge in the world
    FixedSpring = 7, // a spring to a point of the world
};

struct LinkChain;

struct PhysicsLink {
    LinkKind kind = LinkKind::Joint;
    LinkChain* chain = nullptr; // that it belongs to
    Prop* propA = nullptr;
    Prop* propB = nullptr; // null: the fixed world
    Vec3 worldPoint;       // in the fixed world
    Vec3 anchorA, anchorB; // attachment points in the spaces of the bodies
    Vec3 axisA, axisB;     // of a hinge, the same; the fixed world's in the world
    float angleLimit = -1; // largest bend in radians; 0 or less: none
    float stiffness = 1;   // of a spring
    float restLength = 0;  // of a spring, between its points
};

// Links that were made for each other. Chains may share props.
struct LinkChain {
    PhysicsWorld* world = nullptr;
    int id = 0;                                      // no other chain of this world has or had it
    std::vector<std::unique_ptr<PhysicsLink>> links; // empty when their props left the world
    bool relaxed = false; // the links hold the places of their bodies firmly, their speeds loosely
};

// ---- Particles

struct PhysicsParticle {
    Vec3 position, velocity;
    Vec3 push;             // by scripts, for the next step
    bool keepPush = false; // the push stays, like wind, and is that of a 60th of a second
    float mass = 1;
    float age = 0;
    float timeScale = 1;
    bool active = false;
    bool gravityOn = true;
    bool dependency = true; // set by scripts
    bool resting = false;   // it lies on the ground

    // Of the current step.
    Vec3 force;
    Vec3 startPosition, endPosition, displacement;
    bool onGround = false; // a plane or static mesh
    int cell = -1;         // of the grid; -1: none
    Vec3 nearSum, farSum;
    int nearCount = 0, farCount = 0;
};

// What particles did to a static mesh in the last step.
struct ParticleHitRecord {
    bool hit = false;
    int hitCount = 0;
    int subSteps = 1;
    Vec3 min, max; // of the middles of their ways
};

struct ParticleSettings {
    float radius = -1;     // within which particles keep apart; 0 or less: they don't
    float farScale = -1;   // radii at which a second, wider zone begins; 0 or less: there is none
    float farLimit = 1e6f; // and where its pull ends, in radii
    float velocityKeep = 0.999f;
    float nearBlend = 0.15f, farBlend = 0.15f;
    int iterations = 4;
    float timeScale = 1; // of added particles
    std::array<int, 3> gridSize = {10, 10, 10};
};

// ---- The world

constexpr int maximumWorldProps = 1024;
constexpr float lowestFloorLevel = -100000;

// Of ten in a 60th of a second. What bodies lose in a sub-step is given for this one.
constexpr float usualSubStepTime = 0.0035f;

// What the whole program shares. Both speeds are those below which a body may fall asleep.
struct StepRules {
    bool physicsThreaded = true;
    float sleepLinearThreshold = 0.03f;
    float sleepAngularThreshold = 0.03f;
};

// Another prop that may come near in the running step.
struct PairCandidate {
    int prop = 0;
    bool linked = false; // by a link between the two: they don't collide
};

// The faces of a static mesh that a prop may meet in the running step.
struct NearFaces {
    struct Face {
        int number = 0;
        PositionBox box;
    };
    bool found = false;
    PositionBox room; // the list has all that meet this; in the mesh's space, as the boxes
    std::vector<Face> faces;
};

// What a contact pushed in the last sub-step. The next one begins with it: so a few rounds are
// enough to carry a high pile.
struct ContactPush {
    ContactKind kind = ContactKind::Prop;
    int prop = 0, other = 0; // of two props, the lower number comes first
    Vec3 point;              // from the middle of the prop, which may be fast
    Vec3 force;              // on the prop
    float partingSpeed = 0;  // that overlapping bodies got from it
    bool taken = false;      // by a contact of the next sub-step
};

struct ContactMemory; // contact_answers.cpp

struct PhysicsWorld {
    std::vector<Prop*> props;
    std::vector<StaticMeshCollider> staticMeshes;
    std::vector<PhysicsPlane> planes;
    std::vector<std::unique_ptr<LinkChain>> links; // a chain keeps its place when it gets empty
    int lastChainId = 0;
    std::vector<PhysicsParticle> particles;

    // Settings.
    float gravity = 9.81f;
    float timeStep = 1;       // that one step covers
    int iterations = 10;      // sub-steps of a step
    int staticIterations = 0; // slow sub-steps until a body sleeps; negative: contacts wake nobody
    int maximumProps = maximumWorldProps;
    bool recordContacts = true;
    float fluidViscosity = 0;
    float fluidTemperature = 25;
    float fluidDistance = 5; // reach of the pull between fluids, in radii
    ParticleSettings particleSettings;

    // Results of the last step.
    std::vector<PhysicsContact> contacts;
    std::vector<ParticleHitRecord> particleHits; // of each static mesh
    float floorLevel = 0; // props at this y or more are below all meshes, and meet nothing

    // ---- Of the running step; jobs only read it

    StepRules rules;
    int subSteps = 0;
    float subStepTime = 0;
    float earlierTimeStep = 1;                              // of the step before
    std::vector<int> propOrder;                             // by their y, largest first
    std::vector<std::vector<PairCandidate>> pairCandidates; // of each prop, in that order
    std::vector<PositionBox> propBoxes; // around each prop where it is, with all margins
    std::vector<NearFaces> nearFaces;   // of each prop, for each static mesh
    std::vector<std::vector<int>> particleGrid;
    std::vector<ContactPush> contactPushes;       // sorted by kind and numbers
    std::shared_ptr<ContactMemory> contactMemory; // kept from step to step; null at first

    // A step on another thread. Last, so that it ends before the rest goes.
    std::atomic<std::thread::id> stepThread;
    Job stepJob;
};

// ---- Life cycle

// Waits for a step on another thread. Within that step, such as in a script function that it calls,
// it returns at once.
void WaitPhysicsStep(PhysicsWorld& world);

// Takes out everything but the particles; settings stay.
void ResetPhysicsWorld(PhysicsWorld& world);

void SetWorldGravity(PhysicsWorld& world, float gravity);
void SetWorldIterations(PhysicsWorld& world, int iterations);
void SetWorldTimeStep(PhysicsWorld& world, float time);
void SetStaticIterations(PhysicsWorld& world, int iterations);

// ---- Particles. The table is made once and keeps its size until it is freed.

void AllocateParticles(PhysicsWorld& world, int count);
void FreeParticles(PhysicsWorld& world);
// False: every particle is in use and, with `replace`, none has aged. Else the oldest makes room.
bool AddParticleToWorld(PhysicsWorld& world, const Vec3& position, const Vec3& velocity, float mass,
                        bool replace);
