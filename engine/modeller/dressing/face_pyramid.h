#pragma once

// A thorn or a dent in the middle of a face.

#include "engine/math/vectors.h"

struct Object3D;
struct RandomGenerator;

struct FacePyramid {
    int face = 0;
    Vec3 point;       // on the face, in the object's space
    float height = 0; // of the new apex along the face's normal; negative: into the object
    RandomGenerator* random = nullptr; // the foot is uneven
};
// Nine faces with the same texture take the place of the face. Their four new vertices are
// selected.
void SplitFaceIntoPyramid(Object3D& object, const FacePyramid& options);
