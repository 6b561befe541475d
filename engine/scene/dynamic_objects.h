#pragma once

// World objects that bend: their edges are springs, and they hang from their highest vertices.

#include <vector>

#include "engine/math/vectors.h"

struct SceneRecord;

struct SpringVertex {
    bool isPinned = false;
    Vec3 previousPosition; // first that in the object's own space
    Vec3 velocity;
    Vec3 force;
    float depth = 0; // below the highest vertex
};

struct Spring {
    int a = 0, b = 0; // vertices
    float restLength = 0;
};

struct SpringBody {
    float baseRadius = 0; // around the mean vertex
    std::vector<SpringVertex> vertices;
    std::vector<Spring> springs; // one for each edge
};

// Makes the object dynamic, with springs at rest. Its place and rotation go into its vertices.
void PrepareDynamicWorldObject(SceneRecord& scene, int object);
