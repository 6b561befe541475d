#pragma once

// A segment against single faces, the ground of all ray tests.

#include <array>
#include <vector>

#include "engine/mesh/object3d.h"

// A segment and what counts as meeting it.
struct FaceProbe {
    Vec3 from, direction; // of unit length; NaN for a segment without length, which meets nothing
    float length = 0;
    float endSlack = 0; // how far before its start and behind its end faces still count
    float beyond = -1;  // faces have to be met farther from the start than this

    // For boxes: one over the direction, and room for what rounding adds.
    std::array<float, 3> inverseDirection = {};
    float boxSlack = 0;
};
FaceProbe MakeFaceProbe(const Vec3& from, const Vec3& to, float endSlack = 0);

// How much farther than its edges a triangle reaches, of its size: rounding may leave a gap between
// two of them.
constexpr float triangleSlack = 1e-5f;

// The Moeller-Trumbore test: whether the segment meets the triangle, from either side, and at
// which distance from its start. Edges and corners belong to the triangle, which may be as small as
// it likes. One that the segment nearly runs along isn't met.
bool MeetsTriangle(const FaceProbe& probe, const std::array<Vec3, 3>& corners, float& distance);

// The box of a face in x, y and z, a little wider for what rounding adds. A face with a corner that
// is no number or out of any reach has none: min is above max.
struct ProbeBox {
    std::array<float, 3> min, max;
};
ProbeBox BoxOfFace(const std::array<Vec3, 3>& corners);
// Around the boxes of all faces, by stored positions. It takes a fraction of the time of these, so
// searches without a tree begin with it.
ProbeBox BoxOfStoredFaces(const Object3D& object);
inline bool DoBoxesMeet(const ProbeBox& a, const ProbeBox& b) {
    bool meet = true;
    for (int axis = 0; axis < 3; axis++) {
        meet &= a.min[axis] <= b.max[axis] && b.min[axis] <= a.max[axis];
    }
    return meet;
}

// Whether the segment comes into the box, or nearly does.
bool MeetsBox(const FaceProbe& probe, const ProbeBox& box);

// Whether a triangle that the segment meets at this distance counts in a search of many. It has to
// meet the face's box too: next to the plane of a long face rounding decides the test of the
// triangle and may find it far away from itself. Any tree of these boxes finds the same faces.
bool CountsAsMet(const FaceProbe& probe, const std::array<Vec3, 3>& corners, float distance);

struct FaceMeeting {
    int face = -1; // -1: none
    float distance = 0;
    bool operator==(const FaceMeeting&) const = default;
};

// The first face in the order of their numbers that counts as met, by calculated positions.
FaceMeeting FindFirstFace(const Object3D& object, const FaceProbe& probe);

// Of an object's vertices: in the world, or in its own space.
enum class FacePositions { Calculated, Stored };
inline std::array<Vec3, 3> FaceCornersBy(const Object3D& object, const ObjectFace& face,
                                         FacePositions positions) {
    return positions == FacePositions::Stored ? FaceCorners(object, face)
                                              : FaceCalcCorners(object, face);
}

// All faces that count as met, in the order of their numbers.
std::vector<FaceMeeting> FindAllFaces(const Object3D& object, const FaceProbe& probe,
                                      FacePositions positions);
