#pragma once

// Contacts of bodies that a tree of oriented boxes stands for. See pair_contacts.h for a and b.

#include "engine/physics/physics_world.h"

bool CollideTrees(const PhysicsWorld& world, int a, int b, const BoundingTreeNode& nodeA,
                  const BoundingTreeNode& nodeB, CollisionMode mode, CollisionWorker& worker,
                  int level = 0);
// One box against one box.
bool CollideTreeBoxes(const PhysicsWorld& world, int a, int b, const BoundingTreeNode& nodeA,
                      const BoundingTreeNode& nodeB, CollisionMode mode, CollisionWorker& worker);

// The node belongs to the tree's body.
bool CollideTreeWithSphere(const PhysicsWorld& world, int tree, int sphere,
                           const BoundingTreeNode& node, CollisionMode mode,
                           CollisionWorker& worker);
bool CollideSphereWithTree(const PhysicsWorld& world, int sphere, int tree,
                           const BoundingTreeNode& node, CollisionMode mode,
                           CollisionWorker& worker);
