#pragma once

// Cuts an object in two by a plane of the world and closes both parts. They aren't turned. The
// first lies behind the plane. A plane that misses the object gives a copy of it and null.

#include "engine/runtime/sculpting/plane_cuts.h"

struct Object3D;

// Through the point, across the direction; a negative scale turns it round. Each part has its
// origin at its mean vertex.
CutPieces SplitObjectAtPoint(const Object3D& source, const Vec3& point, const Vec3& direction,
                             float scale, const JobControl* control = nullptr);
// The same, with both parts at the world's origin.
CutPieces SliceObjectAtPoint(const Object3D& source, const Vec3& point, const Vec3& direction,
                             float scale);

// Through the middle of the object's box, across the way from there to a face. A positive sign
// turns that away from the face.
struct FaceBreak {
    int face = 0;
    float sign = 1;
    Vec3 turnDegrees;    // of the way
    bool raises = false; // cuts a fifth of the height lower, and raises the parts by as much
};
CutPieces BreakObjectAtFace(const Object3D& source, const FaceBreak& options,
                            const JobControl* control = nullptr);
