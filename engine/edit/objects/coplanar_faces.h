#pragma once

// Finds out whether an object has a face in a plane, or nearly so, without looking at all faces.

#include <unordered_map>
#include <vector>

#include "engine/geometry/box_tree.h"

struct Object3D;

// The faces of an object by the direction of their calculated normals. It holds as long as they
// don't move.
class CoplanarFaces {
public:
    explicit CoplanarFaces(const Object3D& object);

    // Whether a face looks the same way, to within 14 degrees, and has its first corner less than
    // the distance from the plane.
    bool HasAny(const Vec3& point, const Vec3& normal, float distance) const;

private:
    struct Face {
        Vec3 corner, normal;
    };
    // Faces that look about the same way.
    struct Group {
        std::vector<Face> faces;
        BoxTree corners;
    };

    std::unordered_map<int, Group> groups; // by the cells of a grid that holds all normals
};
