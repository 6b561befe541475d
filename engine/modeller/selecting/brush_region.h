#pragma once

// The vertices that a round brush reaches from a face over the surface, up to its sharp edges; and
// the weights of bones that it paints.

#include <memory>
#include <optional>
#include <vector>

#include "engine/mesh/prop.h"

struct Object3D;
struct ObjectVertex;

// In the object's space.
struct BrushRegionOptions {
    Vec3 centre; // on the face where the brush begins
    float radius = 0.5f;
    float side = 1;                 // -1: the object is seen from the back of its faces
    std::optional<Vec3> viewWay;    // faces that are turned away from it are left out
    std::optional<Vec3> mainAxis;   // so are those that lie along it
    bool crossesSharpEdges = false; // else only those that are bent inwards
    bool takesWholeFaces = false;   // else only their corners within the radius
};
// Needs the faces' neighbours and normals.
std::vector<int> FindBrushVertices(const Object3D& object, int face,
                                   const BrushRegionOptions& options);

// Around the faces with a selected vertex. Null: there are none.
std::unique_ptr<BoundingTreeNode> BoxOfSelectedVertices(const Object3D& object);

// Gives the bone more of the vertex, at the cost of the one that it follows most. 1: all of it.
void PaintBoneWeight(ObjectVertex& vertex, int bone, float amount);
