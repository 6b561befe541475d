#pragma once

// A round brush that pushes a surface out along its normals.

#include <memory>

#include "engine/mesh/object3d.h"

struct BrushStroke {
    int face = 0; // the brush lies in its plane
    Vec3 point;   // in the world
    float radius = 0;
    float force = 0; // how far a vertex in the middle moves; at the rim none does
};

struct StrokeResult {
    bool hasMoved = false;
    std::unique_ptr<Object3D> divided; // to take the object's place; null: no face is too large
};

StrokeResult ApplySculptBrush(Object3D& object, const BrushStroke& stroke);
