#pragma once

// The workbench's shape path, which tools sweep sections along and animations follow.

#include "engine/edit/core/edit.h"

struct Workbench;

// A level circle with a radius of 8; its last point is its first.
std::vector<Vec3> DefaultShapePath();
// `stored`: as a project has it. Nothing: the usual path.
void ResetShapePath(Workbench& bench, const std::optional<std::vector<Vec3>>& stored = {});
std::optional<std::vector<Vec3>> ShapePathToStore(const Workbench& bench);

enum class ShapeChange { Move, Turn, Scale };
struct ShapeStep {
    ShapeChange change = ShapeChange::Move;
    int axis = 0;
    bool isPositive = true; // moves backwards, turns forwards, and makes larger
    bool isCoarse = false;  // ten times as far
    float length = 1;       // by the usual way
};
// Changes the selected points, about the middle of all.
Outcome TransformShapePath(Edit& edit, const ShapeStep& step);
