#pragma once

// Temporary nodes that are laid over an object in a fixed pattern, or after a drawing, and its
// vertices bound to them.

#include <memory>

#include "engine/animation/skeleton.h"

struct Object3D;

enum class NodePattern {
    // Across the object's thinnest side. The nodes of the grids may have two parents.
    Quad,
    Grid,
    FineGrid,
    Crux,
    Plus,
    Curtains, // hang in an upright plane
    // Chains, from one end of the object to the other: towards smaller y, larger y, or along the
    // longest side.
    Vertical,
    Down,
    Linic,
};
// segments: of a chain.
std::unique_ptr<Skeleton> MakeNodePattern(Object3D& object, NodePattern pattern, int segments = 3);

// The drawing's vertices become nodes, and the outlines of its flat parts their links. fitted: it
// is stretched over the object's box.
struct DrawnNodes {
    std::unique_ptr<Skeleton> nodes; // null: it has no faces, or more than 256 vertices
    bool hasSeveralParents = false;  // a node is the end of more than one link
};
DrawnNodes MakeNodesOfDrawing(Object3D& object, const Object3D& drawing, bool fitted);

// Each vertex follows the node whose pivot is nearest, alone.
void BindToNearestNodes(Object3D& object, const Skeleton& nodes);
