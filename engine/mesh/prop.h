#pragma once

// The rigid body that every object carries for the physics.

#include <array>
#include <cstdint>
#include <memory>

#include "engine/math/vectors.h"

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
    int listIndex = 0;  // in its world's list of props
    int chainIndex = 0; // in the link chain being prepared
    bool linked = false;
    bool worldAnchor = false; // stands for the fixed world in links

    Vec3 position;
    Vec3 stepEndPosition, stepStartPosition; // around the last integration
    Vec3 velocity;
    Vec3 forceAccumulator;
    Quat orientation;
    std::array<Quat, 2> previousOrientation;
    Vec3 torqueAccumulator;
    Vec3 angularVelocity;
    Vec3 angularAxis; // unit direction of the angular velocity
    Mat4 inertia, inverseInertia;

    Mat4 shapeMatrix;
    Mat4 collisionMatrix; // body to world
    Mat4 rotationMatrix;  // the same without position
    Mat4 displayMatrix;   // as the last finished step left them, for drawing
    Mat4 displayRotation;

    float restitution = 0;
    float friction = 0.3f;
    float mass = 0;
    float inverseMass = 0;
    int support = -1; // prop that this one rests on; -1: none
    PropShape shapeKind = PropShape::None;
    bool collisionOff = false;
    bool exactMesh = false;
    float radius = 0; // of the sphere around position that holds the body

    std::unique_ptr<BoundingTreeNode> boundingTree;
    std::unique_ptr<CollisionCellGrid> meshCells;
    std::shared_ptr<Object3D> reducedMesh; // shape of a mesh body
};
