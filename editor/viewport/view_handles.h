#pragma once

// The handles by which objects are turned and moved: strokes that grow towards an arrowhead. They
// keep their size on the screen.

#include <array>

#include "engine/math/vectors.h"

struct EditorProgram;

// From its centre. The stroke runs through all but the last one, which is the tip of the arrowhead.
using HandlePoints = std::array<Vec3, 33>;
HandlePoints RotationHandlePoints(const Vec3& axis, float orbitDistance);
HandlePoints MoveHandlePoints(const Vec3& axis, float orbitDistance);

struct HandleLook {
    Vec3 colour;
    float weight = 1;  // of its width; above 0.9 it has an arrowhead
    float dimming = 1; // divides the colour
};

void DrawHandle(EditorProgram& program, const Vec3& centre, const HandlePoints& points,
                const HandleLook& look);

// Around the current object, or its selected bone.
void DrawSelectionRotationRings(EditorProgram& program);
