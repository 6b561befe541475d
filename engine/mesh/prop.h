#pragma once

// The rigid body that every object carries for the physics.

#include <array>
#include <cstdint>
#include <memory>

#include "engine/math/vectors.h"
#include "engine/mesh/world_mesh.h"

struct Object3D;

// One oriented box of a bounding-volume tree, in the object's own space (bounding_tree.h).
struct BoundingTreeNode {
    bool isLeaf = true;
    Vec3 centre;
    std::array<Vec3, 3> axes = {Vec3{1, 0, 0}, Vec3{0, 1, 0}, Vec3{0, 0, 1}};
    std::array<float, 3> maxExtent = {}; // along each axis, from the centre
    std::array<float, 3> minExtent = {};
    std::unique_ptr<BoundingTreeNode> front, back;
    int leafNumber = 0; // of a leaf, from 0
    int leafCount = 1;  // of the whole tree, on its root
};

// Spheres over a coarse grid of an object, to skip what can't touch.
struct CollisionCellGrid {
    struct Cell {
        Vec3 centre;
        float radius = 0;
        bool used = false;
    };
    int nx = 0, ny = 0, nz = 0;
    std::array<Cell, 64> cells; // (i, j, k) at i + 4 * j + 16 * k
};

enum class PropShape : int16_t { None = 0, Sphere = 2, TreeBox = 3, Mesh = 6 };

struct Prop {
    // Shape.
    PropShape shapeKind = PropShape::None;
    bool exactMesh = false; // a mesh meets others like it face by face, not as a box
    float radius = 0;       // of the sphere around position that holds the body
    std::unique_ptr<BoundingTreeNode> boundingTree;
    std::shared_ptr<Object3D> reducedMesh; // shape of a mesh body; copies share it
    std::unique_ptr<CollisionCellGrid> meshCells;

    // Material.
    float mass = 0, inverseMass = 0;
    float restitution = 0;
    float friction = 0.3f;
    Mat4 inertia, inverseInertia; // in the body's space: the diagonal
    float angularDamping = 0;     // share of its turning that a linked body loses in a sub-step

    // What it meets.
    bool collisionOff = false;      // no other body
    bool collidesWithGround = true; // planes and static meshes
    int linkGroup = 0;              // linked bodies of one group don't meet ...
    bool collidesWithGroup = false; // ... unless this is set

    // A fluid is drawn to others and rises with its heat.
    bool fluid = false;
    float fluidViscosity = 0, fluidTemperature = 0;

    // Place and motion in the world.
    Vec3 position;
    Quat orientation;
    Vec3 velocity;
    Vec3 angularVelocity;   // radians per unit of time
    bool resting = true;    // asleep: it doesn't move until something wakes it
    int restCountdown = 0;  // slow sub-steps until it falls asleep
    Vec3 force, forcePoint; // a push for the next sub-step only, and where it acts in the world

    // ---- The world's own

    int listIndex = -1;  // in its world's list of props
    bool linked = false; // moves with the chain of its links
    int support = -1;    // prop that this one rests on; -1: none

    // Of the current sub-step.
    Vec3 stepStartPosition, stepEndPosition; // around the integration
    Quat previousOrientation, finalOrientation;
    Vec3 displacement; // what contacts have left of the way
    Vec3 forceAccumulator, torqueAccumulator;
    bool touchesGround = false, touchesProp = false;
    bool moving = false; // fast; contacts with it are recorded as soft
    bool swept = false;  // it went through a face: sweptPosition is where it should be
    Vec3 sweptPosition;

    // RefreshPropWorldState makes these from the place.
    Mat4 collisionMatrix; // body to world
    Mat4 rotationMatrix;  // the same without position
    Mat4 worldInverseInertia;
    WorldMesh worldMesh; // of the reduced mesh

    // As the last finished step left them, for drawing.
    Mat4 displayMatrix, displayRotation;
};
