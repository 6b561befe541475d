#pragma once

// A cube of points that drift around weighted sources. They rise, circle about the z axis, and come
// back on the other side of the cube.

#include <vector>

#include "engine/runtime/particles/point_sources.h"
#include "platform/basics/random_table.h"

constexpr int maximumIblissK = 64;

struct IblissField {
    std::vector<FieldSource> sources; // at most maximumFieldSources
    // Point (x, y, z) of the grid is at x + 2K * (y + 2K * z).
    std::vector<Vec3> points;
    int K = 24;   // half the points along each side of the grid
    float D = 20; // the cube reaches 15 times as far from the origin
    float halfSize = 300;
};

// K is from 1 to maximumIblissK. The points keep their places in the table.
void SetIblissSize(IblissField& field, int K, float D);
// Null: the field has no such point.
Vec3* IblissPoint(IblissField& field, int x, int y, int z);

void ScatterIblissPoints(IblissField& field, RandomCursor& random);
// One source, and scattered points.
void InitIblissCia(IblissField& field, RandomCursor& random);
void InitIblissWith(IblissField& field, int K, float D, RandomCursor& random);

// The larger K1 and K2, the less alike are the ways of neighbours from one step to the next.
void StepIblissField(IblissField& field, int K1, int K2, float dt, RandomCursor& random);
